import { messageOf } from '@tarn-forge/common/ipc-result'
import { reportUnexpected, setUnexpectedReporter } from '@tarn-forge/common/report-unexpected'
import { watchAos } from './aos/aos-ping'
import { registerOpenAotFolder } from './aot/open-aot-folder'
import { createRootSwitch } from './aot/root-switch'
import { startAotService } from './aot/start'
import { createRouter } from './bridge/router'
import { resolveCurrentMetadataRoot } from './environment/metadata-root'
import { registerEventsService } from './events/start'
import { registerExplorer } from './explorer/start'
import { startFiles } from './files/start'
import type { HostContext } from './host-context'
import { registerLanguageServer } from './language/start'
import { createLogFile } from './log/log-file'
import { startMenu } from './menu/start'
import { createLroRegistry } from './operations/lro-registry'
import { registerOperations } from './operations/start'
import { textSetting } from './settings/envelope'
import { createSettingsFile } from './settings/settings-file'
import { startSettingsEditor } from './settings/start'
import type { DesktopShell } from './shell/desktop-shell'
import { createSplash } from './splash/splash'
import { registerStatus } from './status/start'
import { createStatusStore } from './status/status-store'
import { startWebLinksService } from './web-links/start'
import { registerWindowControls } from './windows/start'
import { createWorkbenchWindows } from './windows/workbench-windows'
import { startWorkspace } from './workspace/start'

/**
 * Starts the application. Every service is one line here, in the order in which they rely on each other.
 * Nothing waits before the main window loads, so a page finds every channel answered.
 */
export async function boot(shell: DesktopShell): Promise<void> {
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
  shell.onWillQuit(() => {
    splash.close()
    language.stopXppLanguageServer()
    void aot.stop()
  })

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

  const language = registerLanguageServer(host)
  const aot = startAotService({ ...host, notifyIndexReady: language.notifyIndexReady })
  const showIndexToLanguageServer = () => language.notifyIndexReady(aot.currentIndexDbPath())
  const switchRoot = createRootSwitch([
    aot.setAotRoot,
    language.restartXppLanguageServer,
    showIndexToLanguageServer,
  ])
  const chooseAotRoot = registerOpenAotFolder(host, switchRoot)
  const workspace = startWorkspace(host)
  const { autoSave } = startFiles(host, aot)
  startMenu(host, { workspace, autoSave, chooseAotRoot, cancelBuild() {}, openWindow: windows.open })
  registerWindowControls(host)

  splash.showStatus('Starting language server…')
  language.startXppLanguageServer(bootRoot)

  splash.showStatus('Indexing metadata…')
  aot.setAotRoot(bootRoot).then(showIndexToLanguageServer).catch(reportUnexpected)

  splash.showStatus('Starting services…')
  registerEventsService(host, aot)
  registerExplorer(host, { ...workspace, ...aot })
  startSettingsEditor(host)
  registerOperations(host)
  startWebLinksService(host)

  splash.showStatus('Preparing workbench…')
  try {
    await windows.open()
  } catch (error) {
    if (host.selfTest || !splash.hasFailed()) throw error
    // The splash shows it, and the application ends when the user has read it.
    return console.error(messageOf(error))
  }
  shell.onActivated(() => {
    if (shell.windows().length === 0) windows.open().catch(reportUnexpected)
  })
}
