import { createKeyedDebounce } from '@tarn-forge/common/debounce'
import { createEmitter } from '@tarn-forge/common/emitter'
import type {
  CodeLens,
  CompletionItem,
  CompletionList,
  DocumentSymbol,
  FoldingRange,
  Hover,
  Location,
  Position,
} from 'vscode-languageserver'
import { bridge } from '../bridge'
import type { TextModel } from '../editor/editor-types'

/** The result type of each per-document language server request. */
interface RequestResults {
  'textDocument/hover': Hover | null
  'textDocument/documentSymbol': DocumentSymbol[] | null
  'textDocument/completion': CompletionItem[] | CompletionList | null
  'textDocument/foldingRange': FoldingRange[] | null
  'textDocument/definition': Location | Location[] | null
  'textDocument/references': Location[] | null
  'textDocument/codeLens': CodeLens[] | null
}

/** Keeps the language server in sync with the open documents and sends requests about them. */
export interface LanguageDocuments {
  /** Sends the document to the server, then all changes until it is closed. Only file URIs are supported. */
  attachDocument(model: TextModel): void
  /** Sends all open documents to a restarted server. */
  replayOpenDocuments(): void
  /** Fires after a replay, so that requests that failed while the server was down can be retried. */
  onDidReplay(listener: () => void): () => void
  /** Flushes pending changes, then sends the request. Rejects while the server is down. */
  request<M extends keyof RequestResults>(
    method: M,
    model: TextModel,
    params?: { position?: Position; context?: object },
  ): Promise<RequestResults[M]>
}

/** Changes are debounced because each one sends the whole text. */
const CHANGE_DEBOUNCE_MS = 200

export function createLanguageDocuments(): LanguageDocuments {
  /** The documents that the server has, in the order in which they were opened. */
  const attached = new Set<TextModel>()
  const replayed = createEmitter<[]>()
  const changes = createKeyedDebounce(sendChange, CHANGE_DEBOUNCE_MS)

  function sendOpen(model: TextModel) {
    changes.cancel(model)
    bridge.lsp.notify('textDocument/didOpen', {
      textDocument: {
        uri: model.uri.toString(),
        languageId: model.getLanguageId(),
        version: model.getVersionId(),
        text: model.getValue(),
      },
    })
  }

  function sendChange(model: TextModel) {
    bridge.lsp.notify('textDocument/didChange', {
      textDocument: { uri: model.uri.toString(), version: model.getVersionId() },
      contentChanges: [{ text: model.getValue() }],
    })
  }

  function close(model: TextModel) {
    changes.cancel(model)
    attached.delete(model)
    bridge.lsp.notify('textDocument/didClose', { textDocument: { uri: model.uri.toString() } })
  }

  return {
    attachDocument(model) {
      if (model.uri.scheme !== 'file') return
      sendOpen(model)
      if (attached.has(model)) return
      attached.add(model)
      model.onDidChangeContent(() => changes.schedule(model))
      model.onWillDispose(() => close(model))
    },

    replayOpenDocuments() {
      for (const model of attached) sendOpen(model)
      replayed.emit()
    },
    onDidReplay: replayed.on,

    async request<M extends keyof RequestResults>(method: M, model: TextModel, params?: object) {
      changes.flush(model)
      const textDocument = { uri: model.uri.toString() }
      return (await bridge.lsp.request(method, { textDocument, ...params })) as RequestResults[M]
    },
  }
}
