import { expect, test } from 'vitest'
import type * as keyChords from '../commands/key-chords'
import type * as codeEditor from '../editor/code-editor'
import type * as languageDocuments from '../language/language-documents'
import type * as workbenchLayout from '../layout/workbench-layout'
import type * as shellServices from '../main/shell-services'
import { openPageWith } from '../testing/open-page-with'

declare const { createKeyChords }: typeof keyChords
declare const { createLanguageDocuments }: typeof languageDocuments
declare const { createWorkbenchLayout }: typeof workbenchLayout
declare const { initUxShell }: typeof shellServices
declare global {
  var monaco: typeof codeEditor
  var editor: codeEditor.editor.IStandaloneCodeEditor
  var revealed: unknown[]
}

const page = await openPageWith(
  'main/shell-services',
  'commands/key-chords',
  'language/language-documents',
  'layout/workbench-layout',
)
await page.evaluate(`import('/editor/code-editor.ts').then((all) => { window.monaco = all })`)
await page.evaluate(() => {
  answers['workspace.get'] = { root: 'C:/Fleet', name: 'Fleet' }
  const layout = createWorkbenchLayout()
  layout.toggleRightSidebar()
  const host = document.createElement('div')
  host.style.cssText = 'width: 400px; height: 400px'
  layout.center.append(host)
  window.editor = monaco.editor.create(host, { model: null, glyphMargin: true })
  initUxShell({
    monaco,
    activeEditor: () => editor,
    layout,
    keyChords: createKeyChords(),
    languageDocuments: createLanguageDocuments(monaco),
    reveal: (...place) => {
      window.revealed = place
    },
  })
})

const rows = () =>
  page.$$eval('.bookmark', (rows) =>
    rows.map((row) => [...row.children].map(({ textContent }) => textContent).join(' ')),
  )
const glyphs = () => page.$$eval('.xpp-bookmark-glyph', (all) => all.length)
const open = (text: string) =>
  page.evaluate((text) => {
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
