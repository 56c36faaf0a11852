import { createEmitter } from '@tarn-forge/common/emitter'
import { expect, test } from 'vitest'
import type { ShellWindow } from '../shell/desktop-shell'
import { createWindowDocuments } from './window-documents'

function fakeWindow() {
  const closed = createEmitter<[]>()
  const window: Partial<ShellWindow> = { onClosed: closed.on }
  return { window: window as ShellWindow, close: closed.emit }
}

test('each window gets the diagnostics of its own text, and requests are answered from that text', () => {
  const uri = 'file:///sample.xpp'
  const sent: { version: number; text: string }[] = []
  const documents = createWindowDocuments((_method, params) => {
    sent.push((params as { textDocument: (typeof sent)[number] }).textDocument)
  })
  const [first, second] = [fakeWindow(), fakeWindow()]
  const owners = () => sent.map(({ version }) => documents.ownerOf(uri, version))

  for (const { window } of [first, second]) {
    documents.notify(window, 'textDocument/didOpen', { textDocument: { uri, version: 1, text: 'valid' } })
  }
  const contentChanges = [{ text: 'broken' }]
  documents.notify(second.window, 'textDocument/didChange', {
    textDocument: { uri, version: 2 },
    contentChanges,
  })
  expect(owners()).toEqual([first.window, undefined, second.window])

  for (const { window } of [second, first, first]) documents.prepareRequest(window, { textDocument: { uri } })
  expect(sent.map(({ text }) => text)).toEqual(['valid', 'valid', 'broken', 'valid'])

  second.close()
  expect(owners()).toEqual([first.window, undefined, undefined, first.window])
})
