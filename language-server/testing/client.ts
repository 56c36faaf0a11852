/*
 * Drives a language server over a pair of streams and records what it sends back unasked. The
 * handshake runs once, before the helpers are returned; they then share the text and URI of the
 * last opened document, so open a document before sending requests about it.
 */
import { readFileSync } from 'node:fs'
import { relative } from 'node:path'
import type { Readable, Writable } from 'node:stream'
import { fileURLToPath, pathToFileURL } from 'node:url'
import { createMessageConnection, StreamMessageReader, StreamMessageWriter } from 'vscode-jsonrpc/node'
import type {
  Diagnostic,
  InitializeResult,
  Location,
  LogMessageParams,
  PublishDiagnosticsParams,
} from 'vscode-languageserver/node'

/** Starts a generic LSP client for tests. */
export async function startClient(output: Readable, input: Writable, root: string, overrides: object = {}) {
  const connection = createMessageConnection(new StreamMessageReader(output), new StreamMessageWriter(input))
  const logs: string[] = []
  const diagnostics = new Map<string, Diagnostic[]>()
  connection.onNotification('window/logMessage', ({ message }: LogMessageParams) => {
    logs.push(message)
  })
  connection.onNotification('textDocument/publishDiagnostics', (published: PublishDiagnosticsParams) => {
    // Each publication replaces the list for its URI, so an empty one clears earlier findings.
    diagnostics.set(published.uri, published.diagnostics)
  })
  const requests: string[] = []
  // Answers every server request with null; without a handler the connection would reply with a
  // "method not found" error.
  connection.onRequest((method) => {
    requests.push(method)
    return null
  })
  connection.listen()
  const uri = pathToFileURL(root).href
  const initialized: InitializeResult = await connection.sendRequest('initialize', {
    processId: null,
    rootUri: uri,
    capabilities: {},
    workspaceFolders: [{ uri, name: 'fleet' }],
    ...overrides,
  })
  await connection.sendNotification('initialized', {})
  let text = ''
  let document = { uri: '' }
  return {
    initialized,
    logs,
    /** The methods of the server's own requests. */
    requests,
    connection,
    /** Opens a document; a "|" in its text is the cursor. */
    async open(marked: string, name = 'Demo.xpp', version = 1) {
      text = marked
      document = { uri: `file:///${name}` }
      const item = { ...document, languageId: 'xpp', version, text: marked.replace('|', '') }
      await connection.sendNotification('textDocument/didOpen', { textDocument: item })
    },
    request<T>(method: string, params: object = {}): Promise<T> {
      const before = text.slice(0, Math.max(0, text.indexOf('|'))).split('\n')
      const position = { line: before.length - 1, character: before.at(-1)!.length }
      return connection.sendRequest(method, { textDocument: document, position, ...params })
    },
    /** Formats each location as its file and line text, with the range in brackets. */
    formatLocations(locations: Location[] | null) {
      return locations?.map(({ uri: file, range: { start, end } }) => {
        const path = fileURLToPath(file)
        const line = readFileSync(path, 'utf8').split('\n')[start.line]!
        const marked = `${line.slice(0, start.character)}[${line.slice(start.character, end.character)}]${line.slice(end.character)}`
        // Drops the first two folders below the root: Fleet/Fleet/AxEnum/NoYes.xml becomes
        // AxEnum/NoYes.xml.
        const [, , ...place] = relative(root, path).split(/[\\/]/)
        return `${place.join('/')} ${marked.trim()}`
      })
    },
    async diagnostics() {
      // The reply arrives after anything the server sent before it, so diagnostics published by
      // then are already in the map. The result is undefined if none came for this URI.
      await connection.sendRequest('textDocument/foldingRange', { textDocument: document })
      return diagnostics.get(document.uri)
    },
  }
}
