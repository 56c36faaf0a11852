import { EventEmitter, once } from 'node:events'
import { join } from 'node:path'
import { setTimeout as sleep } from 'node:timers/promises'
import { reportUnexpected } from '@tarn-forge/common/report-unexpected'
import { createTaskQueue } from '@tarn-forge/common/task-queue'
import { fieldsOf, optionalString } from '@tarn-forge/common/type-guards'
import { createStateFile } from '../disk/state-file'
import type { HostContext } from '../host-context'
import { findPac } from './find-pac'
import { PAC_NOT_FOUND } from './pac-gate'
import { findSignIn, firstErrorLine, type PacSignIn, parseSignIns } from './pac-output'
import { runQuiet } from './tool-runner'

export interface SignInRequest {
  dataverseUrl: string
  signal: AbortSignal
  /** Cancels only the wait for other operations. */
  waitSignal?: AbortSignal
  /** Signs in, if `pac` has no sign-in for the environment. */
  create(): Promise<Selection>
  /** Called with the reason if another operation must end first. */
  onWait(reason: string): void
}

export type SignInResult =
  /** Call `release` once the work with `pac` has ended, however it ended. */
  { ok: true; release(): void } | { ok: false; detail?: string }

export type PacSignIns = ReturnType<typeof createPacSignIns>

interface Replaced {
  /** The text of the sign-in that was active before. */
  former: string
  /** The index of the environment's own. Its text can change while it is in use. */
  own?: string
}

type Selection = { ok: boolean; detail?: string }

/** Leaves the other services time to stop. The next start does what isn't finished by then. */
const QUIT_TIMEOUT_MS = 4000

/**
 * `pac` runs each command with its active sign-in, whatever environment the command names, and all programs of the user
 * share that choice. This selects the environment's own sign-in for as long as it is in use, and then the former one
 * again; after a crash, the next start does that. Operations for different environments wait for each other.
 */
export function createPacSignIns(
  shell: Pick<HostContext['shell'], 'localDataFolder' | 'finishBeforeQuit' | 'onWillQuit'>,
  report: (line: string) => void,
) {
  const file = createStateFile(join(shell.localDataFolder, 'pac-sign-in.json'))
  const enqueue = createTaskQueue()
  const events = new EventEmitter()
  let replaced = readReplaced(file.read())
  /** The host name of the environment that uses `pac`, and how many operations do. */
  let host = ''
  let users = 0

  const restoreLater = () => enqueue(restore).catch(reportUnexpected)
  if (replaced) void restoreLater()
  shell.onWillQuit(() => replaced && Promise.race([restoreLater(), sleep(QUIT_TIMEOUT_MS)]))

  async function use(request: SignInRequest): Promise<SignInResult> {
    const { dataverseUrl, signal, waitSignal = signal, create, onWait } = request
    const cancelled = AbortSignal.any([signal, waitSignal])
    const wanted = new URL(dataverseUrl).host
    while (host && host !== wanted && !cancelled.aborted) {
      onWait(`pac is in use for ${host}; waiting until that has ended`)
      // It also ends when the signal is aborted.
      await once(events, 'free', { signal: cancelled }).catch(() => {})
    }
    if (cancelled.aborted) return { ok: false }
    host = wanted
    users++
    let hasBegun = false
    const activated = enqueue(() => {
      if (cancelled.aborted) return { ok: false }
      hasBegun = true
      return activate(dataverseUrl, signal, create)
    })
    // Another operation for the same environment can take minutes to sign in.
    const cancelledWait = once(cancelled, 'abort').then(() => (hasBegun ? activated : { ok: false }))
    const result = await Promise.race([activated, cancelledWait]).catch((error: unknown) => {
      release()
      throw error
    })
    if (result.ok) return { ok: true, release }
    release()
    return { ...result, ok: false }
  }

  function release() {
    users--
    if (users > 0) return
    const restored = enqueue(async () => {
      if (users === 0) await restore()
    })
    void shell
      .finishBeforeQuit('selecting the former sign-in of pac', restored.catch(reportUnexpected))
      .then(() => {
        if (users > 0) return
        host = ''
        events.emit('free')
      })
  }

  async function activate(dataverseUrl: string, signal: AbortSignal, create: SignInRequest['create']) {
    const signIns = (await listSignIns(signal)) ?? []
    if (signal.aborted) return { ok: false }
    // The file may have been locked at the start.
    replaced ??= readReplaced(file.read())
    const own = findSignIn(signIns, dataverseUrl)
    if (own?.isActive) return { ok: true }

    const active = activeOf(signIns)
    // An earlier one can still be replaced, if selecting the former one has failed.
    const former = active && active.index === replaced?.own ? replaced.former : active?.text
    if (former) await remember({ former, own: own?.index })
    if (own) return select(own)
    const created = await create()
    // A new sign-in is the active one.
    if (created.ok && former) await remember({ former, own: activeOf((await listSignIns()) ?? [])?.index })
    return created
  }

  async function restore() {
    if (!replaced) return
    const { former } = replaced
    const signIns = await listSignIns()
    const result = signIns
      ? await selectFormer(signIns, replaced)
      : { ok: false, detail: 'pac auth list failed' }
    if (result.ok) await remember(null)
    else report(`pac: the former sign-in "${former}" is not active again: ${result.detail}`)
  }

  async function remember(value: Replaced | null) {
    replaced = value
    await file.write(value).catch(reportUnexpected)
  }

  return {
    use,
    /** Whether `pac` has a sign-in for the environment. */
    has: async (dataverseUrl: string, signal: AbortSignal) =>
      findSignIn((await listSignIns(signal)) ?? [], dataverseUrl) !== undefined,
  }
}

/** Changes nothing if the user has selected another sign-in meanwhile, or removed the former one. */
async function selectFormer(signIns: PacSignIn[], { former, own }: Replaced): Promise<Selection> {
  const target = signIns.find(({ text }) => text === former)
  const isReplaced = own === undefined || activeOf(signIns)?.index === own
  return target && !target.isActive && isReplaced ? select(target) : { ok: true }
}

/** Returns null if `pac` reports a failure, which it may also do when there are none. */
async function listSignIns(signal?: AbortSignal): Promise<PacSignIn[] | null> {
  const pac = findPac()
  if (!pac) return null
  const { code, out } = await runQuiet(pac, ['auth', 'list'], signal)
  return code === 0 ? parseSignIns(out) : null
}

/** It can't be cancelled, since nobody would know which sign-in is active. */
async function select({ index, text }: PacSignIn): Promise<Selection> {
  const pac = findPac()
  if (!pac) return PAC_NOT_FOUND
  const { code, out } = await runQuiet(pac, ['auth', 'select', '--index', index])
  if (code === 0) return { ok: true }
  return {
    ok: false,
    detail: `pac could not select the sign-in "${text}": ${firstErrorLine(out) ?? `exit code ${code}`}`,
  }
}

function activeOf(signIns: PacSignIn[]): PacSignIn | undefined {
  return signIns.find(({ isActive }) => isActive)
}

function readReplaced(content: ReturnType<ReturnType<typeof createStateFile>['read']>): Replaced | null {
  const { former, own } = fieldsOf(content.kind === 'loaded' ? content.value : null)
  return typeof former === 'string' ? { former, own: optionalString(own) } : null
}
