/*
 * Builds the one set of shared objects that the application runs on and wires its services
 * together. Services get each other's functions as arguments, and some need one another in both
 * directions, so several callbacks name constants that are assigned further down; they may run
 * only after that line. The first indexing run is started early and not awaited, and following the
 * disk and the self-test are chained to its end. Messages for the user collect in a shared list of
 * notices along the way.
 */
import { join } from 'node:path'
import { messageOf } from '@tarn-forge/common/ipc-result'
import { reportUnexpected } from '@tarn-forge/common/report-unexpected'
import { startActiveModelService } from './active-model/start'
import { startAosService } from './aos/start'
import { createAotRootChooser } from './aot/aot-root-chooser'
import { createRootSwitch } from './aot/root-switch'
import { startAotService } from './aot/start'
import { appFolder } from './app-folder'
import { createRouter } from './bridge/router'
import { createBuildRecords } from './build/build-records'
import { createOwnerQuestion } from './build/package-owner'
import { createPrebuiltFilter } from './build/prebuilt-packages'
import { startBuildService } from './build/start'
import { createCompiledOutputLock } from './build/use-compiled-output'
import { startChatService } from './chat/start'
import { hasD365Tools, isElevated } from './db-sync/probes'
import { startDebugService } from './debug/start'
import { startDeployService } from './deploy/start'
import { startDeployLedgerService } from './deploy-ledger/start'
import { startDesignerService } from './designer/start'
import { createFileChangeLock } from './disk/change-files'
import { askInContext } from './environment/ask-in-context'
import { followSettings } from './environment/follow-settings'
import { findDownloadedMetadata, resolveCurrentMetadataRoot } from './environment/metadata-root'
import { createOpenContext, type OpenContextStore } from './environment/open-context'
import { startEnvironmentService } from './environment/start'
import { createToolchainFinder } from './environment/toolchain'
import { startEventsService } from './events/start'
import { followDisk } from './explorer/follow-disk'
import type { FileChanges } from './explorer/report-file-changes'
import { startExplorerService } from './explorer/start'
import { listUnsavedDocuments } from './files/leave-guard'
import { repairFiles } from './files/save-recovery'
import { startFilesService } from './files/start'
import { startFirstRunService } from './first-run/start'
import { repairRepositories } from './git/repair-repositories'
import { startGitService } from './git/start'
import { startGitRemoteService } from './git-remote/start'
import type { HostContext } from './host-context'
import { startLanguageService } from './language/start'
import { createLogFile } from './log/log-file'
import { startErrorLogging } from './log/start'
import { startMenuService } from './menu/start'
import { startMetadataConfigService } from './metadata-configs/start'
import { startModelsService } from './models/start'
import { createLroRegistry } from './operations/lro-registry'
import { startOperationsService } from './operations/start'
import { startPackageService } from './package/start'
import { startElementOpsService } from './projects/element-ops/start'
import { startProjectBuildService } from './projects/project-build'
import { startProjectService } from './projects/start'
import { startReportPreviewService } from './report-preview/start'
import { startScaffoldService } from './scaffold/start'
import { createSettingsFile, type SettingsFile } from './settings/settings-file'
import { startSettingsService } from './settings/start'
import type { DesktopShell, ShellWindow } from './shell/desktop-shell'
import { createSplash } from './splash/splash'
import { startStatusService } from './status/start'
import { createStatusStore } from './status/status-store'
import { startTerminalService } from './terminal/start'
import { createTextTaskRunner } from './text-tasks/run-text-task'
import { startUpdateService } from './update/start'
import { startWebLinksService } from './web-links/start'
import { startWindowService } from './windows/start'
import { createWorkbenchWindows } from './windows/workbench-windows'
import { startWizardService } from './wizard/start'
import { startWorkspaceService } from './workspace/start'
import { startXppTestsService } from './xpp-tests/start'

/**
 * Repairs interrupted writes, starts the services in dependency order, then opens the main window. The services are
 * started without waiting, so every channel has its handler by the time a page can call it.
 */
