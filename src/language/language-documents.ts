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
} from 'vscode-languageserver'
import { bridge } from '../bridge'
import type { TextModel } from '../editor/editor-types'

/** The requests to the language server about one document, with their answers. */
interface Answers {
  'textDocument/hover': Hover | null
  'textDocument/documentSymbol': DocumentSymbol[] | null
  'textDocument/completion': CompletionItem[] | CompletionList | null
  'textDocument/foldingRange': FoldingRange[] | null
  'textDocument/definition': Location | Location[] | null
  'textDocument/references': Location[] | null
  'textDocument/codeLens': CodeLens[] | null
}

/** The documents that the language server follows, and the way to ask it about them. */
export interface LanguageDocuments {
  /** Tells the server of the document and of every later change. It knows files only. */
  attachDocument(model: TextModel): void
  /** Tells a new server of all documents that are still open. */
  replayOpenDocuments(): void
  /** What the last server didn't answer can be asked again. */
  onDidReplay(listener: () => void): () => void
  /** The answer is for the document's present text. Fails while the server is down. */
  request<M extends keyof Answers>(
    method: M,
    model: TextModel,
    params?: { position?: Position; context?: object },
  ): Promise<Answers[M]>
}

/** The server gets the whole text; while the user types, nobody needs it. */
const CHANGE_DELAY_MS = 200

export function createLanguageDocuments({ editor, Uri }: typeof Monaco): LanguageDocuments {
  /** In the order in which they were first announced. */
  const announced = new Set<string>()
  const followed = new WeakSet<TextModel>()
  const replayed = createEmitter<[]>()
  const changes = createKeyedDebounce(sendChange, CHANGE_DELAY_MS)

  function announce(model: TextModel) {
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

  return {
    attachDocument(model) {
      if (model.uri.scheme !== 'file') return
      announced.add(model.uri.toString())
      announce(model)
      if (followed.has(model)) return
      followed.add(model)
      model.onDidChangeContent(() => changes.schedule(model))
      model.onWillDispose(() => changes.cancel(model))
    },

    replayOpenDocuments() {
      for (const uri of announced) {
        const model = editor.getModel(Uri.parse(uri))
        if (model) announce(model)
      }
      replayed.emit()
    },
    onDidReplay: replayed.on,

    async request<M extends keyof Answers>(method: M, model: TextModel, params?: object) {
      changes.flush(model)
      const textDocument = { uri: model.uri.toString() }
      return (await bridge.lsp.request(method, { textDocument, ...params })) as Answers[M]
    },
  }
}
