import { setTimeout as pause } from 'node:timers/promises'
import { canonicalUriToFsPath } from '@tarn-forge/common/canonical-file-uri'
import { isRecord } from '@tarn-forge/common/is-record'
import { LineStarts } from '@tarn-forge/common/line-starts'
import type { XppTree } from '@tarn-forge/xpp-parser'
import {
  type CodeLens,
  type Connection,
  type Diagnostic,
  type InitializeParams,
  type Location,
  type ServerCapabilities,
  type TextDocumentPositionParams,
  TextDocumentSyncKind,
  TextDocuments,
} from 'vscode-languageserver/node'
import { TextDocument } from 'vscode-languageserver-textdocument'
import {
  computeDiagnostics,
  computeFoldingRanges,
  extractSymbols,
  nodeInfoAt,
  tryCreateXppParser,
} from './analyze'
import { bestPracticeDiagnostics } from './best-practices'
import {
  type CodeLensData,
  computeAxClassCodeLenses,
  computeXppCodeLenses,
  resolveCodeLensCommand,
} from './code-lens'
import { codePlaceAt, ownerTypeAt } from './code-place'
import { computeCompletionItems } from './completion'
import { findDefinition } from './definition'
import { createParsedDocuments } from './parsed-documents'
import { bestPracticeWarning, COMPLETION_KIND, syntaxError, toDocumentSymbol } from './protocol-types'
import { findReferencesIndexed } from './references'
import {
  diagnosticsFromVirtual,
  foldingFromVirtual,
  symbolsFromVirtual,
  type VirtualXppDocument,
} from './virtual-document'
import { wordAt } from './words'
import { isLargeFolder, openWorkspace, openWorkspaceDb, type WorkspaceIndex } from './workspace'
import { workspaceSymbols } from './workspace-symbols'

/**
 * Joins the protocol and the functions that answer it. Messages are handled one after the other, each to its end,
 * so that no question ever meets an index that is being exchanged.
 */
