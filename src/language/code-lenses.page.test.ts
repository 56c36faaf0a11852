/*
 * Runs the code lens functions in a browser page and reads the results from the DOM. The first
 * test makes edits while the provider leaves later requests pending, and compares each lens with
 * the text below it. The second changes the host's answer about the metadata path and waits for
 * the references lens to appear. Both share one page and one editor, so the second test needs the
 * first to have run.
 */
import { expect, test } from 'vitest'
import type * as codeEditor from '../editor/code-editor'
import { contextWith } from '../testing/context-with'
import { fakeHost } from '../testing/fake-host'
import { openPageWith } from '../testing/open-page-with'
import type * as lensesModule from './code-lenses'

declare const { registerCodeLens, updateOnlyChangedLenses }: typeof lensesModule
declare global {
  var monaco: typeof codeEditor
  var editor: codeEditor.editor.IStandaloneCodeEditor
}

const page = await openPageWith('language/code-lenses')
// Passed as a string, so that the page itself resolves the import.
await page.evaluate(`import('/editor/code-editor.ts').then((all) => { window.monaco = all })`)

test('lenses follow their lines, and disappear with them', async () => {
  await page.evaluate(() => {
    updateOnlyChangedLenses(monaco)
    let isFirst = true
    monaco.languages.registerCodeLensProvider('plaintext', {
      // Later requests have no response, so that only the edits move the lenses.
      provideCodeLenses: () => {
        if (!isFirst) return new Promise(() => {})
        isFirst = false
        const lenses = [1, 3, 5].map((line) => ({
          range: { startLineNumber: line, startColumn: 1, endLineNumber: line, endColumn: 3 },
          command: { id: 'none', title: `lens ${line}` },
        }))
        return { lenses, dispose() {} }
      },
    })
    const host = document.getElementById('editor')!
    host.style.height = '400px'
    window.editor = monaco.editor.create(host, { value: 'aa\n\nbb\n\ncc', folding: false })
  })
  await page.waitForFunction(() => document.querySelectorAll('.codelens-decoration').length === 3)

  /** Makes the edits one by one and returns the lenses with the text of the line below each. */
  const edit = (
    ...edits: [line: number, column: number, endLine: number, endColumn: number, text: string][]
  ) =>
    page.evaluate(async (edits) => {
      // Each edit is applied before the next, so its positions refer to the text that the previous
      // ones left.
      for (const [startLineNumber, startColumn, endLineNumber, endColumn, text] of edits) {
        const range = { startLineNumber, startColumn, endLineNumber, endColumn }
        editor.executeEdits('', [{ range, text }])
      }
      editor.render(true)
      await new Promise(requestAnimationFrame)
      const lines = [...document.querySelectorAll('.view-line')]
      return [...document.querySelectorAll('.codelens-decoration')]
        .map((lens) => {
          const { bottom } = lens.getBoundingClientRect()
          // The DOM order of the lines needn't be their order on screen, so the nearest one is
          // found by position, with 5 pixels of tolerance.
          const below = lines
            .map((line) => ({ top: line.getBoundingClientRect().top, text: line.textContent }))
            .filter(({ top }) => top >= bottom - 5)
            .sort((a, b) => a.top - b.top)[0]
          return `${lens.textContent}: ${below?.text}`
        })
        .sort()
    }, edits)

  expect(await edit([2, 1, 2, 1, 'x'])).toEqual(['lens 1: aa', 'lens 3: bb', 'lens 5: cc'])
  expect(await edit([2, 2, 2, 2, '\n\n'], [1, 1, 1, 1, 'y'])).toEqual([
    'lens 1: yaa',
    'lens 3: bb',
    'lens 5: cc',
  ])
  expect(await edit([5, 1, 5, 3, ''], [1, 1, 1, 1, 'z'])).toEqual(['lens 1: zyaa', 'lens 5: cc'])
})

test("references aren't counted while the element's metadata folder isn't open", async () => {
  const host = fakeHost(page)
  const lenses = () => page.$$eval('.codelens-decoration a', (all) => all.map((lens) => lens.textContent))
  await host.answer('git.metadataPath', null)
  await page.evaluate(() => {
    monaco.languages.register({ id: 'xml' })
    const range = { start: { line: 0, character: 0 }, end: { line: 0, character: 1 } }
    const reply = ['references', 'runTest'].map((kind) => ({
      range,
      data: { kind },
      command: { title: kind, command: kind },
    }))
    registerCodeLens(
      monaco,
      { request: async () => reply as never, onDidReplay: () => () => {} },
      { showReferences() {}, runTest() {} },
    )
    const uri = monaco.Uri.parse('file:///a/Fleet/Fleet/AxClass/Car.xml')
    editor.setModel(monaco.editor.createModel('a', 'xml', uri))
  })
  await expect.poll(lenses).toEqual(['runTest'])
  await host.answer('git.metadataPath', 'Fleet/Fleet/AxClass/Car.xml')
  // The lenses on screen come from the null answer, so the context change has to make them refresh
  // without an edit.
  await host.push('context.onChanged', ...contextWith('/a'))
  await expect.poll(lenses).toEqual(['references', 'runTest'])
})
