import type { IPty } from '@lydell/node-pty'
import { type IpcResult, messageOf, refuse } from '@tarn-forge/common/ipc-result'
import { PTY_MODULE } from '@tarn-forge/common/pty-module'
import { childEnvironment, killGroupTree, systemProgram } from '@tarn-forge/process-runner'
import type { Router } from '../bridge/router'
import type { TerminalCreateRequest, TerminalProfile } from './channels'
import { createInputWriter } from './input-writer'
import { killConsole } from './kill-console'
import type { SpawnPty } from './load-pty'
import { type OutputRelay, relayOutput } from './output-relay'

export interface TerminalServiceDeps {
  /** Called at most once, for the first session. */
  loadPty(): Promise<SpawnPty | null>
  /** Called at most once, on first use: searching a long PATH would delay start-up. */
  detectProfiles(): TerminalProfile[]
  getRoot(): string
  broadcast: Router['broadcast']
}

/** Owns one pseudo-terminal process per session. Failures are returned as results, never thrown. */
export interface TerminalService {
  listProfiles(): TerminalProfile[]
  create(request: TerminalCreateRequest): Promise<IpcResult<{ sessionId: string }, 'no-pty'>>
  write(sessionId: unknown, data: unknown): IpcResult
  resize(sessionId: unknown, columns: unknown, rows: unknown): IpcResult
  acknowledge(sessionId: unknown): void
  dispose(sessionId: unknown): IpcResult
  disposeAll(): void
  /** Broadcasts that live sessions keep their working directory, and returns their number. */
  notifyRootChanged(root: string): number
}

interface TerminalSession {
  pty: IPty
  output: OutputRelay
  write(data: string): void
}

const DEFAULT_COLS = 80
const DEFAULT_ROWS = 24
const UNKNOWN_SESSION = 'unknown session'
/** By shell convention, a process that a signal killed has this exit code plus the signal's number. */
const SIGNAL_EXIT_BASE = 128

export function createTerminalService(deps: TerminalServiceDeps): TerminalService {
  const sessions = new Map<unknown, TerminalSession>()
  let lastSessionNumber = 0
  let profiles: TerminalProfile[] | undefined
  let loadingPty: Promise<SpawnPty | null> | undefined

  return {
    listProfiles,
    create,
    dispose,

    write(sessionId, data) {
      if (typeof data !== 'string') return refuse(UNKNOWN_SESSION)
      return withSession(sessionId, ({ write }) => write(data))
    },

    resize: (sessionId, columns, rows) =>
      withSession(sessionId, ({ pty }) => pty.resize(cellCount(columns), cellCount(rows))),

    acknowledge: (sessionId) => sessions.get(sessionId)?.output.acknowledge(),

    disposeAll() {
      for (const sessionId of sessions.keys()) dispose(sessionId)
    },

    notifyRootChanged(root) {
      const count = sessions.size
      if (count > 0) {
        const message = `AOT root changed to ${root} — ${count} live terminal session(s) keep their original working directory; new sessions start in the new root.`
        deps.broadcast('term:root-notice', { root, sessions: count, message })
      }
      return count
    },
  }

  function listProfiles() {
    profiles ??= deps.detectProfiles()
    return structuredClone(profiles)
  }

  async function create({ profileId, cwd }: TerminalCreateRequest): ReturnType<TerminalService['create']> {
    const folder = cwd || deps.getRoot()
    loadingPty ??= deps.loadPty()
    const spawn = await loadingPty
    if (!spawn) return refuse(`${PTY_MODULE} unavailable`, 'no-pty')
    const available = listProfiles()
    const profile = available.find(({ id }) => id === profileId) ?? available[0]
    if (!profile) return refuse('no shell profile available')

    const sessionId = `term-${++lastSessionNumber}`
    try {
      // The profile has no path for it when System32 is missing from PATH, where the pseudo-terminal would search.
      const program = profile.program === 'cmd.exe' ? systemProgram('cmd.exe') : profile.program
      const pty = spawn(program, profile.args, {
        name: 'xterm-256color',
        cols: DEFAULT_COLS,
        rows: DEFAULT_ROWS,
        cwd: folder,
        env: childEnvironment(profile.program),
      })
      const output = relayOutput(pty, (data) => deps.broadcast('term:data', sessionId, data))
      pty.onExit(({ exitCode, signal }) => {
        sessions.delete(sessionId)
        output.flush()
        deps.broadcast('term:exit', sessionId, signal ? SIGNAL_EXIT_BASE + signal : exitCode)
      })
      sessions.set(sessionId, { pty, output, write: createInputWriter(pty) })
      return { ok: true, sessionId }
    } catch (error) {
      return refuse(messageOf(error))
    }
  }

  function dispose(sessionId: unknown) {
    return withSession(sessionId, (session) => {
      sessions.delete(sessionId)
      kill(session)
    })
  }

  function withSession(sessionId: unknown, use: (session: TerminalSession) => void): IpcResult {
    const session = sessions.get(sessionId)
    if (!session) return refuse(UNKNOWN_SESSION)
    try {
      use(session)
      return { ok: true }
    } catch (error) {
      return refuse(messageOf(error))
    }
  }
}

function cellCount(value: unknown): number {
  if (typeof value !== 'number' || !Number.isFinite(value) || value < 1) throw new Error('invalid size')
  return Math.floor(value)
}

function kill({ pty, output }: TerminalSession) {
  try {
    // Windows closes a pseudo-console only after its remaining output has been read.
    output.drain()
    if (process.platform === 'win32') killConsole(pty)
    // `pty.kill` would only send SIGHUP, which can be ignored.
    else killGroupTree(pty.pid)
  } catch {
    // The process has already exited.
  }
}
