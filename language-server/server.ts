import { canonicalFileUriKey, canonicalUriToFsPath } from '@tarn-forge/common/canonical-file-uri'
import { LineStarts } from '@tarn-forge/common/line-starts'
import { createTaskQueue } from '@tarn-forge/common/task-queue'
import { isRecord } from '@tarn-forge/common/type-guards'
import { IndexCancelledError } from '@tarn-forge/metadata-index'
import type { Steps } from '@tarn-forge/metadata-index/steps'
import type { XppTree } from '@tarn-forge/xpp-parser'
import {
  type CancellationToken,
  type ClientCapabilities,
  CodeLensRefreshRequest,
  type Connection,
  type Diagnostic,
  DidChangeWatchedFilesNotification,
  type InitializeParams,
  type Location,
  LSPErrorCodes,
  ResponseError,
  type ServerCapabilities,
  type TextDocumentPositionParams,
  TextDocumentSyncKind,
  TextDocuments,
} from 'vscode-languageserver/node'
import { TextDocument } from 'vscode-languageserver-textdocument'
import { computeDiagnostics, computeFoldingRanges, extractSymbols, tryCreateXppParser } from './analyze'
import { bestPracticeDiagnostics, type IsPrescribed } from './best-practices'
import {
  type CodeLensData,
  computeAxClassCodeLenses,
  computeXppCodeLenses,
  resolveCodeLensCommand,
} from './code-lens'
import { codePositionAt } from './code-position'
import { computeCompletionItems } from './completion'
import { findDeclarations, findElementsNamed } from './definition'
import { hoverAt } from './hover'
import { macrosOfClass } from './macros'
import { findInMarkup } from './markup-definition'
import { markupFindings } from './markup-findings'
import { findReferencesInCode, findReferencesInMarkup } from './name-references'
import { createParsedDocuments, isXppDocument } from './parsed-documents'
import { createPrescribedMethods } from './prescribed-methods'
import { bestPracticeWarning, COMPLETION_KIND, syntaxError, toDocumentSymbol } from './protocol-types'
import { runInSteps } from './run-in-steps'
import {
  diagnosticsFromVirtual,
  extraMethodsIn,
  foldingFromVirtual,
  symbolsFromVirtual,
  type VirtualXppDocument,
} from './virtual-document'
import { wordAt } from './words'
import {
  type DocumentText,
  isLargeFolder,
  openWorkspace,
  openWorkspaceDb,
  type WorkspaceIndex,
} from './workspace'
import { workspaceSymbols } from './workspace-symbols'

/**
 * Registers the protocol handlers. Each one runs synchronously to completion, so no request sees an index while it
 * is being replaced. Only searches for references let others pass, and start again with the new index.
 */
