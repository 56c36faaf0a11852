import { createKeyedDebounce } from '@tarn-forge/common/debounce'
import { createEmitter } from '@tarn-forge/common/emitter'
import type * as Monaco from 'monaco-editor/editor.js'
import type {
  CodeLens,
  CompletionItem,
  CompletionList,
  DocumentSymbol,
  FoldingRange,
  Hover,
  Location,
  Position,
  TextDocumentContentChangeEvent,
} from 'vscode-languageserver'
import { bridge } from '../bridge'
import type { TextModel } from '../editor/editor-types'
import { toProtocolRange } from './protocol-types'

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
  /**
   * The response is about the current text. The requests of a user's action and completions send pending changes at
   * once; all others wait for a pause in typing. Rejects while the server is down.
   */
  request<M extends keyof RequestResults>(
    method: M,
    model: TextModel,
    params?: { position?: Position; context?: object },
  ): Promise<RequestResults[M]>
}

/** Changes are debounced because the server parses the whole text after each one. */
const CHANGE_DEBOUNCE_MS = 200

const URGENT_REQUESTS: ReadonlySet<keyof RequestResults> = new Set([
  'textDocument/completion',
  'textDocument/definition',
  'textDocument/references',
])

interface PendingChange {
  /** In the order in which they were made. */
  edits: TextDocumentContentChangeEvent[]
  /** Requests that wait until the change has been sent. */
  waiting: (() => void)[]
}

export function createLanguageDocuments(): LanguageDocuments {
  /** The documents that the server has, in the order in which they were opened. */
  const attached = new Set<TextModel>()
  const pending = new Map<TextModel, PendingChange>()
  const replayed = createEmitter<[]>()
  const changes = createKeyedDebounce(sendChange, CHANGE_DEBOUNCE_MS)

  function sendOpen(model: TextModel) {
    takePending(model)
    bridge.lsp.notify('textDocument/didOpen', {
      textDocument: {
        uri: model.uri.toString(),
        languageId: model.getLanguageId(),
        version: model.getVersionId(),
        text: model.getValue(),
      },
    })
  }

  /** Lets the waiting requests go on after the caller has sent its message. */
  function takePending(model: TextModel) {
    changes.cancel(model)
    const { edits, waiting } = pending.get(model) ?? { edits: [], waiting: [] }
    pending.delete(model)
    for (const goOn of waiting) queueMicrotask(goOn)
    return edits
  }

  function sendChange(model: TextModel) {
    bridge.lsp.notify('textDocument/didChange', {
      textDocument: { uri: model.uri.toString(), version: model.getVersionId() },
      contentChanges: takePending(model),
    })
  }

  function addChange(model: TextModel, { changes: edits }: Monaco.editor.IModelContentChangedEvent) {
    const change = pending.get(model) ?? { edits: [], waiting: [] }
    change.edits.push(...edits.map(({ range, text }) => ({ range: toProtocolRange(range), text })))
    pending.set(model, change)
    changes.schedule(model)
  }

  function close(model: TextModel) {
    takePending(model)
    attached.delete(model)
    bridge.lsp.notify('textDocument/didClose', { textDocument: { uri: model.uri.toString() } })
  }

  return {
    attachDocument(model) {
      if (model.uri.scheme !== 'file') return
      sendOpen(model)
      if (attached.has(model)) return
      attached.add(model)
      model.onDidChangeContent((event) => addChange(model, event))
      model.onWillDispose(() => close(model))
    },

    replayOpenDocuments() {
      for (const model of attached) sendOpen(model)
      replayed.emit()
    },
    onDidReplay: replayed.on,

    async request<M extends keyof RequestResults>(method: M, model: TextModel, params?: object) {
      const change = pending.get(model)
      if (URGENT_REQUESTS.has(method)) changes.flush(model)
      else if (change) await new Promise<void>((resolve) => change.waiting.push(resolve))
      const textDocument = { uri: model.uri.toString() }
      return (await bridge.lsp.request(method, { textDocument, ...params })) as RequestResults[M]
    },
  }
}
