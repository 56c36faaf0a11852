// A copy without the sources updates itself if it has `app-update.json` (`feedUrl`, `publicKey`) beside its
// `package.json` or in `resources/`; otherwise it is portable. `release-feed.ts` describes the feed and its signature.
// The installer is verified after the download and again just before it runs.
import { fieldsOf } from '@tarn-forge/common/type-guards'
import type { HostContext } from '../host-context'
import { detectInstallKind, findUpdaterConfig } from './installation'
import { openProofLog } from './proof-mode'
import { createUpdateService } from './update-service'
import { createWhatsNew } from './whats-new'

/** Keeps an installed copy up to date and serves the release notes. */
export function startUpdateService(
  { router, settings, shell, status }: Pick<HostContext, 'router' | 'settings' | 'shell' | 'status'>,
  installFolder: string,
): void {
  const updates = createUpdateService({
    installKind: detectInstallKind(installFolder, process.env.XPP_PORTABLE_EXECUTABLE),
    currentVersion: shell.version,
    proofLog: openProofLog(shell.dataFolder, process.env),
    publish: (snapshot) => router.broadcast('update:state', snapshot),
    log(line) {
      console.log(`[update] ${line}`)
      status.logLine('setup', `[update] ${line}`)
    },
    async loadUpdater() {
      const configPath = findUpdaterConfig(installFolder)
      if (!configPath) throw new Error('this copy has no updater configuration')
      const { createUpdater } = await import('./updater')
      return createUpdater(configPath, shell)
    },
  })
  const whatsNew = createWhatsNew(shell.version, installFolder, settings)

  router.handle('update:state', updates.getSnapshot)
  router.handle('update:check', updates.checkNow)
  router.handle('update:download', updates.downloadNow)
  router.handle('update:install', () => updates.installNow())
  router.handle('whatsNew:pending', (_from, options) =>
    whatsNew.getWhatsNewPending(fieldsOf(options).includeSeen === true),
  )
  router.handle('whatsNew:markSeen', whatsNew.markWhatsNewSeen)
  shell.onWillQuit(updates.dispose)
  updates.start()
}