export function startServer(connection: Connection): void {
  const parser = tryCreateXppParser()
  const languageFeatures = parser ? 'full' : 'degraded-no-binding'
  const documents = new TextDocuments(TextDocument)
  const openDocuments = new Map<string, DocumentText>()
  const texts = new WeakMap<TextDocument, DocumentText>()
  let ignored = new Set<string>()
  let workspace: WorkspaceIndex | null = null
  const parsed = createParsedDocuments(parser, (declaration, code) =>
    withFallback('macros', undefined, () => macrosOfClass(workspace, declaration, code)),
  )
  let workspaceFallbackRoot = ''
  let folderToIndex: { root: string; hasDatabase: boolean } | undefined
  /** Undefined while the index belongs to the client, which updates it. */
  let updateIndex: ((paths: string[]) => Promise<boolean>) | undefined
  let client: ClientCapabilities = {}

  const log = (text: string) => connection.console.log(`[xpp-ls] ${text}`)

  /** Sent as telemetry because no other custom notification may precede the response to "initialize". */
  function reportAttachFailure(message: string) {
    process.stderr.write(`${message}\n`)
    connection.telemetry.logEvent({ event: 'xpp/indexAttachFailed', message })
  }

  connection.onInitialize((params) => {
    client = params.capabilities
    attachInitialIndex(params)
    log(`language features: ${languageFeatures}`)
    return { capabilities: capabilities(parser !== null), xpp: { languageFeatures } }
  })

  function attachInitialIndex({ workspaceFolders, rootUri, initializationOptions }: InitializeParams) {
    // Clients that do not support workspace folders send only `rootUri`.
    const folder = workspaceFolders?.[0]?.uri ?? rootUri
    const root = folder && canonicalUriToFsPath(folder)
    workspaceFallbackRoot = root || ''
    const dbPath = stringProperty(initializationOptions, 'indexDbPath')
    if (dbPath) {
      workspace = openWorkspaceDb(dbPath, workspaceFallbackRoot, openDocuments, reportAttachFailure)
      log(
        workspace
          ? `attached to persisted index: ${dbPath}`
          : `no persisted index yet at ${dbPath}; awaiting xpp/indexReady`,
      )
    }
    if (root) folderToIndex = { root, hasDatabase: dbPath !== '' }
  }

  // Indexing a large folder takes minutes, and clients wait for the response to "initialize".
  connection.onInitialized(() => {
    if (workspace || !folderToIndex) return
    const { root, hasDatabase } = folderToIndex
    const reportFailure = (error: unknown) => {
      if (!(error instanceof IndexCancelledError))
        connection.console.error(`[xpp-ls] workspace indexing failed: ${error}`)
    }
    try {
      // A client that passes a database path is building that index, and will send "xpp/indexReady".
      if (hasDatabase && isLargeFolder(root)) return
      const opened = openWorkspace(root, openDocuments)
      workspace = opened.workspace
      updateIndex = opened.update
      opened.indexed.then(() => {
        log(`workspace indexed in-process: ${root}`)
        refreshLenses()
      }, reportFailure)
      if (client.workspace?.didChangeWatchedFiles?.dynamicRegistration) {
        // A pattern for XML files would leave out the folders that are renamed.
        const watchers = [{ globPattern: '**/*' }]
        connection.client.register(DidChangeWatchedFilesNotification.type, { watchers }).catch(reportFailure)
      }
    } catch (error) {
      reportFailure(error)
    }
  })

  // Not all clients watch files, but all report what they save.
  connection.onDidChangeWatchedFiles(({ changes }) => reindex(changes))
  documents.onDidSave(({ document }) => reindex([document]))

  function reindex(files: { uri: string }[]) {
    const paths = files.flatMap(({ uri }) => canonicalUriToFsPath(uri) ?? [])
    updateIndex?.(paths).then(
      (hasElements) => hasElements && refreshLenses(),
      (error) => {
        if (!(error instanceof IndexCancelledError)) log(`cannot index the changed files: ${error}`)
      },
    )
  }

  /** Asks the client to request the lenses again, because their counts depend on the index. */
  function refreshLenses() {
    if (!client.workspace?.codeLens?.refreshSupport) return
    connection.sendRequest(CodeLensRefreshRequest.type).catch(() => {}) // the client is shutting down
  }

  connection.onNotification('xpp/indexReady', (params: unknown) => {
    const dbPath = stringProperty(params, 'dbPath')
    const opened =
      dbPath && openWorkspaceDb(dbPath, workspaceFallbackRoot, openDocuments, reportAttachFailure)
    if (!opened) return
    workspace?.close()
    workspace = opened
    updateIndex = undefined
    refreshLenses()
    log(`index attached after indexReady (${opened.root})`)
  })

  connection.onShutdown(() => {
    workspace?.close()
    workspace = null
  })

  // A client with several windows names the documents that only other windows than the requesting one have open.
  connection.onNotification('xpp/ignoreDocuments', ({ uris }: { uris: string[] }) => {
    ignored = new Set(uris.map(canonicalFileUriKey))
    openDocuments.clear()
    for (const document of documents.all()) useText(document)
  })

  /** Makes the text of an open document count instead of its file. */
  function useText(document: TextDocument) {
    const key = canonicalFileUriKey(document.uri)
    if (!ignored.has(key)) openDocuments.set(key, textOf(document))
  }

  /** Returns the same object until the text changes. Unlike the document, it doesn't follow later changes. */
  function textOf(document: TextDocument): DocumentText {
    const text = document.getText()
    let known = texts.get(document)
    if (known?.getText() !== text) texts.set(document, (known = { getText: () => text }))
    return known
  }

  function createNamingRules(): IsPrescribed {
    let isPrescribed: IsPrescribed | undefined
    return (method, type) =>
      withFallback('naming rules', undefined, () => {
        isPrescribed ??= createPrescribedMethods(workspace)
        return isPrescribed(method, type)
      })
  }

  documents.onDidChangeContent(({ document }) => {
    const { uri, version } = document
    useText(document)
    const xml = isXppDocument(uri) ? '' : document.getText()
    const isPrescribed = createNamingRules()
    void connection.sendDiagnostics({
      uri,
      version,
      diagnostics: [
        ...(analyzeDocument(
          uri,
          (tree) => diagnosticsOf(tree, isPrescribed),
          (regions) => diagnosticsOfRegions(regions, isPrescribed),
        ) ?? (parser ? extraMethodsIn(xml, parser).map(bestPracticeWarning) : [])),
        ...(parser ? markupFindings(xml).map(bestPracticeWarning) : []),
      ],
    })
  })
  documents.onDidClose(({ document }) => {
    openDocuments.delete(canonicalFileUriKey(document.uri))
    parsed.close(document.uri)
    void connection.sendDiagnostics({ uri: document.uri, diagnostics: [] })
  })

  connection.onDocumentSymbol(({ textDocument: { uri } }) => {
    const symbols = analyzeDocument(uri, extractSymbols, symbolsFromVirtual) ?? []
    return symbols.map(toDocumentSymbol)
  })

  connection.onFoldingRanges(
    ({ textDocument: { uri } }) => analyzeDocument(uri, computeFoldingRanges, foldingFromVirtual) ?? [],
  )

  /** A client sets `ownTextOnly` for an element of another metadata folder, whose names the index doesn't know. */
  const indexFor = (params: object) => ('ownTextOnly' in params ? null : workspace)

  connection.onHover((params) =>
    withFallback('hover', null, () => {
      const code = codeAtCursor(params)
      const value = code && hoverAt(code, indexFor(params))
      return value ? { contents: { kind: 'markdown', value } } : null
    }),
  )

  connection.onCompletion((params) =>
    withFallback('completion', { isIncomplete: false, items: [] }, () => {
      const code = codeAtCursor(params)
      if (!code) return { isIncomplete: false, items: [] }
      const { items, isIncomplete } = computeCompletionItems(code, indexFor(params))
      return { isIncomplete, items: items.map((item) => ({ ...item, kind: COMPLETION_KIND[item.kind] })) }
    }),
  )

  connection.onDefinition((params) =>
    withFallback('definition', null, () => {
      const code = codeAtCursor(params)
      const declarations = code && findDeclarations(code, workspace)
      if (declarations) return nullIfEmpty(declarations)
      if (!workspace) return null
      const markup = markupAt(params)
      const named = markup && findInMarkup(markup.document, markup.offset, workspace)
      if (named) return nullIfEmpty(named)
      const word = wordAtPosition(params)
      return word ? nullIfEmpty(findElementsNamed(workspace, word)) : null
    }),
  )

  connection.onReferences(async (params, token) => {
    if (!workspace) {
      log('references unavailable: no workspace index attached')
      return null
    }
    const markup = markupAt(params)
    const word = wordAtPosition(params)
    if (!markup || !word) return null
    if (!workspace.complete)
      connection.window.showWarningMessage(
        'The metadata is still being indexed, so references may be missing',
      )
    const code = codeAtCursor(params)
    const found = await search('references', token, (index) =>
      code
        ? findReferencesInCode(parser!, code, index)
        : findReferencesInMarkup(parser, markup.document, markup.offset, index),
    )
    if (token.isCancellationRequested)
      return new ResponseError(LSPErrorCodes.RequestCancelled, 'The search for references was cancelled')
    if (found?.truncated) {
      log(`references for '${word}' truncated at the result/candidate cap — listing is partial`)
    }
    return found && nullIfEmpty(found.locations)
  })

  /**
   * Runs a search, between whose steps other requests are handled. It sees the documents as they were when it began.
   * Returns null if it fails or is cancelled.
   */
  async function search<T>(
    feature: string,
    token: CancellationToken,
    start: (index: WorkspaceIndex) => Steps<T>,
  ): Promise<T | null> {
    while (workspace && !token.isCancellationRequested) {
      const searched = workspace
      const isReplaced = () => workspace !== searched
      try {
        const steps = start({ ...searched, openDocuments: new Map(openDocuments) })
        const result = await runInSteps(steps, () => isReplaced() || token.isCancellationRequested)
        if (result !== undefined) return result
      } catch (error) {
        connection.console.warn(`[xpp-ls] ${feature} failed: ${error}`)
        return null
      }
    }
    return null
  }

  connection.onWorkspaceSymbol(({ query }) =>
    withFallback('workspace symbols', [], () => (workspace ? workspaceSymbols(workspace, query) : [])),
  )

  connection.onCodeLens(({ textDocument: { uri } }) =>
    withFallback('codeLens', [], () => {
      const lenses = analyzeDocument(
        uri,
        (tree) => computeXppCodeLenses(tree, uri, workspace),
        (regions) => computeAxClassCodeLenses(regions, uri, workspace),
      )
      return lenses ?? []
    }),
  )

  // An editor resolves all visible lenses at once. Count one after the other, so that other requests don't have to wait
  // for all of them.
  const enqueueLens = createTaskQueue()
  connection.onCodeLensResolve((lens, token) =>
    enqueueLens(async () => {
      const data = lens.data as CodeLensData | undefined // Set by this server in `emitLenses`.
      if (data?.kind !== 'references' && data?.kind !== 'runTest') return lens
      const command = await search('codeLens/resolve', token, (index) => resolveCodeLensCommand(index, data))
      return command ? { ...lens, command } : lens
    }),
  )

  /** Analyzes the tree of an X++ document or the regions of an AxClass document. Returns null for others. */
  function analyzeDocument<T>(
    uri: string,
    analyzeTree: (tree: XppTree) => T,
    analyzeRegions: (regions: VirtualXppDocument) => T,
  ): T | null {
    const document = documents.get(uri)
    if (!document) return null
    const tree = parsed.treeFor(document)
    if (tree) return analyzeTree(tree)
    const regions = parsed.virtualDocumentFor(document)
    return regions && analyzeRegions(regions)
  }

  function codeAtCursor({ textDocument, position }: TextDocumentPositionParams) {
    const document = documents.get(textDocument.uri)
    return document && parser ? codePositionAt(parser, parsed, document, position) : null
  }

  function markupAt({ textDocument, position }: TextDocumentPositionParams) {
    const document = documents.get(textDocument.uri)
    if (!document) return null
    const offset = new LineStarts(document.getText()).offsetAt(position.line, position.character)
    return { document, offset }
  }

  /** Reads the word from the raw text, so that names in markup resolve like names in code. */
  function wordAtPosition(params: TextDocumentPositionParams): string | undefined {
    const markup = markupAt(params)
    return markup ? wordAt(markup.document.getText(), markup.offset) : undefined
  }

  /** A query can fail while the index is being rebuilt. Log that and return `fallback` instead of an error. */
  function withFallback<T>(feature: string, fallback: T, compute: () => T): T {
    try {
      return compute()
    } catch (error) {
      connection.console.warn(`[xpp-ls] ${feature} failed: ${error}`)
      return fallback
    }
  }

  documents.listen(connection)
  connection.listen()
}

/** Parser-backed features are announced only when the parser is available. */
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

function diagnosticsOf(tree: XppTree, isPrescribed: IsPrescribed): Diagnostic[] {
  return [
    ...computeDiagnostics(tree).map(syntaxError),
    ...bestPracticeDiagnostics(tree, isPrescribed).map(bestPracticeWarning),
  ]
}

function diagnosticsOfRegions(regions: VirtualXppDocument, isPrescribed: IsPrescribed): Diagnostic[] {
  return diagnosticsFromVirtual(regions, isPrescribed).flatMap(({ syntax, bestPractices }) => [
    ...syntax.map(syntaxError),
    ...bestPractices.map(bestPracticeWarning),
  ])
}

function nullIfEmpty(locations: Location[]): Location[] | null {
  return locations.length > 0 ? locations : null
}

function stringProperty(value: unknown, name: string): string {
  const field = isRecord(value) ? value[name] : undefined
  return typeof field === 'string' ? field : ''
}
