import { messageOf } from '@tarn-forge/common/ipc-result'
import { reportUnexpected, setUnexpectedReporter } from '@tarn-forge/common/report-unexpected'
import { startAosService } from './aos/start'
import { createAotRootChooser } from './aot/aot-root-chooser'
import { createRootSwitch } from './aot/root-switch'
import { startAotService } from './aot/start'
import { createRouter } from './bridge/router'
import { resolveCurrentMetadataRoot } from './environment/metadata-root'
import { startEventsService } from './events/start'
import { startExplorerService } from './explorer/start'
import { startFilesService } from './files/start'
import type { HostContext } from './host-context'
import { startLanguageService } from './language/start'
import { createLogFile } from './log/log-file'
import { startMenuService } from './menu/start'
import { createLroRegistry } from './operations/lro-registry'
import { startOperationsService } from './operations/start'
import { createSettingsFile } from './settings/settings-file'
import { startSettingsService } from './settings/start'
import type { DesktopShell } from './shell/desktop-shell'
import { createSplash } from './splash/splash'
import { startStatusService } from './status/start'
import { createStatusStore } from './status/status-store'
import { startWebLinksService } from './web-links/start'
import { startWindowService } from './windows/start'
import { createWorkbenchWindows } from './windows/workbench-windows'
import { startWorkspaceService } from './workspace/start'

/**
 * Starts the application. Every service is one line here, in the order in which they rely on each other.
 * Nothing waits before the main window loads, so a page finds every channel answered.
 */
export async function boot(shell: DesktopShell): Promise<void> {
  const host = createHostContext(shell)
  const splash = createSplash(shell)
  const windows = createWorkbenchWindows({ ...host, splash })

  splash.open()
  splash.showStatus('Resolving metadata root…')
  const metadataRoot = resolveCurrentMetadataRoot(host.settings)
  if (metadataRoot.unavailableReason) console.log(`[aot] ${metadataRoot.unavailableReason}`)
  startStatusService(host)
  startSettingsService(host)
  startAosService(host)

  splash.showStatus('Starting language server…')
  const language = startLanguageService(host)
  language.startXppLanguageServer(metadataRoot)

  splash.showStatus('Indexing metadata…')
  const aot = startAotService({ ...host, notifyIndexReady: language.notifyIndexReady })
  const showIndexToLanguageServer = () => language.notifyIndexReady(aot.currentIndexDbPath())
  aot.setAotRoot(metadataRoot).then(showIndexToLanguageServer).catch(reportUnexpected)

  splash.showStatus('Starting services…')
  const chooseAotRoot = createAotRootChooser(
    host,
    createRootSwitch([aot.setAotRoot, language.restartXppLanguageServer, showIndexToLanguageServer]),
  )
  const workspace = startWorkspaceService(host)
  const { autoSave } = startFilesService(host, aot)
  startMenuService(host, { workspace, autoSave, chooseAotRoot, cancelBuild() {}, openWindow: windows.open })
  startWindowService(host)
  startEventsService(host, aot)
  startExplorerService(host, { ...workspace, ...aot })
  startOperationsService(host)
  startWebLinksService(host)

  shell.onWillQuit(() => {
    splash.close()
    language.stopXppLanguageServer()
    void aot.stop()
  })
  shell.onAllWindowsClosed(() => {
    if (process.platform !== 'darwin') shell.quit().catch(reportUnexpected)
  })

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

function createHostContext(shell: DesktopShell): HostContext {
  const log = createLogFile(shell.dataFolder)
  setUnexpectedReporter((error) => {
    console.error(error)
    log.record({
      level: 'error',
      channel: 'host',
      msg: error instanceof Error ? `${error.stack}` : `${error}`,
    })
  })
  // The windows may hold unsaved text, and one forgotten failure must not end them all.
  process.on('unhandledRejection', reportUnexpected)
  process.on('uncaughtException', reportUnexpected)

  const router = createRouter(shell.windows, reportUnexpected)
  return {
    shell,
    router,
    log,
    settings: createSettingsFile(shell.dataFolder, shell.secrets),
    status: createStatusStore(log, (snapshot) => router.broadcast('status:update', snapshot)),
    operations: createLroRegistry(),
    selfTest: process.env.XPP_SELFTEST === '1',
  }
}
