import { isRecord } from '@tarn-forge/common/is-record'
import type { ShellWindow } from '../shell/desktop-shell'
import { whenPageIsGone } from '../shell/when-page-is-gone'

/**
 * Lets several windows share one language server, which holds only one text per URI, while each window has its own
 * copy of a document with its own unsaved edits.
 */
export interface WindowDocuments {
  /**
   * Forwards a page's notification, and records the text if it opens or changes a document. The server keeps a
   * document until the last window has closed it.
   */
  notify(from: ShellWindow, method: string, params: unknown): void
  /** Gives the server this window's text of the document that a request is about, if it holds another. */
  prepareRequest(from: ShellWindow, params: unknown): void
  /** Returns the window whose current text has this version, or undefined if that text is outdated. */
  ownerOf(uri: string, version: number): ShellWindow | undefined
}

interface DocumentCopy {
  uri: string
  languageId: string
  /** Assigned here, because the pages' own version numbers are not unique across windows. */
  version: number
  text: string
}

export function createWindowDocuments(send: (method: string, params: unknown) => void): WindowDocuments {
  const copiesByWindow = new Map<ShellWindow, Map<string, DocumentCopy>>()
  const versionsOnServer = new Map<string, number>()
  let lastVersion = 0

  function copiesOf(window: ShellWindow): Map<string, DocumentCopy> {
    const known = copiesByWindow.get(window)
    if (known) return known
    const copies = new Map<string, DocumentCopy>()
    copiesByWindow.set(window, copies)
    whenPageIsGone(window, () => {
      copiesByWindow.delete(window)
      for (const uri of copies.keys()) closeIfUnused(uri)
    })
    return copies
  }

  // Synchronization is by full text, so "didOpen" serves for changes too, and works after a server restart.
  function sendCopy(textDocument: DocumentCopy) {
    versionsOnServer.set(textDocument.uri, textDocument.version)
    send('textDocument/didOpen', { textDocument })
  }

  function closeIfUnused(uri: string) {
    if ([...copiesByWindow.values()].some((copies) => copies.has(uri))) return
    versionsOnServer.delete(uri)
    send('textDocument/didClose', { textDocument: { uri } })
  }

  return {
    notify(from, method, params) {
      const { uri, languageId } = textDocumentIn(params)
      if (method === 'textDocument/didClose' && typeof uri === 'string') {
        if (copiesByWindow.get(from)?.delete(uri)) closeIfUnused(uri)
        return
      }
      const text = fullTextIn(method, params)
      if (typeof uri !== 'string' || typeof text !== 'string') return send(method, params)
      const copies = copiesOf(from)
      const language = typeof languageId === 'string' ? languageId : (copies.get(uri)?.languageId ?? '')
      const copy = { uri, languageId: language, version: ++lastVersion, text }
      copies.set(uri, copy)
      sendCopy(copy)
    },
    prepareRequest(from, params) {
      const { uri } = textDocumentIn(params)
      const copy = typeof uri === 'string' ? copiesByWindow.get(from)?.get(uri) : undefined
      if (copy && versionsOnServer.get(copy.uri) !== copy.version) sendCopy(copy)
    },
    ownerOf: (uri, version) =>
      [...copiesByWindow].find(([, copies]) => copies.get(uri)?.version === version)?.[0],
  }
}

function textDocumentIn(params: unknown): Record<string, unknown> {
  return isRecord(params) && isRecord(params.textDocument) ? params.textDocument : {}
}

function fullTextIn(method: string, params: unknown): unknown {
  if (method === 'textDocument/didOpen') return textDocumentIn(params).text
  if (method !== 'textDocument/didChange' || !isRecord(params) || !Array.isArray(params.contentChanges))
    return undefined
  const change: unknown = params.contentChanges.at(-1)
  return isRecord(change) ? change.text : undefined
}
