/*
 * Drives a lazily loaded updater and condenses what it does into one snapshot, which callers read
 * or receive through `publish`. A check that finds a newer version goes on to download it; the
 * updater's "update-downloaded" event then makes the state "ready", the only one that `installNow`
 * accepts. `setState` and `setErrorQuiet` replace the snapshot and never change it in place. A
 * portable copy stays in "manual" and never loads the updater.
 */
import { type IpcResult, messageOf, refuse } from '@tarn-forge/common/ipc-result'
import type { UpdateSnapshot } from './channels'
import { type InstallKind, RELEASES_URL } from './installation'
import type { ProofLog } from './proof-mode'
import type { UpdateBackend, UpdaterEvent } from './updater'
import { compareVersions } from './versions'

interface UpdateDeps {
  installKind: InstallKind
  currentVersion: string
  /** Called at most once, at the first check or download. */
  loadUpdater(): Promise<UpdateBackend>
  publish(snapshot: UpdateSnapshot): void
  log(line: string): void
  /** Null unless the update-proof mode is on. */
  proofLog: ProofLog | null
}

export const DEFAULT_CHECK_INTERVAL_MS = 4 * 60 * 60 * 1000
const UNAVAILABLE = 'the automatic updater is unavailable'

/** The update state machine. No operation throws: a failure becomes the "error" state, and the next check retries. */
export function createUpdateService(deps: UpdateDeps) {
  const { installKind, currentVersion, publish, log, proofLog } = deps
  const isPortable = installKind === 'portable'
  let snapshot: UpdateSnapshot = {
    state: isPortable ? 'manual' : 'idle',
    currentVersion,
    latestVersion: null,
    checkedAt: null,
    error: null,
    manualUrl: isPortable ? RELEASES_URL : null,
    downloadPercent: null,
  }
  let backend: Promise<UpdateBackend | null> | undefined
  let inFlight = false
  let timer: NodeJS.Timeout | undefined
  let lastErrorBroadcast: string | null = null

  const getSnapshot = () => ({ ...snapshot })
  return { getSnapshot, start, dispose: () => clearInterval(timer), checkNow, downloadNow, installNow }

  function start() {
    proofLog?.('boot', { version: currentVersion, installKind })
    void checkNow()
    // `checkNow` doesn't reach the updater for any other kind, so those get no timer.
    // Unreferenced, the timer doesn't keep the process alive by itself.
    if (installKind === 'nsis') timer = setInterval(checkNow, DEFAULT_CHECK_INTERVAL_MS).unref()
  }

  async function checkNow(): Promise<UpdateSnapshot> {
    if (isPortable) setState('manual')
    if (installKind !== 'nsis' || inFlight) return getSnapshot()
    inFlight = true
    try {
      const updater = await ensureBackend()
      if (!updater) throw new Error(UNAVAILABLE)
      setState('checking')
      const { version } = await updater.check()
      const isNewer = compareVersions(version, currentVersion) > 0
      setState(isNewer ? 'available' : 'idle', {
        latestVersion: version,
        checkedAt: new Date().toISOString(),
      })
      // Not awaited, so the check returns while the state is still "available". A failed download
      // doesn't reject here, because `downloadNow` turns it into the "error" state.
      if (isNewer) void downloadNow()
    } catch (error) {
      setErrorQuiet(messageOf(error))
    }
    inFlight = false
    return getSnapshot()
  }

  async function downloadNow(): Promise<IpcResult & { manualUrl?: string }> {
    if (isPortable) return { ...refuse('manual-download'), manualUrl: RELEASES_URL }
    const updater = await ensureBackend()
    if (!updater) return refuse(UNAVAILABLE)
    // Tested after the await, with no other await before `setState`, so of two calls waiting for
    // the same backend only the first starts a download; the other reports success at once.
    if (snapshot.state === 'ready' || snapshot.state === 'downloading') return { ok: true }
    setState('downloading', { downloadPercent: 0 })
    try {
      await updater.download()
      return { ok: true }
    } catch (error) {
      return fail(error)
    }
  }

  async function installNow({ silent } = { silent: false }): Promise<IpcResult> {
    const updater = snapshot.state === 'ready' && (await backend)
    if (!updater) return refuse('no downloaded update to install')
    try {
      // False means that the user cancelled the quit. That isn't a failure, so the state stays
      // "ready" and the install can be requested again.
      return (await updater.quitAndInstall({ silent })) ? { ok: true } : { ok: false, canceled: true }
    } catch (error) {
      return fail(error)
    }
  }

  function ensureBackend() {
    // Keeps the promise, so concurrent callers share one load and one event listener. A failed
    // load resolves to null instead of rejecting, and the callers test for that.
    backend ??= deps.loadUpdater().then(
      (updater) => {
        updater.onEvent(handleEvent)
        return updater
      },
      (error: unknown) => {
        log(`${UNAVAILABLE}: ${messageOf(error)}`)
        return null
      },
    )
    return backend
  }

  function handleEvent(event: UpdaterEvent) {
    if (event.type === 'update-downloaded') {
      setState('ready', { latestVersion: event.version, downloadPercent: 100 })
      if (proofLog) void installForProof(proofLog, event.version)
      return
    }
    const { type, ...details } = event
    proofLog?.(type, details)
    // Progress that arrives in another state is dropped, so it can't turn "ready" back into
    // "downloading".
    if (event.type === 'download-progress' && snapshot.state === 'downloading')
      setState('downloading', { downloadPercent: event.percent })
  }

  async function installForProof(record: ProofLog, version: string) {
    record('update-downloaded', { version, quitAndInstall: true })
    const result = await installNow({ silent: true })
    if (!result.ok) record('quit-and-install-error', { message: result.reason ?? 'quitting was cancelled' })
  }

  function setState(state: Exclude<UpdateSnapshot['state'], 'error'>, change: Partial<UpdateSnapshot> = {}) {
    // `state` and `error` come after `change`, which therefore can't override them. The percentage
    // is cleared unless `change` sets it, while the latest version and the check time carry over.
    snapshot = { ...snapshot, downloadPercent: null, ...change, state, error: null }
    // The two transitional states keep the last error: a retry passes through them, and clearing
    // it there would let the same message through again.
    if (state !== 'checking' && state !== 'downloading') lastErrorBroadcast = null
    publish(getSnapshot())
  }

  /** A machine that stays offline fails every check in the same way, so a repeated error isn't published. */
  function setErrorQuiet(message: string) {
    snapshot = { ...snapshot, state: 'error', error: message }
    log(message)
    if (message !== lastErrorBroadcast) publish(getSnapshot())
    lastErrorBroadcast = message
  }

  function fail(error: unknown) {
    setErrorQuiet(messageOf(error))
    return refuse(messageOf(error))
  }
}
