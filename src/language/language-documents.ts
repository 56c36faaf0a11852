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
   * once; all others wait for a pause in typing, and equal ones share a response. Rejects while the server is down.
   * With `ownTextOnly`, the server looks no names up in the open metadata folder.
   */
  request<M extends keyof RequestResults>(
    method: M,
    model: TextModel,
    params?: { position?: Position; context?: object; ownTextOnly?: boolean },
  ): Promise<RequestResults[M]>
}

/** Changes are debounced because the server parses the whole text after each one. */
const CHANGE_DEBOUNCE_MS = 200

const URGENT_REQUESTS: ReadonlySet<keyof RequestResults> = new Set([
  'textDocument/completion',
  'textDocument/definition',
  'textDocument/references',
])

/** Exists from the first edit until the next pause in typing. */
interface Typing {
  /** The edits that have not been sent yet, in the order in which they were made. */
  edits: TextDocumentContentChangeEvent[]
  /** Requests that wait for the pause. */
  waiting: (() => void)[]
}

export function createLanguageDocuments(): LanguageDocuments {
  /** The documents that the server has, in the order in which they were opened. */
  const attached = new Set<TextModel>()
  const typing = new Map<TextModel, Typing>()
  const pauses = createKeyedDebounce(endTyping, CHANGE_DEBOUNCE_MS)
  const replayed = createEmitter<[]>()
  /** Requests about a whole document that have no response yet, by method, URI and version. */
  const running = new Map<string, Promise<unknown>>()

  function sendOpen(model: TextModel) {
    discardEdits(model)
    bridge.lsp.notify('textDocument/didOpen', {
      textDocument: {
        uri: model.uri.toString(),
        languageId: model.getLanguageId(),
        version: model.getVersionId(),
        text: model.getValue(),
      },
    })
  }

  /** The caller sends the whole text, or closes the document. */
  function discardEdits(model: TextModel) {
    const state = typing.get(model)
    if (state) state.edits = []
    running.clear()
  }

  function sendEdits(model: TextModel) {
    const state = typing.get(model)
    if (!state || state.edits.length === 0) return
    bridge.lsp.notify('textDocument/didChange', {
      textDocument: { uri: model.uri.toString(), version: model.getVersionId() },
      contentChanges: state.edits,
    })
    state.edits = []
  }

  function endTyping(model: TextModel) {
    sendEdits(model)
    const waiting = typing.get(model)?.waiting ?? []
    typing.delete(model)
    for (const goOn of waiting) goOn()
  }

  function addChange(model: TextModel, { changes }: Monaco.editor.IModelContentChangedEvent) {
    const state = typing.get(model) ?? { edits: [], waiting: [] }
    state.edits.push(...changes.map(({ range, text }) => ({ range: toProtocolRange(range), text })))
    typing.set(model, state)
    pauses.schedule(model)
  }

  function close(model: TextModel) {
    discardEdits(model)
    pauses.flush(model)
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
      const textDocument = { uri: model.uri.toString() }
      const send = () => bridge.lsp.request(method, { textDocument, ...params }) as Promise<RequestResults[M]>
      if (URGENT_REQUESTS.has(method)) {
        sendEdits(model)
        return send()
      }
      const state = typing.get(model)
      if (state) await new Promise<void>((resolve) => state.waiting.push(resolve))
      if (params) return send()
      const key = `${method} ${textDocument.uri} ${model.getVersionId()}`
      const response = (running.get(key) as ReturnType<typeof send> | undefined) ?? send()
      running.set(key, response)
      const forget = () => void (running.get(key) === response && running.delete(key))
      response.then(forget, forget)
      return response
    },
  }
}
