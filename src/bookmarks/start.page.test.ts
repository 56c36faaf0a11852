import { expect, test } from 'vitest'
import type { CodeEditor } from '../editor/editor-types'
import { openWorkbenchWith } from '../testing/open-workbench-with'
import type * as start from './start'

declare const { startBookmarks }: typeof start
declare global {
  var editor: CodeEditor
  var revealed: unknown[]
}

const page = await openWorkbenchWith('bookmarks/start')
await page.evaluate(() => {
  answers['workspace.get'] = { root: 'C:/Fleet', name: 'Fleet' }
  workbench.layout.toggleRightSidebar()
  window.editor = workbench.editorGroups.activeEditor()
  workbench.opener.openLocation = async (uri, line) => {
    window.revealed = [uri, line]
  }
  startBookmarks(workbench)
})

const rows = () =>
  page.$$eval('.bookmark', (rows) =>
    rows.map((row) => [...row.children].map(({ textContent }) => textContent).join(' ')),
  )
const glyphs = () => page.$$eval('.xpp-bookmark-glyph', (all) => all.length)
const open = (text: string) =>
  page.evaluate((text) => {
    const { monaco } = workbench
    editor.getModel()?.dispose()
    const uri = monaco.Uri.file('/aot/a.xpp')
    editor.setModel(monaco.editor.createModel(text, 'plaintext', uri))
    editor.focus()
  }, text)

test('bookmarks are set by keys, follow their lines, and are there when the document opens again', async () => {
  await open('one\n\n  three')
  await page.keyboard.down('Control')
  for (const key of ['K', '7'] as const) await page.keyboard.press(key)
  await page.evaluate(() => editor.setPosition({ lineNumber: 3, column: 1 }))
  for (const key of ['K', 'K'] as const) await page.keyboard.press(key)
  await page.keyboard.up('Control')
  expect(await rows()).toEqual(['7 Ln 1 one', '● Ln 3 three'])
  await expect.poll(glyphs).toBe(2)

  await page.evaluate(() => {
    editor.setPosition({ lineNumber: 2, column: 1 })
    editor.trigger('test', 'type', { text: 'new\nlines\n' })
  })
  expect(await rows()).toEqual(['7 Ln 1 one', '● Ln 5 three'])

  await open('one\nnew\nlines\n\n  three')
  await expect.poll(glyphs).toBe(2)
  await page.click('.bookmark:last-child')
  expect(await page.evaluate(() => revealed)).toEqual(['file:///aot/a.xpp', 5])
  await page.click('[title="Clear bookmarks in a.xpp"]')
  expect([await rows(), await page.$eval('#bookmarks-panel > div', (list) => list.textContent)]).toEqual([
    [],
    'No bookmarks',
  ])
  await expect.poll(glyphs).toBe(0)
})
