/*
 * Drives one running application through its page and checks code lenses, the reference list and
 * go to definition end to end. The tests run against the same window, so tabs and edits of one are
 * still there for the next, and each starts by opening the element it needs. Results arrive
 * asynchronously, so the steps wait for elements in the page instead of fixed delays.
 */
import { expect, test } from 'vitest'
import { startApplication } from '../../host/testing/application'

const { page } = await startApplication()

/**
 * Resolves once the tab of the file is the active one. Its lenses may still be missing then, so a
 * test that depends on them has to wait for them itself.
 */
async function openElement(relPath: string) {
  await page.evaluate(
    (relPath) => window.dispatchEvent(new CustomEvent('xpp:open-file', { detail: { relPath } })),
    relPath,
  )
  await page.waitForSelector(`.editor-tab.active[data-uri$="${relPath}"]`)
}
/**
 * Returns the text as shown, such as "Ln 3, Col 8", or undefined while the status bar has no
 * position.
 */
const cursor = () => page.$eval('#statusbar', ({ textContent }) => /Ln \d+, Col \d+/.exec(textContent!)?.[0])

test('a lens counts the references; its list shows their code, and Enter opens one', async () => {
  await openElement('DemoFleet/DemoFleet/AxClass/DemoRentalService.xml')
  await page.locator('.codelens-decoration a ::-p-text(6 references)').click()

  await page.waitForSelector('.ref-tree .monaco-list-row.focused.selected')
  // The list opens with a reference selected. PageUp moves the focus up to a file row, which
  // ArrowRight expands.
  await page.keyboard.press('PageUp')
  await page.keyboard.press('ArrowRight')
  // The row is marked as expanded before its references are listed.
  await page.waitForSelector('.ref-tree .monaco-list-row[aria-level="2"] ::-p-text(openRental)')
  // The key handler of the list answers the arrow with an Enter event of its own, which makes
  // Monaco show the preview.
  await page.keyboard.press('ArrowDown')
  await page.waitForSelector('.reference-zone-widget .preview .view-line ::-p-text(parmRentalId)')

  await page.keyboard.press('Enter')
  await page.waitForSelector('.editor-tab.active[data-uri$="AxClass/DemoRentalApi.xml"]')
  expect(await page.$('.reference-zone-widget')).toBeNull()
})

test('an element opens with its final colors, and its lenses do not move the lines', async () => {
  // Both snapshots are taken within a single call in the page, because a round trip between them
  // could miss the first state.
  const { atFirst, inTheEnd } = await page.evaluate(async (name) => {
    // The timeout is set inside the frame callback, so it fires after that frame instead of before
    // it.
    const painted = () => new Promise((resolve) => requestAnimationFrame(() => setTimeout(resolve)))
    const lines = () =>
      [...document.querySelectorAll('.editor-group.active .view-line')]
        .map((line) => {
          // Monaco's mtk classes carry the token colors, so a line that is recolored or moved
          // later gives a different string.
          const colors = new Set(line.innerHTML.match(/\bmtk\d+/g))
          return [Math.round(line.getBoundingClientRect().top), line.textContent, ...colors].join(' ')
        })
        .sort()
    const relPath = `DemoFleet/DemoFleet/AxClass/${name}.xml`
    window.dispatchEvent(new CustomEvent('xpp:open-file', { detail: { relPath } }))
    while (!lines().some((line) => line.includes(name))) await painted()
    const atFirst = lines()
    while (!document.querySelector('.codelens-decoration a')) await painted()
    return { atFirst, inTheEnd: lines() }
  }, 'DemoRentalPricingTest')
  expect(atFirst).toEqual(inTheEnd)
})

test('the reference list previews a file that is not open', async () => {
  await openElement('DemoFleet/DemoFleet/AxClass/DemoIRentalPricing.xml')
  await page.locator('.codelens-decoration a ::-p-text(2 references)').click()
  await page.waitForSelector('.reference-zone-widget .preview .view-line ::-p-text(price)')
})

test('F12 and Ctrl+click go to the definition', async () => {
  await openElement('ApplicationSuite/Foundation/AxClass/SelfTestCdataClass.xml')
  await page.waitForSelector('#statusbar ::-p-text(LSP: connected (db))')
  // The lenses move the code down, so a click before they are shown may hit another line.
  await page.waitForSelector('.codelens-decoration a')
  await page.keyboard.down('Control')
  await page.locator('.view-line span ::-p-text(SalesTable)').click()
  await page.keyboard.up('Control')
  await page.waitForSelector('.editor-tab.active[data-uri$="AxTable/SalesTable.xml"]')
  // Column 8 rather than 1 shows that the link's selection range, the name, is used and not its
  // whole-line range.
  expect(await cursor()).toBe('Ln 3, Col 8')

  await openElement('ApplicationSuite/Foundation/AxEdt/SalesId.xml')
  await page.locator('.view-line span ::-p-text(SalesTable)').click()
  await page.keyboard.press('F12')
  await page.waitForSelector('.editor-tab.active[data-uri$="AxTable/SalesTable.xml"]')
})

test('F12 goes to the definition of another name after one with several definitions', async () => {
  await openElement('ApplicationSuite/Foundation/AxEdt/SalesId.xml')
  await page.locator('.view-line span ::-p-text(SalesTable)').click()
  // Typing at the end of the line leaves the cursor right behind CustTable, so F12 looks up that
  // name without another click.
  await page.keyboard.press('End')
  await page.keyboard.type('<!-- CustTable')
  await page.keyboard.press('F12')
  await page.waitForSelector('.editor-tab.active[data-uri$="CustTable.xml"]')

  await openElement('ApplicationSuite/Foundation/AxEdt/SalesId.xml')
  await page.locator('.view-line span ::-p-text(SalesTable)').click()
  await page.keyboard.press('F12')
  await page.waitForSelector('.editor-tab.active[data-uri$="AxTable/SalesTable.xml"]')
})
