import { spawn } from 'node:child_process'
import { createHash } from 'node:crypto'
import { createReadStream, existsSync, readFileSync } from 'node:fs'
import { mkdir, rename } from 'node:fs/promises'
import { join } from 'node:path'
import { createEmitter } from '@tarn-forge/common/emitter'
import { removeLeftoverSync, removePath } from '@tarn-forge/common/remove-path'
import { reportUnexpected } from '@tarn-forge/common/report-unexpected'
import { retryRename } from '../disk/retry-if-locked'
import type { DesktopShell } from '../shell/desktop-shell'
import { downloadFile, fetchRelease, isSignedBy, type Release, readUpdaterConfig } from './release-feed'
import { compareVersions } from './versions'

export type UpdaterEvent =
  | { type: 'checking-for-update' }
  | { type: 'update-available' | 'update-not-available'; version: string }
  | { type: 'download-progress'; percent: number }
  | { type: 'update-downloaded'; version: string }
  | { type: 'quit-and-install-error'; message: string }

/** Downloads only on request. A downloaded update is installed silently when the application quits. */
export interface UpdateBackend {
  check(): Promise<{ version: string }>
  /** Downloads and verifies the update that the last check found, then emits "update-downloaded". */
  download(): Promise<void>
  /** Quits, installs and relaunches. Returns false if the user cancels the quit. */
  quitAndInstall(options: { silent: boolean }): Promise<boolean>
  onEvent(listener: (event: UpdaterEvent) => void): () => void
}

const VERIFICATION_FAILED = 'update verification failed'
const SILENT = '/S'
const RELAUNCH = '/relaunch'

export async function createUpdater(
  configPath: string,
  shell: Pick<DesktopShell, 'version' | 'localDataFolder' | 'quit' | 'onWillQuit'>,
): Promise<UpdateBackend> {
  const { feedUrl, publicKey } = await readUpdaterConfig(configPath)
  const folder = join(shell.localDataFolder, 'pending-update')
  const installer = join(folder, 'tarn-forge-setup.exe')
  const events = createEmitter<[UpdaterEvent]>()
  let found: Release | undefined
  /** The release that the installer file was verified against. */
  let verified: Release | undefined
  let downloading: Promise<void> | undefined
  let installerArgs = [SILENT]
  let hasStartedInstaller = false

  shell.onWillQuit(startInstaller)

  return {
    onEvent: events.on,

    async check() {
      events.emit({ type: 'checking-for-update' })
      const release = await fetchRelease(feedUrl)
      found = compareVersions(release.version, shell.version) > 0 ? release : undefined
      if (!found) await removeObsoleteInstaller()
      events.emit({ type: found ? 'update-available' : 'update-not-available', version: release.version })
      return release
    },

    download() {
      downloading ??= downloadFound().finally(() => {
        downloading = undefined
      })
      return downloading
    },

    async quitAndInstall({ silent }) {
      // Checked before quitting too, while a failure can still be reported.
      if (!verified || !(await hasChecksum(installer, verified))) throw discardDownload()
      installerArgs = silent ? [SILENT, RELAUNCH] : [RELAUNCH]
      try {
        await shell.quit()
      } finally {
        installerArgs = [SILENT]
      }
      return hasStartedInstaller
    },
  }

  async function downloadFound() {
    const release = found
    if (!release) throw new Error('no update to download')
    if (!isSignedBy(release, publicKey)) throw discardDownload()
    if (!(await hasChecksum(installer, release))) await downloadInstaller(release)
    verified = release
    events.emit({ type: 'update-downloaded', version: release.version })
  }

  async function downloadInstaller(release: Release) {
    const partial = `${installer}.partial`
    await mkdir(folder, { recursive: true })
    await removePath(partial)
    try {
      await downloadFile(new URL(release.url, feedUrl), partial, (percent) =>
        events.emit({ type: 'download-progress', percent }),
      )
      if (!(await hasChecksum(partial, release))) throw discardDownload()
      await retryRename(partial, () => rename(partial, installer), { isNew: true })
    } finally {
      await removePath(partial).catch(reportUnexpected)
    }
  }

  /** Synchronous, because the process exits next. The file may have changed since its download, so it is hashed again. */
  function startInstaller() {
    if (!verified || !existsSync(installer)) return
    const sha512 = createHash('sha512').update(readFileSync(installer)).digest('base64')
    if (sha512 !== verified.sha512) throw discardDownload()
    // The process runner can't be used: it kills its children when the host exits.
    const child = spawn(installer, installerArgs, { cwd: folder, detached: true, stdio: 'ignore' })
    child.unref()
    child.on('error', (error) => {
      reportUnexpected(error)
      // An event, because the process exits before `quitAndInstall` returns.
      events.emit({ type: 'quit-and-install-error', message: error.message })
    })
    hasStartedInstaller = true
  }

  /** The downloaded release has been installed or withdrawn from the feed, so it must not run at the next quit. */
  async function removeObsoleteInstaller() {
    verified = undefined
    // Windows locks an installer that is still running after the relaunch; the next check retries.
    await removePath(installer).catch(() => {})
  }

  /** Deletes the installer and returns the error to throw. */
  function discardDownload(): Error {
    verified = undefined
    removeLeftoverSync(installer, reportUnexpected)
    return new Error(VERIFICATION_FAILED)
  }
}

async function hasChecksum(path: string, { sha512 }: Release): Promise<boolean> {
  if (!existsSync(path)) return false
  const hash = createHash('sha512')
  for await (const chunk of createReadStream(path)) hash.update(chunk)
  return hash.digest('base64') === sha512
}
