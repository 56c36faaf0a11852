import { refuse } from '@tarn-forge/common/ipc-result'
import { fieldsOf, optionalString } from '@tarn-forge/common/type-guards'
import { decodeOutput, type ProcessExit, startProcess } from '@tarn-forge/process-runner'
import type { DebugProtocol } from '@vscode/debugprotocol'
import type { ResolvedAdapter } from './adapter-spec'
import type { DebugAdapterEvent, DebugRequestResult } from './channels'
import { createDapTransport } from './dap-transport'

export interface AdapterProcess {
  /** Never rejects: a timeout, a closed connection or the end of the session is a refusal. */
  request(command: string, args: unknown, timeoutMs?: number): Promise<DebugRequestResult>
  /** Asks the adapter to end the debuggee, and kills it once it has responded or the grace period is over. */
  stop(): void
  kill(): void
  /** Fails the waiting requests, stops all callbacks, and shuts the process down if it still runs. */
  release(): void
}

interface Options {
  log(line: string): void
  /** Kills the process at once, even after `release`. */
  signal: AbortSignal
  onEvent(event: DebugAdapterEvent): void
  /** `exit` is null if the connection closed and the process lives on. */
  onGone(exit: ProcessExit | null): void
}

/** How long an adapter may take to act on "disconnect". */
const STOP_KILL_GRACE_MS = 1500
/** The end of the output and the exit arrive in either order, and only the exit reveals the outcome. */
const EXIT_WAIT_MS = 1500
const LOGGED_STDERR_LENGTH = 800
/** Every logged line is a write to the disk, so the rest of a flood is only counted. */
const MAX_LINES_PER_CHUNK = 1000

/** Starts a debug adapter and matches its responses to requests. The callbacks are never called synchronously. */
export function startAdapterProcess(
  { command, args, cwd, env }: ResolvedAdapter,
  { log, signal, onEvent, onGone }: Options,
): AdapterProcess {
  const child = startProcess(command, args, { cwd, env, signal })
  const transport = createDapTransport(child.stdout, child.stdin, log)
  const pending = new Map<unknown, (result: DebugRequestResult) => void>()
  let stderrTail = ''
  let isReleased = false
  let hasExited = false
  let killTimer: NodeJS.Timeout | undefined
  let exitTimer: NodeJS.Timeout | undefined
  /** The sequence number of the "disconnect" that `stop` sent. */
  let stopSeq: number | undefined

  decodeOutput(child.stderr, (text) => {
    stderrTail = (stderrTail + text).slice(-LOGGED_STDERR_LENGTH)
    const lines = text.split(/\r?\n/).filter((line) => line.trim())
    for (const line of lines.slice(0, MAX_LINES_PER_CHUNK)) log(`[dap][stderr] ${line}`)
    const omitted = lines.length - MAX_LINES_PER_CHUNK
    if (omitted > 0) log(`[dap][stderr] … ${omitted} more lines`)
  })
  transport.onMessage(receive)
  transport.onClose(() => {
    if (!hasExited) exitTimer = setTimeout(() => reportGone(null), EXIT_WAIT_MS)
  })
  void child.finished.then((exit) => {
    hasExited = true
    clearTimeout(killTimer)
    clearTimeout(exitTimer)
    transport.dispose()
    log(describeExit(exit))
    reportGone(exit)
  })

  return {
    request(command, args, timeoutMs) {
      const seq = send(command, args)
      return new Promise((resolve) => {
        const timer =
          timeoutMs && setTimeout(() => settle(refuse(`adapter request '${command}' timed out`)), timeoutMs)
        const settle = (result: DebugRequestResult) => {
          clearTimeout(timer)
          pending.delete(seq)
          resolve(result)
        }
        if (seq === 0) settle(refuse('debug adapter connection is closed'))
        else pending.set(seq, settle)
      })
    },
    stop() {
      stopSeq ??= disconnect({ terminateDebuggee: true })
    },
    kill: child.kill,
    release() {
      isReleased = true
      for (const settle of pending.values()) settle(refuse('debug session ended'))
      if (hasExited || stopSeq !== undefined) return
      disconnect({})
      child.stdin.end()
    },
  }

  function send(command: string, args: unknown) {
    const request: Omit<DebugProtocol.Request, 'seq'> = { type: 'request', command, arguments: args ?? {} }
    return transport.send(request)
  }

  function disconnect(args: DebugProtocol.DisconnectArguments) {
    killTimer = setTimeout(child.kill, STOP_KILL_GRACE_MS)
    return send('disconnect', args)
  }

  function receive(received: unknown) {
    const { type, event, request_seq, success, message, body } = fieldsOf(received)
    if (type === 'event' && !isReleased) onEvent({ event: optionalString(event) ?? '', body })
    if (type !== 'response' || typeof request_seq !== 'number') return
    if (request_seq === stopSeq) child.kill()
    const settle = pending.get(request_seq)
    settle?.(success === false ? refuse(optionalString(message) ?? 'request failed') : { ok: true, body })
  }

  function reportGone(exit: ProcessExit | null) {
    if (isReleased) return
    if (stderrTail) log(`[dap] stderr tail: ${stderrTail}`)
    onGone(exit)
  }
}

function describeExit({ outcome, exitCode, reason }: ProcessExit): string {
  if (outcome === 'not-started') return `[dap] adapter process error: ${reason}`
  if (outcome === 'exited') return `[dap] adapter exited (code ${exitCode}, signal null)`
  return `[dap] adapter exited (code null, ${outcome === 'signalled' ? reason : 'signal SIGKILL'})`
}
