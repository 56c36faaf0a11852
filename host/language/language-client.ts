import { createInterface } from 'node:readline'
import { fieldsOf, isRecord } from '@tarn-forge/common/type-guards'
import { type RunningProcess, startProcess } from '@tarn-forge/process-runner'
import {
  createMessageConnection,
  type MessageConnection,
  StreamMessageReader,
  StreamMessageWriter,
} from 'vscode-jsonrpc/node'
import type { MetadataRoot } from '../aot/root-switch'
import { indexDbPath } from '../aot/roots'
import type { HostContext } from '../host-context'
import type { PublishedDiagnostics } from './channels'
import { buildInitializeParams } from './initialize-params'

/** The connection to the X++ language server, which runs as a child process. */
export interface LanguageClient {
  startXppLanguageServer(target: MetadataRoot): void
  /** Restarts the server on another root, and asks the pages to send their open documents again. */
  restartXppLanguageServer(target: MetadataRoot): void
  stopXppLanguageServer(): void
  /** Notifies the server that the index at this path is complete or has been replaced. */
  notifyIndexReady(dbPath: string): void
  /** Rejects with the server's error, or when the server exits before it responds. */
  request(method: string, params: unknown): Promise<unknown>
  /** The notification is dropped if no server is running. */
  notify(method: string, params: unknown): void
}

interface Server {
  process: RunningProcess
  connection: MessageConnection
}

/** Automatic restarts of a server that has never responded to "initialize". After that it counts as broken. */
const MAX_BOOT_RESTARTS = 2
/** After running this long, a server is restarted with the shortest delay again. */
const STABLE_MS = 30_000
/** Doubled with every restart, up to the maximum. */
const BACK_OFF_MS = 2000
const MAX_BACK_OFF_MS = 60_000
const STDERR_TAIL_LENGTH = 1000

export function createLanguageClient(
  { shell, router, status }: Pick<HostContext, 'shell' | 'router' | 'status'>,
  program: string,
  events: {
    onDiagnostics(params: PublishedDiagnostics & { version?: number }): void
    /** The server exited without having been stopped. */
    onCrash(): void
  },
): LanguageClient {
  let target: MetadataRoot = { root: '', configId: null }
  let server: Server | null = null
  let isIndexReady = false
  let hasConnected = false
  let restarts = 0
  let restartTimer: NodeJS.Timeout | undefined

  function spawnServer() {
    const { root } = target
    const spawnedAt = Date.now()
    status.lspAttaching(restarts)
    const child = startProcess(process.execPath, [program, '--stdio'])
    const connection = createMessageConnection(
      new StreamMessageReader(child.stdout),
      new StreamMessageWriter(child.stdin),
    )
    const started: Server = { process: child, connection }
    server = started

    let stderrTail = ''
    createInterface({ input: child.stderr }).on('line', (line) => {
      stderrTail = `${stderrTail}${line}\n`.slice(-STDERR_TAIL_LENGTH)
      if (line.trim() !== '') console.error(`[xpp-lsp][stderr] ${line}`)
    })
    void child.finished.then(({ outcome, exitCode, reason }) => {
      const code = outcome === 'exited' ? exitCode : null
      if (outcome === 'not-started') console.error(`[xpp-lsp] server did not start: ${reason}`)
      connection.dispose()
      // The server was stopped on purpose, so its exit is not a failure.
      if (server !== started) return
      server = null
      console.error(`[xpp-lsp] server exited with code ${code}`)
      status.lspDown(`exit code ${code}`)
      if (code !== 0 && stderrTail !== '') {
        console.error(`[xpp-lsp] stderr tail: ${stderrTail}`)
        status.logLine('lsp', `stderr tail: ${stderrTail}`)
      }
      events.onCrash()
      if (hasConnected && Date.now() - spawnedAt >= STABLE_MS) restarts = 0
      scheduleRestart()
    })

    connection.onError(([error]) => console.error('[xpp-lsp] connection', error))
    connection.onNotification('textDocument/publishDiagnostics', events.onDiagnostics)
    connection.onNotification('telemetry/event', (data: unknown) => {
      const { event, message } = fieldsOf(data)
      if (event === 'xpp/indexAttachFailed' && server === started) status.lspDbAttachFailed(String(message))
    })
    connection.listen()
    initialize(started, root).catch((error: unknown) => {
      if (server === started) console.error('[xpp-lsp] initialize failed', error)
    })
  }

  async function initialize({ connection }: Server, root: string) {
    const params = buildInitializeParams(root, indexDbPath(shell.localDataFolder, target))
    const response = await connection.sendRequest('initialize', params)
    await connection.sendNotification('initialized', {})
    const level = languageFeaturesIn(response)
    hasConnected = true
    status.lspConnected(isIndexReady || null)
    status.lspLanguageFeatures(level)
    console.log(`[xpp-lsp] server initialized (workspace: ${root}, language features: ${level ?? 'unknown'})`)
  }

  function scheduleRestart() {
    if (!hasConnected && restarts >= MAX_BOOT_RESTARTS) return
    const delayMs = Math.min(BACK_OFF_MS * 2 ** restarts, MAX_BACK_OFF_MS)
    restarts++
    console.error(`[xpp-lsp] restarting in ${delayMs}ms (attempt ${restarts})`)
    restartTimer = setTimeout(() => {
      spawnServer()
      router.broadcast('xpp-lsp:restarted')
    }, delayMs)
  }

  const client: LanguageClient = {
    startXppLanguageServer(newTarget) {
      target = newTarget
      isIndexReady = false
      hasConnected = false
      restarts = 0
      spawnServer()
    },
    restartXppLanguageServer(newTarget) {
      client.stopXppLanguageServer()
      client.startXppLanguageServer(newTarget)
      router.broadcast('xpp-lsp:restarted')
    },
    stopXppLanguageServer() {
      clearTimeout(restartTimer)
      const stopped = server
      server = null
      stopped?.connection.dispose()
      stopped?.process.kill()
    },
    notifyIndexReady(dbPath) {
      isIndexReady = true
      if (!server) return
      client.notify('xpp/indexReady', { dbPath })
      status.lspConnected(true)
    },
    async request(method, params) {
      if (!server) throw new Error('xpp language server not running')
      return server.connection.sendRequest(method, params)
    },
    notify(method, params) {
      // Sending fails while the server is exiting; the exit handler reports that.
      server?.connection.sendNotification(method, params).catch(() => {})
    },
  }
  return client
}

function languageFeaturesIn(response: unknown) {
  const xpp = isRecord(response) ? response.xpp : undefined
  const level = isRecord(xpp) ? xpp.languageFeatures : undefined
  return level === 'full' || level === 'degraded-no-binding' ? level : null
}
