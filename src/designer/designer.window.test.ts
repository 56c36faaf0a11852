/*
 * End-to-end tests that start the application on a temporary folder, drive its page with mouse and
 * keyboard, and compare the result with the page and the file on disk. One takes a form through
 * adding, deleting, undoing, searching and saving; the other alternates saves of a designer and a
 * text editor on one file. The steps within a test depend on the selection, focus and text that
 * earlier steps leave behind. Results that arrive with a delay are polled.
 */
import { readFileSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { tempFolder } from '@tarn-forge/testing/temp-folder'
import type { Page } from 'puppeteer-core'
import { expect, test } from 'vitest'
import { startApplication } from '../../host/testing/application'
import { pressWithControl } from '../testing/press-with-control'

/**
 * The command is chosen without a path, so the file is opened in an editor first and its tab
 * awaited.
 */
async function openDesigner(page: Page, path: string) {
  await page.evaluate((path) => window.tarnForge.menuRelay('menu:workspace-open-file', path), path)
  await page.waitForSelector('.editor-tab')
  await pressWithControl(page, 'p')
  await page.locator('.quick-open-input').fill('>Open Designer')
  await page.locator('.quick-open-item ::-p-text(Open Designer)').click()
}

const FORM = 'DemoFleet/DemoFleet/AxForm/DemoBranchTable.xml'

test('a form opened from its editor is edited and saved, and the editor shows the new text', async () => {
  const original = readFileSync(join('samples', FORM), 'utf8')
  // The form is copied, so saving doesn't change the sample.
  const aotRoot = tempFolder({ [FORM]: original })
  const path = join(aotRoot, FORM)
  const { page } = await startApplication({ aotRoot })
  const texts = (selector: string) =>
    page.$$eval(selector, (all) => all.map(({ textContent }) => textContent))
  await openDesigner(page, path)

  await page.locator('.wireframe ::-p-text("Grid (MainGrid)")').click()
  await page.locator('[title="Add a control from the palette"]').click()
  await page.locator('.designer-palette ::-p-text(Check box)').click()
  // The name doesn't wait until the new control is shown.
  await page.keyboard.type('IsOpen')
  await page.waitForSelector('[data-key=Name] input:focus')
  await page.type('[data-key=DataSource] input', 'demo')
  await page.waitForSelector('.suggestion-list ::-p-text(DemoBranchTable)')
  // ArrowDown goes to the suggestion and Enter takes it. The check of the saved file relies on
  // this value.
  for (const key of ['ArrowDown', 'Enter'] as const) await page.keyboard.press(key)
  await expect.poll(() => texts('.designer-issues .row')).toEqual([])

  // Delete removes the region that has the focus in the preview, not the selected data source.
  await page.locator('.designer-nodes [data-key=ds0] .row-text').click()
  // The focus is set without a click, so the selection stays on the data source `ds0` while Delete
  // acts on `c4`.
  await page.focus('.wireframe [data-node-id=c4]')
  await page.keyboard.press('Delete')
  await expect.poll(() => texts('.designer-nodes .row-text')).not.toContain('QuickFilter')
  expect(await texts('.designer-nodes .selected .row-text')).toEqual(['DemoBranchTable'])
  await pressWithControl(page, 'z')
  await expect.poll(() => texts('.designer-nodes .row-text')).toContain('QuickFilter')

  // `c:` keeps only nodes changed in this session, and `check` matches the type of the new
  // control. The tree is filtered within the input event, so the next line needs no poll.
  await page.type('.designer-search', 'c:check')
  expect(await texts('.designer-nodes .row-text')).toEqual(['IsOpen'])
  // A click on the badge must select the row like a click on its name, and the wireframe must
  // follow.
  await page.click('.designer-nodes [role=treeitem] [title="Modified in this designer session"]')
  await page.waitForSelector('.wireframe .selected ::-p-text(IsOpen)')

  // While the designer has the focus, these keys must not reach the editor behind it.
  await page.keyboard.press('Delete')
  await expect.poll(() => texts('.designer-nodes .row-text')).not.toContain('IsOpen')
  await pressWithControl(page, 'z')
  // Undo has to bring back the selection as well as the node.
  await expect.poll(() => texts('.designer-nodes .selected .row-text')).toEqual(['IsOpen'])

  await page.locator('.designer-search').fill('Grid')
  await page.keyboard.press('ArrowDown')
  expect(await texts('.designer-nodes :focus .row-text')).toEqual(['MainGrid'])

  // The search hides the selected check box, so Delete must remove the match that has the focus.
  await page.locator('.designer-search').fill('MainActionPane')
  for (const key of ['ArrowDown', 'Delete'] as const) await page.keyboard.press(key)
  const noMatch = [expect.stringContaining('No nodes match')]
  await expect.poll(() => texts('.designer-nodes .row-text')).toEqual(noMatch)
  // The issue list doesn't repeat what the pattern panel reports.
  expect(await texts('.designer-messages .row')).toEqual([expect.stringContaining('Simple List should have')])
  await pressWithControl(page, 'z')
  await expect.poll(() => texts('.designer-nodes .selected .row-text')).toEqual(['MainActionPane'])

  await pressWithControl(page, 's')
  // The hidden mark shows that the save is done, so the file can be read without polling.
  await page.waitForSelector('.designer-dirty[hidden]')
  // The `s` flag lets `.` cross line breaks, so the data source may stand some lines after the
  // name.
  expect(readFileSync(path, 'utf8')).toMatch(/<Name>IsOpen<.*<DataSource>DemoBranchTable</s)

  await page.click('.editor-tab')
  // The editor renders only the lines near the viewport, so the new control has to be scrolled
  // into view before its text can be found.
  await pressWithControl(page, 'End')
  await page.waitForSelector('.view-lines ::-p-text(IsOpen)')
  // The editor must take over the saved text without counting it as an unsaved change of its own.
  expect(await page.title()).not.toContain('●')
})

test('a designer and an editor with unsaved changes of one element can both save, in any order', async () => {
  const aotRoot = tempFolder({
    'P/M/AxEnum/E.xml': '<AxEnum>\n\t<Name>E</Name>\n\t<Help>h</Help>\n</AxEnum>',
  })
  const path = join(aotRoot, 'P/M/AxEnum/E.xml')
  const textOnDisk = () => readFileSync(path, 'utf8')
  const { page } = await startApplication({ aotRoot })
  await openDesigner(page, path)
  await page.waitForSelector('[data-key=Label] input')
  // Leaves unsaved changes on both sides: `typed` goes to the start of the text, and the triple
  // click selects the old label so that `label` replaces it. The line break commits the field, and
  // the dirty mark confirms that the change has arrived.
  const editBoth = async (typed: string, label: string) => {
    await page.click('.editor-tab')
    await pressWithControl(page, 'Home')
    await page.keyboard.type(typed)
    await page.click('[data-key=Label] input', { count: 3 })
    await page.keyboard.type(`${label}\n`)
    await page.waitForSelector('.designer-dirty:not([hidden])')
  }
  const saveDesigner = () => page.locator('.designer-session [title^="Validate and"]').click()
  const saveEditor = async () => {
    await page.click('.editor-tab')
    await pressWithControl(page, 's')
  }

  // The designer saves first: the file gets the label but still starts with `<AxEnum>`, as the
  // comment is only in the editor. The editor's save then adds the comment and must keep the
  // label.
  await editBoth('<!--1-->', 'one')
  await saveDesigner()
  await expect.poll(textOnDisk).toMatch(/^<AxEnum>.*<Label>one</s)
  await saveEditor()
  await expect.poll(textOnDisk).toMatch(/^<!--1--><AxEnum>.*<Label>one</s)

  // Now the editor saves first, so the file has the second comment with the old label `one` until
  // the designer writes `two`.
  await editBoth('<!--2-->', 'two')
  await saveEditor()
  await expect.poll(textOnDisk).toMatch(/^<!--2-->.*<Label>one</s)
  await saveDesigner()
  await expect.poll(textOnDisk).toMatch(/^<!--2-->.*<Label>two</s)

  // Nothing is typed into the editor this time. The file changes on disk from `two` to `theirs`
  // under the designer's pending edit, which is applied again by a click before saving.
  await editBoth('', 'three')
  writeFileSync(path, textOnDisk().replace('two', 'theirs'))
  await page.locator('.designer-unrepeated ::-p-text(Apply)').click()
  await saveDesigner()
  await expect.poll(textOnDisk).toMatch(/<Label>three</)
})
