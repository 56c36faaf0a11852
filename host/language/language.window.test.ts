/*
 * Opens a document in a running workbench page and sends the language server a hover and a
 * definition request about it. The wait comes first because a notification sent while no server
 * runs is dropped.
 */
import { expect, test } from 'vitest'
import { startApplication } from '../testing/application'

test('the workbench asks the language server, which reads the index of the sample folder', async () => {
  const { page } = await startApplication()
  await page.waitForFunction(async () => {
    const { lsp, aot } = await window.tarnForge.status.get()
    return lsp.state === 'connected' && lsp.dbAttached && aot.ready
  })
  const found = await page.evaluate(async () => {
    const { lsp } = window.tarnForge
    const textDocument = { uri: 'file:///Demo.xpp' }
    const text = 'class Demo { void a() { ttsBegin; SalesTable salesTable; } }'
    lsp.notify('textDocument/didOpen', {
      textDocument: { ...textDocument, languageId: 'xpp', version: 1, text },
    })
    // The text is one line, so an index in it is also the character position: "ttsBegin" starts at
    // 24, and 26 lies inside the word.
    const ask = (method: string, word: string) =>
      lsp.request(method, { textDocument, position: { line: 0, character: text.indexOf(word) + 2 } })
    return [await ask('textDocument/hover', 'ttsBegin'), await ask('textDocument/definition', 'SalesTable')]
  })
  expect(found).toEqual([
    { contents: { kind: 'markdown', value: '`tts_statement` — `ttsBegin;`' } },
    [expect.objectContaining({ uri: expect.stringMatching(/\/AxTable\/SalesTable\.xml$/) })],
  ])
})
