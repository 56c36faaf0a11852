import { isDeepStrictEqual } from 'node:util'
import { isRecord } from '@tarn-forge/common/type-guards'
import { TextDocument, type TextDocumentContentChangeEvent } from 'vscode-languageserver-textdocument'
import type { ShellWindow } from '../shell/desktop-shell'
import { whenPageIsGone } from '../shell/when-page-is-gone'

/**
 * Lets several windows share one language server, which holds only one text per URI, while each window has its own
 * copy of a document with its own unsaved edits.
 */
export interface WindowDocuments {
  /**
   * Forwards a page's notification. Pages send only the edits of a document, which are applied here, because the
   * server expects the whole text. It keeps a document until the last window has closed it.
   */
  notify(from: ShellWindow, method: string, params: unknown): void
  /**
   * Gives the server this window's texts where it holds others, and names the documents that only other windows have
   * open: this window reads them from disk, so their unsaved text must not move the positions in a response.
   */
  prepareRequest(from: ShellWindow, params: unknown): void
  /** Returns the window whose current text has this version, or undefined if that text is outdated. */
  ownerOf(uri: string, version: number): ShellWindow | undefined
  openUris(): Set<string>
}

export function createWindowDocuments(send: (method: string, params: unknown) => void): WindowDocuments {
  const copiesByWindow = new Map<ShellWindow, Map<string, TextDocument>>()
  const onServer = new Map<string, TextDocument>()
  /** The last list of documents that the server was told to ignore. */
  let ignored: string[] = []
  /** Versions are assigned here, because the pages' own numbers are not unique across windows. */
  let lastVersion = 0

  function copiesOf(window: ShellWindow): Map<string, TextDocument> {
    const known = copiesByWindow.get(window)
    if (known) return known
    const copies = new Map<string, TextDocument>()
    copiesByWindow.set(window, copies)
    whenPageIsGone(window, () => {
      copiesByWindow.delete(window)
      for (const uri of copies.keys()) closeIfUnused(uri)
    })
    return copies
  }

  // Synchronization is by full text, so "didOpen" serves for changes too, and works after a server restart.
  function sendCopy(copy: TextDocument) {
    const { uri, languageId, version } = copy
    onServer.set(uri, copy)
    send('textDocument/didOpen', { textDocument: { uri, languageId, version, text: copy.getText() } })
  }

  function closeIfUnused(uri: string) {
    if ([...copiesByWindow.values()].some((copies) => copies.has(uri))) return
    onServer.delete(uri)
    send('textDocument/didClose', { textDocument: { uri } })
  }

  function ignore(uris: string[]) {
    if (isDeepStrictEqual(uris, ignored)) return
    ignored = uris
    send('xpp/ignoreDocuments', { uris })
  }

  return {
    notify(from, method, params) {
      const { uri, languageId, text } = textDocumentIn(params)
      if (typeof uri !== 'string') return send(method, params)
      const copies = copiesOf(from)
      const known = copies.get(uri)
      if (method === 'textDocument/didClose') {
        if (copies.delete(uri)) closeIfUnused(uri)
      } else if (method === 'textDocument/didOpen' && typeof text === 'string') {
        const copy = TextDocument.create(uri, String(languageId ?? ''), ++lastVersion, text)
        copies.set(uri, copy)
        sendCopy(copy)
        // After a restart of the server, which ignores nothing, the pages open their documents again.
        ignore([])
      } else if (method === 'textDocument/didChange') {
        if (known) sendCopy(TextDocument.update(known, contentChangesIn(params), ++lastVersion))
      } else send(method, params)
    },
    prepareRequest(from, params) {
      const { uri } = textDocumentIn(params)
      const copies = copiesByWindow.get(from)
      for (const copy of copies?.values() ?? []) {
        const known = onServer.get(copy.uri)
        if (known?.version === copy.version) continue
        if (copy.uri === uri || known?.getText() !== copy.getText()) sendCopy(copy)
      }
      const elsewhere = [...onServer.keys()].filter((other) => !copies?.has(other))
      ignore(elsewhere)
    },
    ownerOf: (uri, version) =>
      [...copiesByWindow].find(([, copies]) => copies.get(uri)?.version === version)?.[0],
    openUris: () => new Set([...copiesByWindow.values()].flatMap((copies) => [...copies.keys()])),
  }
}

function textDocumentIn(params: unknown): Record<string, unknown> {
  return isRecord(params) && isRecord(params.textDocument) ? params.textDocument : {}
}

function contentChangesIn(params: unknown): TextDocumentContentChangeEvent[] {
  // A malformed change makes the update throw.
  return isRecord(params) && Array.isArray(params.contentChanges) ? params.contentChanges : []
}
