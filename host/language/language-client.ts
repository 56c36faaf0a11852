import { createInterface } from 'node:readline'
import { isRecord } from '@tarn-forge/common/is-record'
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

/** The line to the X++ language server, a child process. */
export interface LanguageClient {
  startXppLanguageServer(target: MetadataRoot): void
  /** Puts a new server on another root. The pages then announce their documents to it. */
  restartXppLanguageServer(target: MetadataRoot): void
  stopXppLanguageServer(): void
  /** Tells the server that the index at this path is complete, or another one than before. */
  notifyIndexReady(dbPath: string): void
  /** Fails with the server's error answer, and when the server ends before it answers. */
  request(method: string, params: unknown): Promise<unknown>
  /** Lost while no server runs. */
  notify(method: string, params: unknown): void
}

interface Server {
  process: RunningProcess
  connection: MessageConnection
}

/** Automatic restarts of servers that die before they answer "initialize". */
const MAX_BOOT_RESTARTS = 2
/** A server that lived so long isn't started again: what ended it may end the next one at any time too. */
const BOOT_STABLE_MS = 30_000
const BACK_OFF_MS = 2000
const STDERR_TAIL = 1000

export function createLanguageClient(
  { shell, router, status }: Pick<HostContext, 'shell' | 'router' | 'status'>,
  program: string,
): LanguageClient {
  let target: MetadataRoot = { root: '', configId: null }
  let server: Server | null = null
  let isIndexReady = false
  let bootRestarts = 0
  let backOff: NodeJS.Timeout | undefined

  function spawnServer() {
    const { root } = target
    const spawnedAt = Date.now()
    status.lspAttaching(bootRestarts)
    const child = startProcess(process.execPath, [program, '--stdio'])
    const connection = createMessageConnection(
      new StreamMessageReader(child.stdout),
      new StreamMessageWriter(child.stdin),
    )
    const started: Server = { process: child, connection }
    server = started

    let stderrTail = ''
    createInterface({ input: child.stderr }).on('line', (line) => {
      stderrTail = `${stderrTail}${line}\n`.slice(-STDERR_TAIL)
      if (line.trim() !== '') console.error(`[xpp-lsp][stderr] ${line}`)
      if (line.includes('failed to attach') && server === started) status.lspDbAttachFailed(line)
    })
    void child.finished.then(({ outcome, exitCode, reason }) => {
      const code = outcome === 'exited' ? exitCode : null
      if (outcome === 'not-started') console.error(`[xpp-lsp] server did not start: ${reason}`)
      connection.dispose()
      // One that was stopped ends in good order: there is nothing to tell.
      if (server !== started) return
      server = null
      console.error(`[xpp-lsp] server exited with code ${code}`)
      status.lspDown(`exit code ${code}`)
      if (code !== 0 && stderrTail !== '') {
        console.error(`[xpp-lsp] stderr tail: ${stderrTail}`)
        status.logLine('lsp', `stderr tail: ${stderrTail}`)
      }
      if (Date.now() - spawnedAt < BOOT_STABLE_MS) restartLater()
    })

    connection.onError(([error]) => console.error('[xpp-lsp] connection', error))
    connection.onNotification('textDocument/publishDiagnostics', (params: PublishedDiagnostics) =>
      router.broadcast('xpp-lsp:publishDiagnostics', params),
    )
    connection.listen()
    initialize(started, root).catch((error: unknown) => {
      if (server === started) console.error('[xpp-lsp] initialize failed', error)
    })
  }

  async function initialize({ connection }: Server, root: string) {
    const params = buildInitializeParams(root, indexDbPath(shell.dataFolder, target))
    const answer = await connection.sendRequest('initialize', params)
    await connection.sendNotification('initialized', {})
    const level = languageFeaturesIn(answer)
    bootRestarts = 0
    status.lspConnected(isIndexReady || null)
    status.lspLanguageFeatures(level)
    console.log(`[xpp-lsp] server initialized (workspace: ${root}, language features: ${level ?? 'unknown'})`)
  }

  function restartLater() {
    if (bootRestarts >= MAX_BOOT_RESTARTS) return
    bootRestarts++
    const wait = BACK_OFF_MS * bootRestarts
    console.error(`[xpp-lsp] restarting in ${wait}ms (attempt ${bootRestarts})`)
    backOff = setTimeout(() => {
      spawnServer()
      router.broadcast('xpp-lsp:restarted')
    }, wait)
  }

  const client: LanguageClient = {
    startXppLanguageServer(newTarget) {
      target = newTarget
      isIndexReady = false
      bootRestarts = 0
      spawnServer()
    },
    restartXppLanguageServer(newTarget) {
      client.stopXppLanguageServer()
      client.startXppLanguageServer(newTarget)
      router.broadcast('xpp-lsp:restarted')
    },
    stopXppLanguageServer() {
      clearTimeout(backOff)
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
      // A server that is just ending can't be told anything any more; its end is reported elsewhere.
      server?.connection.sendNotification(method, params).catch(() => {})
    },
  }
  return client
}

function languageFeaturesIn(answer: unknown) {
  const xpp = isRecord(answer) ? answer.xpp : undefined
  const level = isRecord(xpp) ? xpp.languageFeatures : undefined
  return level === 'full' || level === 'degraded-no-binding' ? level : null
}
