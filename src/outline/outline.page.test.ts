/*
 * Runs the outline and the breadcrumbs in a browser page on one shared editor, with scripted
 * replies in place of the language server. The tests share that page and run in order, each
 * opening documents of its own through the show global. Symbols arrive asynchronously, often after
 * a debounce, so the expectations that depend on them poll; the others check what holds at once or
 * must not happen.
 */
import { expect, test } from 'vitest'
import type * as codeEditor from '../editor/code-editor'
import type * as documentsModule from '../language/language-documents'
import { fakeHost } from '../testing/fake-host'
import { openPageWith } from '../testing/open-page-with'
import { statusSnapshot } from '../testing/status-snapshot'
import type * as breadcrumbsModule from './breadcrumbs'
import type * as outlineModule from './outline-view'

declare const { createLanguageDocuments }: typeof documentsModule
declare const { createBreadcrumbs }: typeof breadcrumbsModule
declare const { createOutlineView }: typeof outlineModule
/**
 * Globals set inside the page; callbacks given to evaluate run there and can't reach the test's
 * own variables.
 */
declare global {
  var monaco: typeof codeEditor
  var editor: codeEditor.editor.IStandaloneCodeEditor
  var show: (name: string, language: string, text: string) => void
  var answerLate: (symbols: unknown) => void
}

const page = await openPageWith('language/language-documents', 'outline/breadcrumbs', 'outline/outline-view')
await page.evaluate(`import('/editor/code-editor.ts').then((all) => { window.monaco = all })`)
await page.evaluate(() => {
  for (const id of ['xpp', 'xml']) monaco.languages.register({ id })
  const host = document.getElementById('editor')!
  host.style.height = '200px'
  // Without a model the outline starts with its message.
  window.editor = monaco.editor.create(host, { model: null })
  window.show = (name, language, text) =>
    editor.setModel(monaco.editor.createModel(text, language, monaco.Uri.file(`/aot/${name}`)))
  const documents = createLanguageDocuments()
  const [outline, breadcrumbs] = [createOutlineView(documents), createBreadcrumbs(documents)]
  document.getElementById('dock-center')!.append(breadcrumbs.element, outline.element)
  outline.retarget(editor)
  breadcrumbs.retarget(editor)
})

/**
 * Matches rows and messages alike. A row's text is name and kind run together, such as
 * 'Firstclass'.
 */
const outline = () =>
  page.$$eval('.outline-list :is(.row, p)', (rows) => rows.map(({ textContent }) => textContent))
const crumbs = () => page.$$eval('.breadcrumb', (all) => all.map(({ textContent }) => textContent))
const answerWith = (...symbols: [name: string, kind: number, line: number][]) =>
  page.evaluate((symbols) => {
    // The fixed start character 2 becomes column 3 in the editor.
    answers['lsp.request'] = symbols.map(([name, kind, line]) => ({
      name,
      kind,
      range: { start: { line, character: 2 }, end: { line, character: 9 } },
    }))
  }, symbols)

test('the outline lists symbols only for X++ code, and a click moves the cursor', async () => {
  expect(await outline()).toEqual(['Open an X++ file'])
  // The second symbol has no name and the third a kind without a label.
  await answerWith(['First', 5, 0], ['', 6, 1], ['Kind', 10, 2])
  await page.evaluate(() => show('Pkg/Model/AxClass/First.xml', 'xml', '<AxClass xmlns="">\n  one\n  two'))
  await expect.poll(outline).toEqual(['Firstclass', '(anonymous)method', 'Kind'])

  await page.click('.outline-list .row:nth-child(3)')
  expect(await page.evaluate(() => [editor.getPosition(), editor.hasTextFocus()])).toEqual([
    { lineNumber: 3, column: 3 },
    false,
  ])
  // The clicked row still has the focus, so Enter activates it and moves on to the editor.
  await page.keyboard.press('Enter')
  expect(await page.evaluate(() => editor.hasTextFocus())).toBe(true)
  await expect.poll(crumbs).toEqual(['Pkg', 'Model', 'AxClass', 'First', 'Kind'])

  // Cleared so that the last expectation sees just the calls made for the next document.
  await page.evaluate(() => void (calls.length = 0))
  // An XML file that isn't a class, although its text contains 'AxClass'.
  await page.evaluate(() => show('Pkg/Model/AxTable/Second.xml', 'xml', '<AxTable><AxClasses/></AxTable>'))
  expect(await outline()).toEqual(['Open an X++ file'])
  expect(await crumbs()).toEqual(['Pkg', 'Model', 'AxTable', 'Second'])
  expect(await page.evaluate(() => calls)).toEqual([])
})

test('symbols that only moved keep their rows', async () => {
  await answerWith(['Moving', 5, 0])
  await page.evaluate(() => show('Moving.xpp', 'xpp', 'class Moving {}'))
  await expect.poll(outline).toEqual(['Movingclass'])
  const row = await page.$('.outline-list .row')
  await answerWith(['Moving', 5, 1])
  await page.evaluate(() =>
    editor.getModel()!.applyEdits([{ range: new monaco.Range(1, 1, 1, 1), text: '\n' }]),
  )
  await expect
    .poll(async () => {
      await row!.click()
      return page.evaluate(() => editor.getPosition()!.lineNumber)
    })
    .toBe(2)
})

test('a late reply for the previous document is ignored', async () => {
  await page.evaluate(() => {
    // Stays pending until answerLate is called, after the newer document is shown.
    answers['lsp.request'] = new Promise((resolve) => {
      window.answerLate = resolve
    })
    show('old.xpp', 'xpp', 'class old {}')
  })
  await answerWith(['newer', 5, 0])
  await page.evaluate(() => show('newer.xpp', 'xpp', 'class newer {}'))
  await expect.poll(outline).toEqual(['newerclass'])
  await page.evaluate(() => answerLate([{ name: 'old', range: { start: { line: 0 }, end: { line: 0 } } }]))
  expect(await outline()).toEqual(['newerclass'])
})

test('the path is shown while the server is down, and symbols load when it connects', async () => {
  await page.evaluate(() => {
    answers['lsp.request'] = () => Promise.reject(new Error('down'))
    show('Third.xpp', 'xpp', 'class Third {}')
  })
  await expect.poll(outline).toEqual(['Symbols unavailable'])
  expect(await crumbs()).toEqual(['aot', 'Third.xpp'])

  await answerWith(['Third', 5, 0])
  // Only the step to 'connected' triggers the reload; the document and cursor stay as they are.
  await fakeHost(page).push('status.onUpdate', {
    ...statusSnapshot,
    lsp: { ...statusSnapshot.lsp, state: 'connected' },
  })
  await expect.poll(outline).toEqual(['Thirdclass'])
  await expect.poll(crumbs).toEqual(['aot', 'Third.xpp', 'Third'])
})
