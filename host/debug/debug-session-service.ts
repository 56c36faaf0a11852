import { refuse } from '@tarn-forge/common/ipc-result'
import { reportUnexpected } from '@tarn-forge/common/report-unexpected'
import { fieldsOf } from '@tarn-forge/common/type-guards'
import type { ProcessExit } from '@tarn-forge/process-runner'
import type { DebugProtocol } from '@vscode/debugprotocol'
import type { HostContext } from '../host-context'
import type { LroOutcome } from '../operations/channels'
import { createLongRunningOperation, type LroHandle } from '../operations/long-running-operation'
import { type AdapterProcess, startAdapterProcess } from './adapter-process'
import type { ResolvedAdapter } from './adapter-spec'
import { createBreakpointSender } from './breakpoint-sender'
import type {
  BreakpointsSnapshot,
  DebugAdapterEvent,
  DebugPhase,
  DebugRequestResult,
  DebugStateSnapshot,
} from './channels'
import { launchDebuggee } from './launch-debuggee'

interface Dependencies extends Pick<HostContext, 'log' | 'operations'> {
  logLine(line: string): void
  /** Called when a program starts. Returns a function that reads its stored breakpoints. */
  followBreakpoints(): Promise<() => BreakpointsSnapshot['files']>
  onState(state: DebugStateSnapshot): void
  onEvent(event: DebugAdapterEvent): void
}

interface Session {
  handle: LroHandle
  adapter: AdapterProcess
  /** The number of "stopped" events so far. */
  stops: number
  onInitialized?: () => void
  /** Set once the adapter accepts breakpoints. */
  sendBreakpoints?: () => Promise<void>
  /** Set if the adapter's process could not be started. */
  spawnFailure?: string
}

const REQUEST_TIMEOUT_MS = 30_000
const INITIALIZE_TIMEOUT_MS = 15_000
const RESUMING_REQUESTS = ['continue', 'next', 'stepIn', 'stepOut']
const LAUNCH_REQUESTS = ['launch', 'attach']
/** They can take minutes, because an AOS may have to start. The user can stop the session meanwhile. */
const UNLIMITED_REQUESTS = [...LAUNCH_REQUESTS, 'configurationDone']
const ALLOWED_REQUESTS = [
  ...RESUMING_REQUESTS,
  ...UNLIMITED_REQUESTS,
  'setBreakpoints',
  'setFunctionBreakpoints',
  'setExceptionBreakpoints',
  'pause',
  'stackTrace',
  'scopes',
  'variables',
  'threads',
  'disconnect',
]
const STOPPED_BY_USER = 'session stopped by the user'
const NO_ADAPTER =
  'no DAP adapter configured — set XPP_DAP_ADAPTER (X++ debugging needs a DAP-speaking adapter for the local D365 runtime)'

/**
 * Runs one debug adapter at a time: it starts the program, keeps the breakpoints up to date and tracks the phase.
 * The start doesn't depend on the page, which may be reloaded meanwhile.
 */