export function startServer(connection: Connection): void {
  const parser = tryCreateXppParser()
  const languageFeatures = parser ? 'full' : 'degraded-no-binding'
  const documents = new TextDocuments(TextDocument)
  const parsed = createParsedDocuments(parser)
  let workspace: WorkspaceIndex | null = null
  let workspaceFallbackRoot: string | undefined

  const log = (text: string) => connection.console.log(`[xpp-ls] ${text}`)

  connection.onInitialize((params) => {
    attachFirstIndex(params)
    log(`language features: ${languageFeatures}`)
    return { capabilities: capabilities(parser !== null), xpp: { languageFeatures } }
  })

  function attachFirstIndex({ workspaceFolders, rootUri, initializationOptions }: InitializeParams) {
    // Clients without workspace folders name their one folder as the root.
    const folder = workspaceFolders?.[0]?.uri ?? rootUri
    const root = folder && canonicalUriToFsPath(folder)
    workspaceFallbackRoot = root || undefined
    const dbPath = textField(initializationOptions, 'indexDbPath')
    if (dbPath) {
      workspace = openWorkspaceDb(dbPath, workspaceFallbackRoot)
      log(
        workspace
          ? `attached to persisted index: ${dbPath}`
          : `no persisted index yet at ${dbPath}; awaiting xpp/indexReady`,
      )
    }
    if (workspace || !root) return
    try {
      // Whoever names a database is building it just now.
      if (dbPath && isLargeFolder(root)) return
      workspace = openWorkspace(root)
      log(`workspace indexed in-process: ${root}`)
    } catch (error) {
      connection.console.error(`[xpp-ls] workspace indexing failed: ${error}`)
    }
  }

  connection.onNotification('xpp/indexReady', (params: unknown) => {
    const dbPath = textField(params, 'dbPath')
    const fresh = dbPath && openWorkspaceDb(dbPath, workspaceFallbackRoot)
    if (!fresh) return
    workspace?.close()
    workspace = fresh
    log(`index attached after indexReady (${fresh.root})`)
  })

  connection.onShutdown(() => {
    workspace?.close()
    workspace = null
  })

  documents.onDidChangeContent(({ document: { uri } }) => {
    void connection.sendDiagnostics({
      uri,
      diagnostics: fromCode(uri, diagnosticsOf, diagnosticsOfSections) ?? [],
    })
  })
  documents.onDidClose(({ document }) => parsed.close(document.uri))

  connection.onDocumentSymbol(({ textDocument: { uri } }) => {
    const symbols = fromCode(uri, extractSymbols, symbolsFromVirtual) ?? []
    return symbols.map(toDocumentSymbol)
  })

  connection.onFoldingRanges(
    ({ textDocument: { uri } }) => fromCode(uri, computeFoldingRanges, foldingFromVirtual) ?? [],
  )

  connection.onHover((params) => {
    const place = placeAt(params)
    if (!place) return null
    const { line, character } = place.tree.lines.positionAt(place.offset)
    const value = nodeInfoAt(place.tree, line, character)
    return value ? { contents: { kind: 'markdown', value } } : null
  })

  connection.onCompletion((params) =>
    orElse('completion', { isIncomplete: false, items: [] }, () => {
      const place = placeAt(params)
      if (!place) return { isIncomplete: false, items: [] }
      const { items, isIncomplete } = computeCompletionItems(place, workspace)
      return { isIncomplete, items: items.map((item) => ({ ...item, kind: COMPLETION_KIND[item.kind] })) }
    }),
  )

  connection.onDefinition((params) =>
    orElse('definition', null, () => {
      const word = wordIn(params)
      if (!workspace || !word) return null
      const place = placeAt(params)
      return noneAsNull(findDefinition(workspace, word, place && ownerTypeAt(place)))
    }),
  )

  connection.onReferences((params) =>
    orElse('references', null, () => {
      if (!workspace) {
        log('references unavailable: no workspace index attached')
        return null
      }
      const word = wordIn(params)
      if (!word) return null
      const { locations, truncated } = findReferencesIndexed(workspace, word)
      if (truncated) {
        log(`references for '${word}' truncated at the result/candidate cap — listing is partial`)
      }
      return noneAsNull(locations)
    }),
  )

  connection.onWorkspaceSymbol(({ query }) =>
    orElse('workspace symbols', [], () => (workspace ? workspaceSymbols(workspace, query) : [])),
  )

  connection.onCodeLens(({ textDocument: { uri } }) =>
    orElse('codeLens', [], () => {
      const lenses = fromCode(
        uri,
        (tree) => computeXppCodeLenses(tree, uri, workspace),
        (sections) => computeAxClassCodeLenses(sections, uri, workspace),
      )
      return lenses ?? []
    }),
  )

  // An editor asks for the counts of all methods in view at once. In the pauses between them the server takes up
  // what has come meanwhile, so that nobody who types waits for them.
  let counting: Promise<unknown> = Promise.resolve()
  connection.onCodeLensResolve((lens, token) => {
    const answer = counting
      .then(() => pause(1))
      .then(() => (token.isCancellationRequested ? lens : resolveLens(lens)))
    counting = answer
    return answer
  })

  function resolveLens(lens: CodeLens): CodeLens {
    return orElse('codeLens/resolve', lens, () => {
      const data = lens.data as CodeLensData | undefined // as the lens was made here
      if (data?.kind !== 'references' && data?.kind !== 'runTest') return lens
      return { ...lens, command: resolveCodeLensCommand(workspace, data) }
    })
  }

  /** Asks the tree of an X++ document, or the sections of an AxClass document; null for all others. */
  function fromCode<T>(
    uri: string,
    ofTree: (tree: XppTree) => T,
    ofSections: (sections: VirtualXppDocument) => T,
  ): T | null {
    const document = documents.get(uri)
    if (!document) return null
    const tree = parsed.treeFor(document)
    if (tree) return ofTree(tree)
    const sections = parsed.virtualDocumentFor(document)
    return sections && ofSections(sections)
  }

  function placeAt({ textDocument, position }: TextDocumentPositionParams) {
    const document = documents.get(textDocument.uri)
    return document ? codePlaceAt(parsed, document, position) : null
  }

  /** The word of the plain text, so that names in markup are found like those in code. */
  function wordIn({ textDocument, position }: TextDocumentPositionParams): string | undefined {
    const text = documents.get(textDocument.uri)?.getText() ?? ''
    return wordAt(text, new LineStarts(text).offsetAt(position.line, position.character))
  }

  /** The index may be replaced while it is read, and a question that fails then isn't worth a message. */
  function orElse<T>(what: string, nothing: T, answer: () => T): T {
    try {
      return answer()
    } catch (error) {
      connection.console.warn(`[xpp-ls] ${what} failed: ${error}`)
      return nothing
    }
  }

  documents.listen(connection)
  connection.listen()
}

/** What needs the parser isn't announced without it. */
function capabilities(hasParser: boolean): ServerCapabilities {
  return {
    textDocumentSync: TextDocumentSyncKind.Full,
    documentSymbolProvider: hasParser,
    hoverProvider: hasParser,
    foldingRangeProvider: hasParser,
    completionProvider: hasParser ? { triggerCharacters: ['.'], resolveProvider: false } : undefined,
    definitionProvider: true,
    referencesProvider: true,
    codeLensProvider: hasParser ? { resolveProvider: true } : undefined,
    workspaceSymbolProvider: true,
  }
}

function diagnosticsOf(tree: XppTree): Diagnostic[] {
  return [
    ...computeDiagnostics(tree).map(syntaxError),
    ...bestPracticeDiagnostics(tree).map(bestPracticeWarning),
  ]
}

function diagnosticsOfSections(sections: VirtualXppDocument): Diagnostic[] {
  return diagnosticsFromVirtual(sections).flatMap(({ syntax, bestPractices }) => [
    ...syntax.map(syntaxError),
    ...bestPractices.map(bestPracticeWarning),
  ])
}

function noneAsNull(locations: Location[]): Location[] | null {
  return locations.length > 0 ? locations : null
}

function textField(value: unknown, name: string): string {
  const field = isRecord(value) ? value[name] : undefined
  return typeof field === 'string' ? field : ''
}
