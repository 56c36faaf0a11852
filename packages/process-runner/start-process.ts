import { type ChildProcess, spawn } from 'node:child_process'
import { PassThrough, type Readable, type Writable } from 'node:stream'
import { errorCode } from '@tarn-forge/common/error-code'
import { childEnvironment } from './child-environment'
import { killProcessTree, killProcessTreeSync } from './kill-process-tree'
import { type Command, windowsCommand } from './windows-command'

export interface StartOptions {
  cwd?: string
  /** Added to `childEnvironment`. A value of undefined removes the variable. */
  env?: NodeJS.ProcessEnv
  /** Aborting kills the process tree. If it is already aborted, nothing is started. */
  signal?: AbortSignal
  /** The process tree is killed after this time. Without it there is no limit. */
  timeoutMs?: number
}

export interface ProcessExit {
  /** "signalled" means that a signal from outside this runner terminated the process. */
  outcome: 'exited' | 'signalled' | 'cancelled' | 'timed-out' | 'not-started'
  /** The process's own exit code when the outcome is "exited", otherwise -1. */
  exitCode: number
  /** For example "exit code 3" or "pac was not found". It never contains the arguments, which may hold secrets. */
  reason: string
  /** The code of the error that kept the process from starting, such as "ENOENT". */
  errorCode?: string
}

export interface RunningProcess {
  /** Missing if the process could not be started. */
  pid?: number
  /** Stays open until the caller ends it. Writing to a process that has exited is not an error. */
  stdin: Writable
  /** Read or `resume()` both output streams: a process blocks when its pipe is full. */
  stdout: Readable
  stderr: Readable
  /** Resolves once the output has been delivered, at most 2 s after the process exited or was killed. It never rejects. */
  finished: Promise<ProcessExit>
  /** Kills the process tree; the outcome is "cancelled". Does nothing once finished. */
  kill(): void
}

/** How long to wait for the pipes to close after an exit or a kill; a grandchild may hold them open forever. */
const PIPE_GRACE_MS = 1500
/** Node fires a longer timer immediately. */
const MAX_TIMER_MS = 2 ** 31 - 1
const CANCELLED = abnormalExit('cancelled', 'cancelled')

/** Children have their own process groups, so they would outlive this process unless it kills them. */
const liveChildren = new Set<ChildProcess>()
process.on('exit', () => liveChildren.forEach(killProcessTreeSync))

/**
 * Starts a program without a shell and exposes its raw byte streams: for long-lived children and binary output.
 * It never throws; a failure to start is reported through `finished`. For text output, use `runProcess`.
 */
export function startProcess(
  program: string,
  args: readonly string[],
  options: StartOptions = {},
): RunningProcess {
  if (options.signal?.aborted) return { ...emptyStreams(), finished: Promise.resolve(CANCELLED), kill() {} }
  try {
    return supervise(spawnChild(program, args, options), program, options)
  } catch (error) {
    return { ...emptyStreams(), finished: Promise.resolve(startFailure(program, error)), kill() {} }
  }
}

function spawnChild(program: string, args: readonly string[], { cwd, env }: StartOptions): ChildProcess {
  const isWindows = process.platform === 'win32'
  const fullEnv = { ...childEnvironment(program), ...env }
  const command: Command = isWindows ? windowsCommand(program, args, fullEnv) : { file: program, args }
  return spawn(command.file, command.args, {
    cwd,
    env: fullEnv,
    detached: !isWindows,
    windowsHide: true,
    windowsVerbatimArguments: command.verbatim,
  })
}

function supervise(
  child: ChildProcess,
  program: string,
  { signal, timeoutMs }: StartOptions,
): RunningProcess {
  // Node creates no pipes when it has run out of file descriptors.
  const { stdin, stdout, stderr } =
    child.stdin && child.stdout && child.stderr
      ? { stdin: child.stdin, stdout: child.stdout, stderr: child.stderr }
      : emptyStreams()
  let exit: ProcessExit | undefined
  let graceTimer: NodeJS.Timeout | undefined
  let resolveFinished: (exit: ProcessExit) => void
  const finished = new Promise<ProcessExit>((resolve) => {
    resolveFinished = resolve
  })

  /** The first cause decides the outcome: the exit that follows a kill doesn't replace it. */
  function recordExit(cause: ProcessExit) {
    if (!liveChildren.has(child)) return
    exit ??= cause
    // setImmediate lets a busy event loop read what is still in the pipes before they are destroyed.
    graceTimer ??= setTimeout(() => setImmediate(settle), PIPE_GRACE_MS)
  }

  function stop(cause: ProcessExit) {
    if (!liveChildren.has(child)) return
    exit ??= cause
    void killProcessTree(child).then(() => recordExit(cause))
  }

  function settle() {
    if (!exit || !liveChildren.delete(child)) return
    clearTimeout(graceTimer)
    clearTimeout(timeoutTimer)
    signal?.removeEventListener('abort', kill)
    for (const stream of [stdin, stdout, stderr]) stream.destroy()
    resolveFinished(exit)
  }

  const kill = () => stop(CANCELLED)
  const timeOut = () => stop(abnormalExit('timed-out', `timed out after ${timeoutMs} ms`))
  const timeoutTimer =
    timeoutMs === undefined ? undefined : setTimeout(timeOut, Math.min(timeoutMs, MAX_TIMER_MS)).unref()

  liveChildren.add(child)
  signal?.addEventListener('abort', kill)
  // A broken pipe only means that the process has gone, which its exit reports.
  for (const stream of [stdin, stdout, stderr]) stream.on('error', () => {})
  child.on('error', (error) => recordExit(startFailure(program, error)))
  child.on('exit', (exitCode, signalName) =>
    recordExit(exitCode === null ? abnormalExit('signalled', `signal ${signalName}`) : exited(exitCode)),
  )
  child.on('close', settle)
  return { pid: child.pid, stdin, stdout, stderr, finished, kill }
}

/** Only the code of Node's error is kept: its message and properties can contain the arguments. */
function startFailure(program: string, error: unknown): ProcessExit {
  const code = errorCode(error)
  const reasons: Record<string, string> = {
    ENOENT: `${program} was not found`,
    EACCES: `access to ${program} is denied`,
  }
  const reason = reasons[code] ?? `${program} can't be started (${code})`
  return { ...abnormalExit('not-started', reason), errorCode: code }
}

function abnormalExit(outcome: ProcessExit['outcome'], reason: string): ProcessExit {
  return { outcome, exitCode: -1, reason }
}

/** Streams for a process that never started: input is discarded and the output is empty. */
function emptyStreams() {
  return {
    stdin: new PassThrough().resume(),
    stdout: new PassThrough().end(),
    stderr: new PassThrough().end(),
  }
}

/** Windows has unsigned exit codes, but tools mean signed ones: 4294967295 is -1. */
function exited(code: number): ProcessExit {
  const exitCode = code | 0
  return { outcome: 'exited', exitCode, reason: `exit code ${exitCode}` }
}