export function createDebugSessionService({
  log,
  operations,
  logLine,
  followBreakpoints,
  onState,
  onEvent,
}: Dependencies) {
  const quit = new AbortController()
  let session: Session | undefined
  let adapterLabel: string | null = null
  let phase: DebugPhase = 'idle'
  let threadId: number | null = null
  let reason: string | null = null
  /** True while `stop` cancels the operation; every other cancel kills the adapter at once. */
  let isGracefulCancel = false
  const operation = createLongRunningOperation({
    channel: 'debug',
    kind: 'debug session',
    log,
    registry: operations,
    onCancel: () => (isGracefulCancel ? session?.adapter.stop() : session?.adapter.kill()),
  })

  return {
    state,

    /** Resolves when the adapter is ready for "launch" or "attach". With `launches`, the program is then started. */
    async start(spec: ResolvedAdapter | null, launches: boolean): Promise<DebugRequestResult> {
      const begun = operation.begin(spec?.command, { label: 'Debug session' })
      if (!begun.ok) return refuse(`a debug session is already running (${begun.activeOpId})`)
      if (!spec) {
        operation.finish(begun.handle, 'unavailable', NO_ADAPTER)
        setPhase('idle', NO_ADAPTER)
        return refuse(NO_ADAPTER)
      }
      adapterLabel = [spec.command, ...spec.args].join(' ').trim()
      const started = startSession(begun.handle, spec)
      const initialized = new Promise<void>((resolve) => {
        started.onInitialized = resolve
      })
      session = started
      setPhase('initializing')

      const args = initializeArguments(adapterLabel)
      const handshake = await started.adapter.request('initialize', args, INITIALIZE_TIMEOUT_MS)
      if (!handshake.ok) return failStart(started, handshake.reason)
      if (started.handle.cancelled) return refuse(STOPPED_BY_USER)
      // Events that arrived together with the response may already have paused or ended the session.
      if (session === started && phase === 'initializing') setPhase('running')
      logLine(`[dap] adapter initialized (${adapterLabel})`)
      if (launches) launch(started, initialized).catch(reportUnexpected)
      return { ok: true }
    },

    async request(command: unknown, args: unknown): Promise<DebugRequestResult> {
      if (typeof command !== 'string' || !ALLOWED_REQUESTS.includes(command))
        return refuse(`dap request '${command}' is not allowed (no evaluate/Immediate window)`)
      if (!session || phase === 'initializing') return refuse('no active debug session')
      return forward(session, command, args)
    },

    /** Sends the adapter what has changed in the stored breakpoints. */
    async updateBreakpoints(): Promise<void> {
      await session?.sendBreakpoints?.()
    },

    /** Returns at once; the session ends when the adapter has gone. */
    stop(): DebugRequestResult {
      isGracefulCancel = true
      operation.cancel('user stop')
      isGracefulCancel = false
      return { ok: true }
    },

    /** Kills every adapter, including those of ended sessions that are still shutting down. */
    shutDown() {
      operation.cancel('the application is quitting')
      quit.abort()
    },
  }

  function state(): DebugStateSnapshot {
    return { phase, adapter: adapterLabel, threadId, reason, opId: operation.activeOpId }
  }

  function setPhase(next: DebugPhase, why: string | null = null) {
    phase = next
    reason = why
    if (next !== 'paused') threadId = null
    onState(state())
  }

  function startSession(handle: LroHandle, spec: ResolvedAdapter): Session {
    const adapter = startAdapterProcess(spec, {
      log: logLine,
      signal: quit.signal,
      onEvent: (event) => onAdapterEvent(started, event),
      onGone: (exit) => onAdapterGone(started, exit),
    })
    const started: Session = { handle, adapter, stops: 0 }
    return started
  }

  async function launch(started: Session, initialized: Promise<void>) {
    const request = async (command: string, args = {}) =>
      session === started ? forward(started, command, args) : refuse('debug session ended')
    const sendBreakpoints = createBreakpointSender({
      storedFiles: await followBreakpoints(),
      request: (args) => request('setBreakpoints', args),
      onFailure: (error) => session === started && reportError(error),
    })
    await launchDebuggee({
      initialized,
      request,
      sendBreakpoints() {
        started.sendBreakpoints = sendBreakpoints
        return sendBreakpoints()
      },
    })
  }

  async function forward(to: Session, command: string, args: unknown): Promise<DebugRequestResult> {
    const stopsBefore = to.stops
    const timeoutMs = UNLIMITED_REQUESTS.includes(command) ? undefined : REQUEST_TIMEOUT_MS
    const result = await to.adapter.request(command, args, timeoutMs)
    if (session !== to) return result
    if (!result.ok && LAUNCH_REQUESTS.includes(command)) {
      reportError(`${command} failed: ${result.reason}`)
      endSession(to, 'failed', 'the program was not started')
    }
    // An adapter need not send "continued" after these requests, and may report the next stop before it responds.
    const hasResumed = result.ok && RESUMING_REQUESTS.includes(command) && to.stops === stopsBefore
    if (hasResumed && phase === 'paused') setPhase('running')
    return result
  }

  /** Shows an error in the debug console of every window. */
  function reportError(text: string) {
    onEvent({ event: 'output', body: { category: 'stderr', output: `${text}\n` } })
  }

  function failStart(failed: Session, handshakeFailure: string) {
    const why = failed.spawnFailure ?? `adapter initialize failed: ${handshakeFailure}`
    if (session === failed) {
      failed.adapter.kill()
      endSession(failed, 'failed', why, 'idle')
    }
    logLine(`[dap] ${why}`)
    return refuse(why)
  }

  function onAdapterEvent(from: Session, { event, body }: DebugAdapterEvent) {
    onEvent({ event, body })
    if (event === 'initialized') from.onInitialized?.()
    else if (event === 'stopped') {
      const thread = fieldsOf(body).threadId
      from.stops++
      threadId = typeof thread === 'number' ? thread : null
      setPhase('paused')
    } else if (event === 'continued') setPhase('running')
    else if (event === 'terminated' || event === 'exited')
      endSession(from, 'succeeded', 'debuggee terminated')
  }

  function onAdapterGone(gone: Session, exit: ProcessExit | null) {
    if (!exit) return endSession(gone, 'failed', 'adapter closed the connection')
    if (exit.outcome === 'not-started') {
      gone.spawnFailure = describeSpawnFailure(exit)
      return endSession(gone, 'failed', gone.spawnFailure, 'idle')
    }
    const code = exit.outcome === 'exited' ? exit.exitCode : null
    const outcome = code === 0 && phase !== 'initializing' ? 'succeeded' : 'failed'
    endSession(gone, outcome, `adapter exited with code ${code}`)
  }

  /** Once the user has stopped or cancelled the session, that is its outcome, however the adapter then ends. */
  function endSession(ended: Session, outcome: LroOutcome, why: string, next: DebugPhase = 'terminated') {
    const { cancelled } = ended.handle
    const summary = cancelled ? STOPPED_BY_USER : why
    session = undefined
    ended.adapter.release()
    operation.finish(ended.handle, cancelled ? 'cancelled' : outcome, summary)
    setPhase(next, summary)
  }
}

function initializeArguments(adapterLabel: string): DebugProtocol.InitializeRequestArguments {
  return {
    clientID: 'tarn-forge',
    clientName: 'Tarnforge',
    adapterID: adapterLabel || 'xpp',
    pathFormat: 'path',
    linesStartAt1: true,
    columnsStartAt1: true,
    supportsVariableType: false,
    supportsVariablePaging: false,
    supportsRunInTerminalRequest: false,
  }
}

/** A missing or forbidden program is a process error, whose details are in the log. */
function describeSpawnFailure({ reason, errorCode }: ProcessExit): string {
  const isProcessError = errorCode === 'ENOENT' || errorCode === 'EACCES'
  return `failed to spawn debug adapter${isProcessError ? ' (process error)' : `: ${reason}`}`
}
