/*
 * Runs the window documents against fake pages, and records what they would send to the language
 * server instead of sending it. Most tests open the same URI in two windows, then change, close or
 * unload one of them and compare the recorded messages. The versions in those messages come from
 * one counter across the windows, so the order of the calls decides the expected numbers.
 */
import { beforeEach, expect, test } from 'vitest'
import { testPage } from '../testing/test-page'
import { createWindowDocuments } from './window-documents'

const uri = 'file:///sample.xpp'
const sent: { method: string; version: number; text: string }[] = []
// The array is emptied in place, because the helper below keeps pushing to this same one.
beforeEach(() => void sent.splice(0))

function openInTwoWindows() {
  const documents = createWindowDocuments((method, params) => {
    sent.push({ ...(params as { textDocument: (typeof sent)[number] }).textDocument, method })
  })
  const [first, second] = [testPage(), testPage()]
  const open = ({ window }: typeof first, text = 'valid') =>
    documents.notify(window, 'textDocument/didOpen', { textDocument: { uri, version: 1, text } })
  // The first window's copy gets version 1 and the second's version 2, although both pages send 1.
  for (const page of [first, second]) open(page)
  return { documents, first, second, open }
}

test('each window gets the diagnostics of its own text, and requests are answered from that text', () => {
  const { documents, first, second } = openInTwoWindows()
  const owners = () => sent.map(({ version }) => documents.ownerOf(uri, version))
  const contentChanges = [{ text: 'broken' }]
  documents.notify(second.window, 'textDocument/didChange', {
    textDocument: { uri, version: 2 },
    contentChanges,
  })
  // The change gave the second window's copy version 3, so nobody owns version 2 any more.
  expect(owners()).toEqual([first.window, undefined, second.window])

  // The server already holds the second window's text, so only the first request for the first
  // window sends one; the repeated request finds version 1 there.
  for (const { window } of [second, first, first]) documents.prepareRequest(window, { textDocument: { uri } })
  expect(sent.map(({ text }) => text)).toEqual(['valid', 'valid', 'broken', 'valid'])

  second.unload()
  expect(owners()).toEqual([first.window, undefined, undefined, first.window])
})

test('edits are applied in their order, and the server receives the whole text', () => {
  const { documents, first, open } = openInTwoWindows()
  open(first, 'one\r\ntwo\r\n')
  const edit = (line: number, from: number, to: number, text: string) => ({
    range: { start: { line, character: from }, end: { line, character: to } },
    text,
  })
  documents.notify(first.window, 'textDocument/didChange', {
    textDocument: { uri, version: 2 },
    contentChanges: [edit(1, 0, 3, 'a\r\nb'), edit(0, 3, 3, '!'), edit(2, 1, 1, 'c')],
  })
  expect(sent.at(-1)).toMatchObject({ method: 'textDocument/didOpen', text: 'one!\r\na\r\nbc\r\n' })
})

test('unsaved text of another window does not count for a request', () => {
  const messages: [method: string, params: object][] = []
  const documents = createWindowDocuments((method, params) => messages.push([method, params as object]))
  const [first, second] = [testPage(), testPage()]
  const notify = ({ window }: typeof first, method: string, name: string, text = 'saved') =>
    documents.notify(window, `textDocument/${method}`, { textDocument: { uri: name, version: 1, text } })
  const request = ({ window }: typeof first) => {
    messages.splice(0)
    documents.prepareRequest(window, { textDocument: { uri: 'own' } })
    return messages
  }
  for (const page of [first, second]) notify(page, 'didOpen', 'own')
  notify(second, 'didOpen', 'shared')
  notify(first, 'didOpen', 'shared', 'edited')
  notify(first, 'didOpen', 'other', 'edited')
  // The second window still has "shared" open, so no close is sent and the server keeps the first
  // window's edited text.
  notify(first, 'didClose', 'shared')
  expect(request(second)).toMatchObject([
    ['textDocument/didOpen', { textDocument: { uri: 'shared', text: 'saved' } }],
    ['xpp/ignoreDocuments', { uris: ['other'] }],
  ])
  expect(request(second)).toEqual([])
  // "own" is sent although both texts are equal, because it is the document of the request and the
  // server holds the other window's version.
  expect(request(first)).toMatchObject([
    ['textDocument/didOpen', { textDocument: { uri: 'own' } }],
    ['xpp/ignoreDocuments', { uris: ['shared'] }],
  ])
})

test('a document is closed when the last window has closed it, and can be opened again', () => {
  const { documents, first, second, open } = openInTwoWindows()
  const close = ({ window }: typeof first) =>
    documents.notify(window, 'textDocument/didClose', { textDocument: { uri } })
  const takeSent = () => sent.splice(0).map(({ method, text }) => [method.replace('textDocument/', ''), text])
  takeSent()

  close(second)
  // Closing again finds no copy to delete, so it must not close the document for the first window.
  close(second)
  expect(takeSent()).toEqual([])
  documents.prepareRequest(first.window, { textDocument: { uri } })
  expect(takeSent()).toEqual([['didOpen', 'valid']])
  close(first)
  open(second, 'new')
  second.unload()
  expect(takeSent()).toEqual([
    ['didClose', undefined],
    ['didOpen', 'new'],
    ['didClose', undefined],
  ])
})
