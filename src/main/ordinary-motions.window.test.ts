/*
 * Drives the started application with mouse and keyboard over a temporary folder of small files.
 * The tests share one page and build on each other: Fleet.xml, opened by the first, is still the
 * file in which the next ones set breakpoints, type and go to a line, and it is the first tab when
 * tabs are closed. Results are read from the status bar, the title and the drawn lines, mostly by
 * polling, since the page answers later than the input arrives.
 */
import { setTimeout as delay } from 'node:timers/promises'
import { tempFolder } from '@tarn-forge/testing/temp-folder'
import { expect, test } from 'vitest'
import { startApplication } from '../../host/testing/application'
import { pause } from '../testing/pause'
import { pressWithControl } from '../testing/press-with-control'

const element = (type: string) => `<${type}>
<Name>Fleet</Name><SourceCode><Declaration><![CDATA[
class Fleet
{
    int counted;
}
]]></Declaration></SourceCode></${type}>`
/** Time for the browser to draw what a click has changed, before the next one. */
const QUICK_MS = 80

const aotRoot = tempFolder({
  'Fleet.xml': element('AxClass'),
  'Cars.xml': element('AxForm'),
  'Fleet.de.label.txt': 'Fleet=Flotte\n ;counted',
  'a.xpp': '',
  'longer.xpp': '',
  'b.xpp': '    int counted;',
})
const { page } = await startApplication({ aotRoot })
/**
 * Waits for the title, so that the next input reaches the new file and not the one before.
 */
const open = async (file: string) => {
  await page.evaluate(
    (path) => window.tarnForge.menuRelay('menu:workspace-open-file', path),
    `${aotRoot}/${file}`,
  )
  await page.waitForFunction((name) => document.title.includes(name), {}, file)
}
const position = () => page.$eval('#status-position', ({ textContent }) => textContent)

/** Returns the point between two letters of a word in the editor. */
async function findPoint(word: string, letters: number): Promise<[x: number, y: number]> {
  // The width is shared out evenly, which needs letters of equal width. In the 16 characters of "
  // int counted;" the word begins at index 8, so 3 letters into it is 11/16 of the width.
  const element = await page.waitForSelector(`.view-line ::-p-text(${word})`)
  const { x, y, width, height } = (await element!.boundingBox())!
  const text = await element!.evaluate(({ textContent }) => textContent)
  return [x + (width * (text.indexOf(word) + letters)) / text.length, y + height / 2]
}

test('quick clicks and drags select text', async () => {
  await open('Fleet.xml')
  const [x, y] = await findPoint('counted', 3)
  await page.mouse.click(x, y, { count: 2, delay: QUICK_MS })
  // The cursor stands after the word, at column 9 + 7 = 16.
  await expect.poll(position).toBe('Ln 5, Col 16 (7 selected)')
  await pause(page)
  await page.mouse.click(x, y, { count: 3, delay: QUICK_MS })
  await expect.poll(position).toBe('Ln 6, Col 1 (17 selected)')

  // Without the pause, the clicks before would count towards the next series.
  await pause(page)
  await page.mouse.click(x, y)
  await delay(QUICK_MS)
  // This press follows the click quickly at the same place, yet the drag must select by letters:
  // from column 12 to 15, 3 selected. Selecting by words would give 7.
  await page.mouse.down()
  await page.mouse.move(...(await findPoint('counted', 6)), { steps: 4 })
  await page.mouse.up()
  await expect.poll(position).toBe('Ln 5, Col 15 (3 selected)')
})

test('each quick click on the margin sets or removes the breakpoint', async () => {
  const [, y] = await findPoint('counted', 0)
  const { x } = (await (await page.$('.glyph-margin'))!.boundingBox())!
  // No pause in between, so that clicks close enough for a double click must still toggle one by
  // one.
  for (const count of [1, 0, 1, 0]) {
    await page.mouse.click(x + 8, y)
    await expect.poll(() => page.$$('.xpp-bp-glyph')).toHaveLength(count)
  }
})

test('the Back and Forward buttons of the mouse leave the focus in the code', async () => {
  // Seven letters in is right behind the word, so the typed text makes "countedCars" only if focus
  // and cursor stay.
  await page.mouse.click(...(await findPoint('counted', 7)))
  for (const button of ['back', 'forward'] as const) await page.mouse.click(20, 300, { button })
  await page.keyboard.type('Cars')
  await findPoint('countedCars', 0)
})

test('Enter starts a line right after Go to Line', async () => {
  await pressWithControl(page, 'g')
  await page.waitForSelector('.quick-input-widget :focus')
  await page.keyboard.type('5\n\n')
  await expect.poll(position).toBe('Ln 6, Col 1')
})

test('quick clicks close one tab after the other', async () => {
  for (const file of ['a.xpp', 'longer.xpp', 'b.xpp']) await open(file)
  const tabs = () => page.$$eval('.editor-tab-label', (all) => all.map(({ textContent }) => textContent))
  const close = await page.$('[data-uri$="a.xpp"] .editor-tab-close')
  const { x, y } = (await close!.boundingBox())!
  // Both clicks hit the same point. Once a.xpp is gone, the close button of longer.xpp must lie
  // there, despite its longer name.
  await page.mouse.click(x + 9, y + 9, { count: 2, delay: QUICK_MS })
  await expect.poll(tabs).toEqual(['Fleet.xml', 'b.xpp'])
})

// The label file starts the new line at the margin although its line is indented by one space; the
// others keep the indentation of four.
test.each([
  ['Fleet.de.label.txt', 'Col 1'],
  ['Fleet.xml', 'Col 5'],
  ['Cars.xml', 'Col 5'],
  ['b.xpp', 'Col 5'],
])('Enter in %s moves the cursor to %s', async (file, column) => {
  await open(file)
  await page.mouse.click(...(await findPoint('counted', 4)))
  await page.keyboard.press('End')
  await page.keyboard.press('Enter')
  // Compares the column alone, because earlier tests have added lines to Fleet.xml.
  await expect.poll(async () => (await position())?.split(', ')[1]).toBe(column)
})

test('Escape closes a drop-down list', async () => {
  await page.click('[data-activity="projects"]')
  await page.click('.projects-picker')
  await page.waitForSelector('.projects-picker:open')
  await page.keyboard.press('Escape')
  await page.waitForSelector('.projects-picker:not(:open)')
})