export async function boot(desktop: DesktopShell): Promise<void> {
  const settings = createSettingsFile(desktop.dataFolder, desktop.secrets)
  // Read once: if the file is locked now, `followSettings` has to know that the context lacks its environment.
  const openedSettings = settings.load()
  // From here on the services work with `host` and its wrapped shell, not with `desktop` directly.
  const host = createHostContext(desktop, settings, createOpenContext(openedSettings))
  const { shell } = host
  startErrorLogging(host)
  const splash = createSplash(shell)
  shell.onWillQuit(splash.close)
  // Quitting can take a while when work has to end first. The splash is opened again to show what
  // the application is waiting for.
  shell.onQuitDelayed((work) => {
    splash.open()
    splash.showStatus(`Closing after ${work}…`)
  })
  const windows = createWorkbenchWindows(host, { splash })

  splash.open()
  // Awaited before the services start, so that they don't read files which are still being
  // repaired.
  const repairs = await repairFiles(host)
  // This is the same array that `repairs` holds, not a copy. The files service gets `repairs`
  // further down, so notices pushed after that, such as a problem with the breakpoints, are in its
  // list too.
  const { notices } = repairs
  splash.showStatus('Resolving metadata root…')
  const metadataRoot = await resolveCurrentMetadataRoot(host.settings)
  // The context has to know the root before the services start, because `getAotRoot` and others
  // read it from there.
  host.openContext.replace({ metadata: metadataRoot })
  // A root that isn't available doesn't stop the start. The reason goes to the console and to the
  // user.
  if (metadataRoot.unavailableReason) {
    console.log(`[aot] ${metadataRoot.unavailableReason}`)
    notices.push(metadataRoot.unavailableReason)
  }
  const workspaceRoot = host.openContext.current().workspace.root
  // Covers both the workspace and the metadata folder and has to end before the services for Git
  // start below.
  notices.push(...(await repairRepositories(workspaceRoot, metadataRoot.root, host.status)))
  startStatusService(host)
  const settingsDamage = startSettingsService(host)
  if (settingsDamage) notices.push(settingsDamage)
  startAosService(host)
  // The function returned here applies changed root settings. The environment service, the
  // metadata configurations and the root chooser share it, so a change takes the same path from
  // each of them.
  const applyRootSettings = followSettings(host, openedSettings)
  startEnvironmentService(host, applyRootSettings)
  startMetadataConfigService(host, applyRootSettings)

  splash.showStatus('Starting language server…')
  const language = startLanguageService(host)
  language.startXppLanguageServer(metadataRoot)

  splash.showStatus('Indexing metadata…')
  const records = createBuildRecords(join(shell.localDataFolder, 'build-records'))
  // Callers don't wait for the record to be written, so a failure is reported here and doesn't
  // stop what they are doing.
  const noteDeleted = (paths: string[], at?: number) =>
    void records.noteDeleted(paths, at).catch(reportUnexpected)
  const aot = startAotService(host, { notifyIndexReady: language.notifyIndexReady, noteDeleted })
  const { aotIndexRequest, reindexFiles, reindexChanged, reindexAot, reindexPackages } = aot
  // Reads the context at each call. Services keep this function and not its result, so they see
  // the new root after a switch.
  const getAotRoot = () => host.openContext.current().metadata.root
  // Does nothing while the index isn't ready, so the language server isn't pointed at a database
  // that is still incomplete.
  const announceIndex = () => aot.isReady() && language.notifyIndexReady(aot.currentIndexDbPath())
  // Not awaited: indexing can take long, and the window should open meanwhile.
  const firstIndexRun = aot.setAotRoot(metadataRoot).then(announceIndex)
  // This reports a failure but leaves `firstIndexRun` itself rejected, so the code below that
  // builds on it still sees the failure.
  firstIndexRun.catch(reportUnexpected)
  // These three steps of a root switch run first; services that start later add their own.
  host.rootSwitch.addStep(aot.setAotRoot)
  // The index has to be the first step, because only the first step of a newer switch starts
  // without waiting for an older one, and so can cut the older indexing short. The announcement
  // comes after the restart so that it reaches the server for the new root.
  host.rootSwitch.addStep(language.restartXppLanguageServer)
  host.rootSwitch.addStep(announceIndex)

  splash.showStatus('Starting services…')
  const { findToolchain, findOnAllDrives } = createToolchainFinder(host.settings, host.openContext)
  startFirstRunService(host, {
    detectToolchain: findOnAllDrives,
    detectUdeAssets: () => findDownloadedMetadata(host.settings.load()),
    isElevated,
    hasD365Tools,
  })
  const chooseAotRoot = createAotRootChooser(host, applyRootSettings)
  const workspace = startWorkspaceService(host)
  const { getCurrentWorkspace, setWorkspaceFolder } = workspace
  const { autoSave, unsavedTexts } = startFilesService(host, {
    getCurrentWorkspace,
    getAotRoot,
    reindexFiles,
    // `followFiles` is a function declaration and can be named here already, but it uses
    // `projects` and `build`, so no file may be saved before those are assigned.
    onSaved: (path) => followFiles({ changed: [path] }),
    repairs,
    // The arrow function is needed: `reportFileChanges` gets its value from the explorer service
    // below, and passing it directly would throw here because the constant isn't initialised yet.
    reportFileChanges: (changes) => reportFileChanges(changes),
  })
  const menu = startMenuService(host, {
    workspace,
    autoSave,
    chooseAotRoot,
    // `build` is created after the menu, which it needs for `updateRunMenuState`, so the menu
    // looks it up only when the user picks the command.
    cancelBuild: () => build.cancel(),
    restartBuild: () => build.restart(),
    openWindow: windows.open,
  })
  const { updateRunMenuState } = menu
  const omitPrebuilt = createPrebuiltFilter(findToolchain, records, createOwnerQuestion(host))
  // Made afresh at each call, because windows and their unsaved texts come and go.
  const unsavedDocuments = () => listUnsavedDocuments(windows.loaded(), unsavedTexts)
  const build = startBuildService(host, {
    aot,
    getAotRoot,
    findToolchain,
    findOnAllDrives,
    records,
    omitPrebuilt,
    unsavedDocuments,
    workbenchWindows: windows.loaded,
    updateRunMenuState,
  })
  // Passes a change of files on to the build records, the projects and the build. Without an
  // argument, what changed is unknown: nothing is noted as deleted, but projects and build are
  // still told.
  function followFiles(changes?: FileChanges) {
    const { removed = [], removedAt, renamed } = changes ?? {}
    // A rename counts as a deletion of the old path. Renaming `Car.xml` to `Van.xml` with nothing
    // else removed notes `Car.xml`.
    noteDeleted(renamed ? [...removed, renamed.from] : removed, removedAt)
    projects.followFiles(changes)
    build.followFiles(changes).catch(reportUnexpected)
  }
  startWindowService(host)
  startEventsService(host, { aotIndexRequest })
  const { reportFileChanges } = startExplorerService(host, {
    getCurrentWorkspace,
    getAotRoot,
    reindexFiles,
    reindexPackages,
    // On a rename, whatever still holds the old path is moved to the new one first: designers,
    // workspace, chat, breakpoints and unsaved texts. Only then do the records, projects and build
    // hear of the change.
    onFilesChanged(changes) {
      const renamed = changes?.renamed
      if (renamed) {
        designers.followRename(renamed)
        workspace.followRename(renamed)
        chat.followRename(renamed)
        breakpoints.followRename(renamed)
        // An unsaved text can contain the element's name as well, so the rename is given a text
        // task that can change the content.
        unsavedTexts.followRename(renamed, (...names) => host.runTextTask('renameElement', ...names))
      }
      followFiles(changes)
    },
  })
  // An open tab of the settings file follows the changes that the program makes.
  host.settings.onChanged(() => reportFileChanges({ changed: [host.settings.path] }))
  // Called when the first indexing run ends, even if it failed, so that changes on disk are
  // followed in either case. The empty `catch` on that call is there because the failure has
  // already been reported above.
  const startFollowing = () =>
    followDisk(host, {
      getAotRoot,
      getCurrentWorkspace,
      reindexChanged,
      reindexAot,
      reindexPackages,
      onMetadataReady: build.refreshToolchain,
      reportFileChanges,
      noteDeleted,
      onBuildStateChanged: build.onStateChanged,
      onWorkspaceChanged: workspace.onChanged,
    })
  // Listing all folders would slow the first index down.
  firstIndexRun.finally(startFollowing).catch(() => {})
  // Assigned after the explorer service, whose rename callback uses it. The same holds for
  // `breakpoints`, `projects` and `chat`.
  const designers = startDesignerService(host, { getAotRoot, aotIndexRequest, reindexFiles, unsavedTexts })
  startTerminalService(host, { getAotRoot })
  // The debugger shares the build's way to save documents and to find changes that aren't built
  // yet, so both judge the same state.
  const breakpoints = startDebugService(host, {
    updateDebugMenuState: menu.updateDebugMenuState,
    getAotRoot,
    unsavedDocuments,
    saveDocuments: build.saveDocuments,
    missingChanges: build.missingChanges,
  })
  if (breakpoints.problem) notices.push(breakpoints.problem)
  startModelsService(host, {
    getAotRoot,
    omitPrebuilt,
    reindexFiles,
    reindexAot,
    reportFileChanges,
  })
  const projects = startProjectService(host, {
    getCurrentWorkspace,
    setWorkspaceFolder,
    getAotRoot,
    aotIndexRequest,
    reportFileChanges,
  })
  startElementOpsService(host, {
    getAotRoot,
    reindexFiles,
    reindexPackages,
    aotIndexRequest,
    getCurrentWorkspace,
    // Looked up at each call, because the active project can change. It is null when there is
    // none.
    activeProjectPath: () => projects.getActiveProjectFile()?.absPath ?? null,
    findOtherModelCopy: projects.findOtherModelCopy,
    reportFileChanges,
    unsavedTextsSettled: unsavedTexts.settled,
  })
  startProjectBuildService(host, {
    getAotRoot,
    findOtherModelCopy: projects.findOtherModelCopy,
    getContext: projects.getActiveProjectContext,
    runBuild: build.buildRun,
  })
  const { getActiveModelAnchor } = startActiveModelService(host, {
    getActiveProject: projects.getActiveProjectContext,
    getAotRoot,
  })
  startXppTestsService(host, {
    findToolchain,
    getAotRoot,
    aotIndexRequest,
    getActiveModelAnchor,
    missingChanges: build.missingChanges,
  })
  startScaffoldService(host, {
    getActiveModelAnchor,
    getAotRoot,
    omitPrebuilt,
    aotIndexRequest,
    reindexFiles,
  })
  startWizardService(host, { getActiveModelAnchor, getAotRoot, omitPrebuilt, aotIndexRequest, reindexFiles })
  const ledger = startDeployLedgerService(host, {
    // Both roots are passed as functions, so the ledger follows when another workspace or metadata
    // folder is opened.
    workspaceRoot: () => getCurrentWorkspace().root,
    metadataRoot: getAotRoot,
  })
  startDeployService(host, {
    activeProject: () => projects.getActiveProjectFile()?.relPath ?? null,
    findToolchain,
    records,
    missingChanges: build.missingChanges,
    buildRun: build.buildRun,
    whenBuildIdle: build.whenIdle,
    cancelBuild: build.cancel,
    ledger,
  })
  startPackageService(host, { findToolchain, records, missingChanges: build.missingChanges })
  // Uses the same build functions as the menu and the deployment, so a build that is started from
  // the chat can be cancelled there too.
  const chat = startChatService(host, {
    aot,
    projects,
    buildRun: build.buildRun,
    cancelBuild: build.cancel,
    omitPrebuilt,
    reportFileChanges,
    unsavedTexts,
  })
  // Git can change many files at once, so it gets the full rescan `reindexAot` and not the update
  // of single files. Part of its result goes to the service for remotes, and `callGit` to the
  // self-test.
  const { defaultRoot, onWorkTreeChanged, callGit } = startGitService(host, {
    getAotRoot,
    reindexAot,
    reportFileChanges,
    noteDeleted,
    getCurrentWorkspace,
    getActiveModelAnchor,
    onWorkspaceChanged: workspace.onChanged,
    unsavedDocuments,
  })
  startGitRemoteService(host, { defaultRoot, onWorkTreeChanged, getCurrentWorkspace, noteDeleted })
  startOperationsService(host)
  startUpdateService(host, appFolder)
  startWebLinksService(host)
  startReportPreviewService(host)

  // A self-test whose window is closed still runs to its end, where it removes the files that it wrote.
  let selfTestRun = Promise.resolve()
  // On macOS an application usually stays open without windows. Elsewhere it quits after the
  // self-test, or at once when none runs, because the promise is then already resolved. The
  // variable is read when the last window closes, so it holds the run that is started further
  // down.
  shell.onAllWindowsClosed(() => {
    if (process.platform !== 'darwin') selfTestRun.then(shell.quit).catch(reportUnexpected)
  })

  // The self-test is imported only when it is asked for, so a normal start doesn't load it. This
  // part is scheduled before the main window opens and gets a way to tell the splash window from
  // others.
  if (host.selfTest) {
    const { scheduleWorkspaceSelfTest } = await import('./selftest/workspace')
    scheduleWorkspaceSelfTest(host, splash.isSplashWindow)
  }

  splash.showStatus('Preparing workbench…')
  let window: ShellWindow
  try {
    // By now the services above have been started, so the page finds its channels when it loads.
    window = await windows.open()
  } catch (error) {
    // The error is passed on during a self-test, which nobody watches, and when the splash hasn't
    // shown a failure. Otherwise it would go unnoticed.
    if (host.selfTest || !splash.hasFailed()) throw error
    // The splash shows the error, and the application quits when the user dismisses it.
    return console.error(messageOf(error))
  }
  // On macOS the application can be activated while it has no window. This is registered after the
  // first window has opened, so an activation during the start doesn't open a second one.
  shell.onActivated(() => {
    if (shell.windows().length === 0) windows.open().catch(reportUnexpected)
  })

  // Waits for the first index, which the checks build on. If indexing fails, the sequence is
  // skipped and the error reported; the resulting promise still resolves, so closing the window
  // can quit the application.
  if (host.selfTest) {
    const { runSelfTest } = await import('./selftest/sequence')
    selfTestRun = firstIndexRun
      .then(() => runSelfTest({ ...host, aot, bootRoot: metadataRoot, announceIndex, callGit, window }))
      .catch(reportUnexpected)
  }
}

/**
 * Creates the objects that the services share. The order follows their needs: the router needs the
 * wrapped shell, and the status store needs the log and the router.
 */
function createHostContext(
  desktop: DesktopShell,
  settings: SettingsFile,
  openContext: OpenContextStore,
): HostContext {
  const log = createLogFile(desktop.dataFolder)
  const shell = askInContext(desktop, openContext)
  const router = createRouter(shell.windows, openContext, reportUnexpected)
  // The locks and the root switch work only if everyone uses the same instance, so this is called
  // once per application and the result is handed around.
  return {
    shell,
    router,
    log,
    settings,
    openContext,
    status: createStatusStore(log, (snapshot) => router.broadcast('status:update', snapshot)),
    operations: createLroRegistry(openContext),
    rootSwitch: createRootSwitch(),
    changeFiles: createFileChangeLock(),
    useCompiledOutput: createCompiledOutputLock(),
    runTextTask: createTextTaskRunner(),
    selfTest: process.env.XPP_SELFTEST === '1',
  }
}
