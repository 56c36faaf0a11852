import { messageOf } from '@tarn-forge/common/ipc-result'
import { MAX_REFERENCES } from '@tarn-forge/common/max-references'
import { createTaskQueue } from '@tarn-forge/common/task-queue'
import type * as Monaco from 'monaco-editor/editor.js'
import type { DocumentSymbol, Position } from 'vscode-languageserver'
import type { PublishedDiagnostics } from '../../host/language/channels'
import { bridge } from '../bridge'
import type { TextModel } from '../editor/editor-types'
import { isSameUri } from '../editor/file-uri'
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
import { keepFileOrder } from './reference-order'
import { isFromUnopenedEnvironment, showUnopenedEnvironment, unopenedLink } from './unopened-environment'

/** X++ code appears in .xpp files and embedded in XML element files. */
export const XPP_LANGUAGES = ['xpp', 'xml']
const MARKER_OWNER = 'xpp'

/** Registers the Monaco providers that are backed by the language server. */
export function registerXppLanguageFeatures(monaco: typeof Monaco, documents: LanguageDocuments): void {
  const { languages, Emitter } = monaco
  bridge.lsp.onDiagnostics((published) => showMarkers(monaco, published))
  // Monaco keeps the markers of closed files, and would show them on the text that is opened next.
  monaco.editor.onWillDisposeModel((model) => monaco.editor.setModelMarkers(model, MARKER_OWNER, []))

  languages.registerHoverProvider(XPP_LANGUAGES, {
    async provideHover(model, position) {
      const hover = await requestNames('textDocument/hover', model, position)
      const value = (hover?.contents as { value?: string } | undefined)?.value
      return value ? { contents: [{ value }] } : null
    },
  })

  languages.registerDocumentSymbolProvider(XPP_LANGUAGES, {
    async provideDocumentSymbols(model) {
      const symbols = await documents.request('textDocument/documentSymbol', model).catch(ignoreError)
      return (symbols ?? []).map(toEditorSymbol)
    },
  })

  const enqueueCompletion = createTaskQueue()
  languages.registerCompletionItemProvider(XPP_LANGUAGES, {
    triggerCharacters: ['.', ':'],
    async provideCompletionItems(model, position, { triggerCharacter }, token) {
      const { lineNumber, column } = position
      // The members of a type follow its second colon.
      if (
        triggerCharacter === ':' &&
        !model
          .getLineContent(lineNumber)
          .slice(0, column - 1)
          .endsWith('::')
      )
        return null
      // Each character requests a shortened list again, and each request makes the server parse the whole text. In a
      // large class, skip the requests that were superseded while the server was busy with an earlier one.
      return enqueueCompletion(async () => {
        if (token.isCancellationRequested) return null
        const lineLength = model.getLineLength(lineNumber)
        const reply = await requestNames('textDocument/completion', model, position)
        const { items, isIncomplete } = Array.isArray(reply)
          ? { items: reply, isIncomplete: false }
          : (reply ?? { items: [], isIncomplete: false })
        if (token.isCancellationRequested) return null
        // If the user has begun another word, Monaco would offer this list for it instead of requesting a new one.
        const typedEnd = column - 1 + model.getLineLength(lineNumber) - lineLength
        if (/\W/.test(model.getLineContent(lineNumber).slice(column - 1, typedEnd))) return null
        const range = completionRanges(model, position)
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
      })
    },
  })

  const foldsChanged = new Emitter<Monaco.languages.FoldingRangeProvider>()
  const foldingProvider: Monaco.languages.FoldingRangeProvider = {
    onDidChange: foldsChanged.event,
    async provideFoldingRanges(model) {
      const ranges = await documents.request('textDocument/foldingRange', model).catch(ignoreError)
      if (model.isDisposed()) return null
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
      const reply = await documents
        .request('textDocument/definition', model, { position: toPosition(position) })
        .catch(showError)
      const links = [reply ?? []].flat().map((location) => toEditorLink(monaco, location))
      if (!(await isFromUnopenedEnvironment(model))) return links
      const ownLinks = links.filter(({ uri }) => isSameUri(uri.toString(), model.uri.toString()))
      return ownLinks.length > 0 ? ownLinks : [unopenedLink(model)]
    },
  })

  languages.registerReferenceProvider(XPP_LANGUAGES, {
    async provideReferences(model, position) {
      const context = { includeDeclaration: true }
      const reply = await documents
        .request('textDocument/references', model, { position: toPosition(position), context })
        .catch(showError)
      const isUnopened = await isFromUnopenedEnvironment(model)
      const status = await bridge.status.get().catch(ignoreError)
      if (isUnopened) showUnopenedEnvironment(model.uri)
      else if (status && !status.lsp.dbAttached) {
        showToast('The metadata is still being indexed, so references may be missing')
      } else if (reply && reply.length >= MAX_REFERENCES) {
        showToast(`The list ends after ${reply.length} references; there may be more`)
      }
      const references = (reply ?? [])
        .filter(({ uri }) => !isUnopened || isSameUri(uri, model.uri.toString()))
        .map(({ uri, range }) => ({ uri: monaco.Uri.parse(uri), range: toEditorRange(range) }))
      return keepFileOrder(references)
    },
  })

  async function requestNames<M extends 'textDocument/hover' | 'textDocument/completion'>(
    method: M,
    model: TextModel,
    cursor: Monaco.Position,
  ) {
    const position = toPosition(cursor)
    const request = (params: { position: Position; ownTextOnly?: boolean }) =>
      documents.request(method, model, params).catch(ignoreError)
    // Asked at the same time, because completions must not wait for it.
    const [reply, isUnopened] = await Promise.all([request({ position }), isFromUnopenedEnvironment(model)])
    return isUnopened ? request({ position, ownTextOnly: true }) : reply
  }
}

/** For automatic requests such as hovers. The status bar already shows when the server is down. */
const ignoreError = () => null

/** For requests that the user made explicitly. */
function showError(error: unknown) {
  showToast(messageOf(error), 'error')
  return null
}

/** Ignores diagnostics for documents that aren't open in this window. */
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
  monaco.editor.setModelMarkers(model, MARKER_OWNER, markers)
}

function toEditorSymbol(symbol: DocumentSymbol): Monaco.languages.DocumentSymbol {
  const children = symbol.children?.map(toEditorSymbol)
  const range = toEditorRange(symbol.range)
  // In an element file, the methods are after the class declaration. Sticky scroll needs them inside its range.
  const last = children?.at(-1)?.range
  const end = last && last.endLineNumber > range.endLineNumber ? last : range
  return {
    name: symbol.name,
    detail: '',
    // Monaco uses the same kinds as the protocol, but starts at 0.
    kind: symbol.kind - 1,
    tags: [],
    range: { ...range, endLineNumber: end.endLineNumber, endColumn: end.endColumn },
    selectionRange: toEditorRange(symbol.selectionRange),
    children,
  }
}

/** Returns the ranges for a completion: up to the cursor in insert mode, the whole word in replace mode. */
function completionRanges(model: TextModel, { lineNumber, column }: Monaco.Position) {
  const { startColumn } = model.getWordUntilPosition({ lineNumber, column })
  const endColumn = model.getWordAtPosition({ lineNumber, column })?.endColumn ?? column
  const insert = { startLineNumber: lineNumber, startColumn, endLineNumber: lineNumber, endColumn: column }
  return { insert, replace: { ...insert, endColumn } }
}
