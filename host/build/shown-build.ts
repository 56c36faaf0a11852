import { setTimeout as delay } from 'node:timers/promises'
import { reportUnexpected } from '@tarn-forge/common/report-unexpected'
import { shareNextRun } from '@tarn-forge/common/task-queue'
import { isSamePath } from '../disk/inside'
import type { FileChanges } from '../explorer/report-file-changes'
import type { HostContext } from '../host-context'
import type { ShellWindow } from '../shell/desktop-shell'
import type { CompileSummary } from '../status/channels'
import type { BuildState } from './channels'
import { createLatestFindings } from './latest-findings'

interface Dependencies extends Pick<HostContext, 'router' | 'openContext' | 'status' | 'runTextTask'> {
  getAotRoot(): string
  getState(): BuildState
}

/** Save All writes one file after another, and the pages draw their lists again after every push. */
const GATHER_MS = 250

/**
 * Shows the builds in every window: their state, their result in the status bar, and the findings of every package's
 * last build, which follow the files.
 */
export function createShownBuild({
  router,
  openContext,
  status,
  runTextTask,
  getAotRoot,
  getState,
}: Dependencies) {
  const openRoot = () => openContext.follow(getAotRoot)
  let builtFolder = ''
  let builtEnvironment = ''
  /** The window that started the running build, or the last one. */
  let starter: ShellWindow | undefined
  const latestFindings = createLatestFindings(runTextTask)
  const isOtherFolderOpen = () => builtFolder !== '' && !isSamePath(builtFolder, openRoot())
  const refreshFindings = shareNextRun(async () => showFindingsIn(await latestFindings.refresh(openRoot())))
  /** What has changed since the last run of `refreshChanged`. */
  let changedPaths: string[] = []
  const refreshChanged = shareNextRun(async () => {
    await delay(GATHER_MS)
    const paths = changedPaths
    changedPaths = []
    showFindingsIn(await latestFindings.refresh(openRoot(), paths))
  })

  // The services take a while to follow, and the pages must not show the former folder's findings until then.
  openContext.onReplaced((now, before) => {
    if (!builtFolder || now.metadata.root === before.metadata.root) return
    showProgress(getState())
    hideResultOfOtherFolder()
    broadcastState(withFindings(getState()))
    // The files in the folder weren't followed while another one was open.
    void refreshFindings().catch(reportUnexpected)
  })

  return {
    latestFindings,
    withFindings,

    /** Call this with every new state, in the context of the build. */
    showState(state: BuildState) {
      starter = router.requester()
      // A build keeps its folder when another is opened.
      builtFolder = getAotRoot()
      builtEnvironment = openContext.current().environment.name
      // The lists can be many megabytes, and the pages still show them.
      broadcastState(state.building && !isOtherFolderOpen() ? state : withFindings(state))
      showProgress(state)
    },

    showResult(result: CompileSummary) {
      status.compileFinished(result)
      hideResultOfOtherFolder()
    },

    /** Call this after files have changed, whoever has changed them. */
    async followFiles(changes?: FileChanges) {
      if (!changes) return refreshFindings()
      const { changed = [], removed = [], renamed } = changes
      if (renamed) showFindingsIn(await latestFindings.rename(renamed.from, renamed.to))
      changedPaths.push(...changed, ...removed, ...(renamed ? [renamed.from, renamed.to] : []))
      await refreshChanged()
    },
  }

  /**
   * Adds the findings of every package's last build in the open metadata folder, but none of another folder, whose files
   * can have the same names.
   */
  function withFindings(state: BuildState): BuildState {
    return { ...state, ...latestFindings.in(openRoot()), ...(isOtherFolderOpen() && { builtFolder }) }
  }

  /** Names the environment while another one is open, which can have a package of the same name. */
  function showProgress({ building, module }: BuildState) {
    const shown = status.snapshot().compile.building
    const name = module && isOtherFolderOpen() ? `${module} (${builtEnvironment})` : module
    if (building && name && name !== shown) status.compileBuilding(name)
    // Without a compiler, a build ends without calling `showResult`.
    else if (!building && shown) status.compileFinished(null)
  }

  /** The status bar names only the package, and the open folder can have one of the same name. */
  function hideResultOfOtherFolder() {
    const { building, lastCompile } = status.snapshot().compile
    if (!building && lastCompile && !isSamePath(builtFolder, openRoot())) status.compileFinished(null)
  }

  function showFindingsIn(changedFiles: string[]) {
    if (changedFiles.length === 0) return
    router.broadcast('build:findings', {
      files: changedFiles,
      ...latestFindings.in(openRoot(), new Set(changedFiles)),
    })
  }

  function broadcastState(state: BuildState) {
    if (!starter?.isOpen) return router.broadcast('build:state', state)
    router.push(starter, 'build:state', state)
    router.pushToOthers(starter, 'build:state', { ...state, isOtherWindow: true })
  }
}
