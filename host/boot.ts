import { reportUnexpected, setUnexpectedReporter } from '@tarn-forge/common/report-unexpected'
import { watchAos } from './aos/aos-ping'
import { appVersion, builtFile } from './app-folder'
import { createRouter } from './bridge/router'
import { resolveCurrentMetadataRoot } from './environment/metadata-root'
import type { HostContext } from './host-context'
import { createLogFile } from './log/log-file'
import { createLroRegistry } from './operations/lro-registry'
import { registerOperations } from './operations/start'
import { textSetting } from './settings/envelope'
import { createSettingsFile } from './settings/settings-file'
import { startSettingsEditor } from './settings/start'
import { startDesktopShell } from './shell/start-shell'
import { createSplash } from './splash/splash'
import { SPLASH_WINDOW } from './splash/splash-page'
import { registerStatus } from './status/start'
import { createStatusStore } from './status/status-store'
import { registerWindowControls } from './windows/start'
import { createWorkbenchWindows } from './windows/workbench-windows'

/**
 * Starts the application. Every service is one line here, in the order in which they rely on each other.
 * Nothing waits before the main window loads, so a page finds every channel answered.
 */
export async function boot(): Promise<void> {
  const shell = await startDesktopShell({
    applicationName: 'tarn-forge',
    version: appVersion,
    pageFolder: builtFile('page'),
    developmentServer: process.env.XPP_DEV_SERVER || undefined,
    firstWindow: SPLASH_WINDOW,
  })
  const log = createLogFile(shell.dataFolder)
  setUnexpectedReporter((error) => {
    console.error(error)
    log.record({
      level: 'error',
      channel: 'host',
      msg: error instanceof Error ? `${error.stack}` : `${error}`,
    })
  })
  const router = createRouter(shell.windows, reportUnexpected)
  const host: HostContext = {
    shell,
    router,
    log,
    settings: createSettingsFile(shell.dataFolder, shell.secrets),
    status: createStatusStore(log, (snapshot) => router.broadcast('status:update', snapshot)),
    operations: createLroRegistry(),
    selfTest: process.env.XPP_SELFTEST === '1',
  }
  const { settings, status } = host

  const splash = createSplash(shell)
  const windows = createWorkbenchWindows({ ...host, splash })
  shell.onAllWindowsClosed(() => {
    if (process.platform !== 'darwin') shell.quit().catch(reportUnexpected)
  })
  shell.onWillQuit(() => splash.close())

  splash.open()
  splash.showStatus('Resolving metadata root…')
  const bootRoot = resolveCurrentMetadataRoot(settings)
  if (bootRoot.unavailableReason) console.log(`[aot] ${bootRoot.unavailableReason}`)
  registerStatus(host)
  const issue = settings.takeLoadIssue()
  if (issue) status.logLine('aot', `[settings] ${issue.kind}: ${issue.message}`)

  const aosBaseUrl = textSetting(settings.load(), 'aosBaseUrl')
  status.aosConfigured(aosBaseUrl)
  if (aosBaseUrl) watchAos(aosBaseUrl, status)

  registerWindowControls(host)

  splash.showStatus('Starting services…')
  startSettingsEditor(host)
  registerOperations(host)

  splash.showStatus('Preparing workbench…')
  await windows.open()
  shell.onActivated(() => {
    if (shell.windows().length === 0) windows.open().catch(reportUnexpected)
  })
}
