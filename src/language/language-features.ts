import { messageOf } from '@tarn-forge/common/ipc-result'
import type * as Monaco from 'monaco-editor/editor.js'
import type { DocumentSymbol } from 'vscode-languageserver'
import type { PublishedDiagnostics } from '../../host/language/channels'
import { bridge } from '../bridge'
import type { TextModel } from '../editor/editor-types'
import { showToast } from '../toast/toast'
import type { LanguageDocuments } from './language-documents'
import { markupFolds } from './markup-folds'
import {
  mapCompletionKind,
  mapDiagnosticSeverity,
  mapFoldingKind,
  toEditorLink,
  toEditorRange,
  toPosition,
} from './protocol-types'

/** X++ stands in files of its own and in the XML files of classes. */
export const XPP_LANGUAGES = ['xpp', 'xml']

/** Gives the code editor what the language server knows of a document. */
export function registerXppLanguageFeatures(monaco: typeof Monaco, documents: LanguageDocuments): void {
  const { languages, Emitter } = monaco
  bridge.lsp.onDiagnostics((published) => showMarkers(monaco, published))

  languages.registerHoverProvider(XPP_LANGUAGES, {
    async provideHover(model, position) {
      const hover = await documents
        .request('textDocument/hover', model, { position: toPosition(position) })
        .catch(nothing)
      const value = (hover?.contents as { value?: string } | undefined)?.value
      return value ? { contents: [{ value }] } : null
    },
  })

  languages.registerDocumentSymbolProvider(XPP_LANGUAGES, {
    async provideDocumentSymbols(model) {
      const symbols = await documents.request('textDocument/documentSymbol', model).catch(nothing)
      return (symbols ?? []).map(toEditorSymbol)
    },
  })

  languages.registerCompletionItemProvider(XPP_LANGUAGES, {
    triggerCharacters: ['.'],
    async provideCompletionItems(model, position) {
      const answer = await documents
        .request('textDocument/completion', model, { position: toPosition(position) })
        .catch(nothing)
      const { items, isIncomplete } = Array.isArray(answer)
        ? { items: answer, isIncomplete: false }
        : (answer ?? { items: [], isIncomplete: false })
      const range = typedWord(model, position)
      return {
        incomplete: isIncomplete,
        suggestions: items.map(({ label, kind, detail, sortText }) => ({
          label,
          kind: mapCompletionKind(monaco, kind),
          insertText: label,
          detail,
          sortText,
          range,
        })),
      }
    },
  })

  const foldsChanged = new Emitter<Monaco.languages.FoldingRangeProvider>()
  const foldingProvider: Monaco.languages.FoldingRangeProvider = {
    onDidChange: foldsChanged.event,
    async provideFoldingRanges(model) {
      const ranges = await documents.request('textDocument/foldingRange', model).catch(nothing)
      const folds = (ranges ?? []).map(({ startLine, endLine, kind }) => ({
        start: startLine + 1,
        end: endLine + 1,
        kind: mapFoldingKind(monaco, kind),
      }))
      return model.getLanguageId() === 'xml' ? [...folds, ...markupFolds(model.getValue())] : folds
    },
  }
  languages.registerFoldingRangeProvider(XPP_LANGUAGES, foldingProvider)
  documents.onDidReplay(() => foldsChanged.fire(foldingProvider))

  languages.registerDefinitionProvider(XPP_LANGUAGES, {
    async provideDefinition(model, position) {
      const answer = await documents
        .request('textDocument/definition', model, { position: toPosition(position) })
        .catch(sayWhy)
      return [answer ?? []].flat().map((location) => toEditorLink(monaco, location))
    },
  })

  languages.registerReferenceProvider(XPP_LANGUAGES, {
    async provideReferences(model, position) {
      const context = { includeDeclaration: true }
      const answer = await documents
        .request('textDocument/references', model, { position: toPosition(position), context })
        .catch(sayWhy)
      return (answer ?? []).map(({ uri, range }) => ({
        uri: monaco.Uri.parse(uri),
        range: toEditorRange(range),
      }))
    },
  })
}

/** For what the code editor asks by itself: the status bar tells when the server is down. */
const nothing = () => null

/** For what the user asks. */
function sayWhy(error: unknown) {
  showToast(messageOf(error), 'error')
  return null
}

/** Diagnostics of documents that this page doesn't hold are another window's. */
function showMarkers(monaco: typeof Monaco, { uri, diagnostics }: PublishedDiagnostics) {
  const model = monaco.editor.getModel(monaco.Uri.parse(uri))
  if (!model) return
  const markers = diagnostics.map(({ range, message, severity, source = 'xpp', code }) => ({
    ...toEditorRange(range),
    message,
    severity: mapDiagnosticSeverity(monaco, severity),
    source,
    code: code === undefined ? undefined : String(code),
  }))
  monaco.editor.setModelMarkers(model, 'xpp', markers)
}

function toEditorSymbol(symbol: DocumentSymbol): Monaco.languages.DocumentSymbol {
  return {
    name: symbol.name,
    detail: '',
    // The same kinds, counted from 0.
    kind: symbol.kind - 1,
    tags: [],
    range: toEditorRange(symbol.range),
    selectionRange: toEditorRange(symbol.selectionRange),
    children: symbol.children?.map(toEditorSymbol),
  }
}

/** What a suggestion replaces: the letters before the cursor, or the whole word when the user asks for that. */
function typedWord(model: TextModel, { lineNumber, column }: Monaco.Position) {
  const { startColumn } = model.getWordUntilPosition({ lineNumber, column })
  const endColumn = model.getWordAtPosition({ lineNumber, column })?.endColumn ?? column
  const insert = { startLineNumber: lineNumber, startColumn, endLineNumber: lineNumber, endColumn: column }
  return { insert, replace: { ...insert, endColumn } }
}
