// Local git is libgit2 through `es-git`, which only `worker/` imports. It runs in a process of its own, one request at
// a time, so a crash fails one request. If the host is killed, that process finishes its change. If the process itself
// is killed, a branch switch is undone (`undoable-switch.ts`) and a discard is completed.
//
// Where libgit2 differs from git, the worker has code of its own. The system's git makes the switches that involve
// submodules, sparse checkouts or filters (`system-git.ts`). `index-file.ts` stages versions that are not in the working
// tree, and `write-commit.ts` records the user's time zone. On Windows without a configuration of git, `line-ends.ts`
// recognises files that Visual Studio's own git has converted to CRLF.
//
// Before a resolved file is staged, `check-resolution.ts` compares it with both sides of the merge.
// `watch-repositories.ts` reports the git commands of other programs, such as those in a terminal.
import { join } from 'node:path'
import { createLatest } from '@tarn-forge/common/latest'
import { reportUnexpected } from '@tarn-forge/common/report-unexpected'
import { fieldsOf, isStringArray, optionalString } from '@tarn-forge/common/type-guards'
import type { ActiveModelAnchor } from '../active-model/channels'
import { requireString } from '../bridge/arguments'
import { relativeToMetadataRoot } from '../disk/inside'
import type { ReportFileChanges } from '../explorer/report-file-changes'
import type { HostContext } from '../host-context'
import { findPackageOf } from '../models/descriptors'
import { textSetting } from '../settings/envelope'
import { findRepo, forgetFoundRepos } from './find-repo'
import { findUnsaved } from './find-unsaved'
import type { GitAuthor } from './git-protocol'
import { createGitService } from './git-service'
import { createGitWorkerClient } from './git-worker-client'
import { checkRepoPaths } from './repo-paths'
import { findShownRepository } from './shown-repository'
import { createRepositoryWatcher } from './watch-repositories'

interface Dependencies {
  /** "" while there is no metadata root. */
  getAotRoot(): string
  reindexAot(): Promise<unknown>
  reportFileChanges: ReportFileChanges
  /** Called with the files that a discard or a branch switch has deleted. */
  noteDeleted(paths: string[]): void
  getCurrentWorkspace(): { root: string | null }
  getActiveModelAnchor(): Promise<ActiveModelAnchor>
  onWorkspaceChanged(listener: () => void): void
  /** The URIs of the documents that have unsaved changes in any window. */
  unsavedDocuments(): Promise<string[]>
}

/** Serves local source control, and returns what the remote half and the self-test share with it. */
export function startGitService(
  {
    shell,
    router,
    settings,
    changeFiles,
    rootSwitch,
  }: Pick<HostContext, 'shell' | 'router' | 'settings' | 'changeFiles' | 'rootSwitch'>,
  {
    getAotRoot,
    reindexAot,
    reportFileChanges,
    noteDeleted,
    getCurrentWorkspace,
    getActiveModelAnchor,
    onWorkspaceChanged,
    unsavedDocuments,
  }: Dependencies,
) {
  const worker = createGitWorkerClient()
  shell.onWillQuit(() => void worker.stop().catch(reportUnexpected))
  const git = createGitService(worker.request, authorFromSettings, noteDeleted)
  const shownRepository = () => findShownRepository(getCurrentWorkspace().root, getAotRoot())
  /** Returns "" if there is no repository to show. */
  const defaultRoot = async () => (await shownRepository())?.root ?? ''
  const rootOf = async (request: unknown) => text(fieldsOf(request).root).trim() || defaultRoot()

  const repositories = createRepositoryWatcher(({ isHead }) => {
    router.broadcast('git:changed')
    // The files are watched, too, but not those outside the metadata root and the workspace folder.
    if (isHead) reportFileChanges()
  })
  const latestWatch = createLatest()
  let watchedRoot = ''
  const watchRepositories = async () => {
    const isCurrent = latestWatch.begin()
    const shown = await defaultRoot()
    if (!isCurrent()) return
    watchedRoot = shown
    // The others may get a repository.
    repositories
      .watch([shown, getAotRoot(), getCurrentWorkspace().root ?? ''].filter(Boolean))
      .catch(reportUnexpected)
  }
  // A slow drive must not delay a switch of the metadata root.
  const updateWatches = () => void watchRepositories().catch(reportUnexpected)
  updateWatches()
  rootSwitch.addStep(updateWatches)
  onWorkspaceChanged(updateWatches)
  shell.onWillQuit(() => {
    latestWatch.begin()
    void repositories.watch([])
  })

  router.handle('git:status', async (_from, request) => git.gitStatus(await rootOf(request)))
  router.handle('git:branch', async (_from, request) => git.gitBranches(await rootOf(request)))
  router.handle('git:log', async (_from, request) => git.gitLog(await rootOf(request)))
  router.handle('git:commit', async (_from, request) => {
    const { message, branch } = fieldsOf(request)
    const expected = branch === null ? null : optionalString(branch)
    const committed = git.gitCommitStaged(text(message), await rootOf(request), expected)
    return shell.finishBeforeQuit('committing', committed)
  })
  router.handle('git:stage', async (_from, request) => {
    const { all, paths = [], dropped } = fieldsOf(request)
    const root = await rootOf(request)
    const staged =
      all === true
        ? git.gitStageAll(root)
        : git.gitStage(paths, root, isStringArray(dropped) ? dropped : undefined)
    return shell.finishBeforeQuit('staging changes', staged)
  })
  router.handle('git:unstage', async (_from, request) => {
    const { all, paths = [] } = fieldsOf(request)
    const unstaged =
      all === true ? git.gitUnstageAll(await rootOf(request)) : git.gitUnstage(paths, await rootOf(request))
    return shell.finishBeforeQuit('unstaging changes', unstaged)
  })
  router.handle('git:modified', async (_from, request) =>
    git.gitModified(fieldsOf(request).paths, await rootOf(request)),
  )
  router.handle('git:discard', (_from, request) => {
    const { paths = [], modified } = fieldsOf(request)
    // A save that follows this request waits for it, and then finds its file changed.
    const discarded = changeFiles(async () =>
      git.gitDiscard(paths, await rootOf(request), Array.isArray(modified) ? modified : undefined),
    )
    return shell.finishBeforeQuit('discarding changes', discarded).finally(onWorkTreeChanged)
  })
  router.handle('git:checkout', (_from, request) => {
    const { name, create } = fieldsOf(request)
    const switched = changeFiles(async () =>
      git.gitCheckout(text(name), create === true, await rootOf(request)),
    )
    return shell.finishBeforeQuit(`switching to ${text(name)}`, switched).finally(onWorkTreeChanged)
  })
  router.handle('git:delete-branch', async (_from, request) => {
    const { name, tip } = fieldsOf(request)
    return git.gitDeleteBranch(text(name), await rootOf(request), optionalString(tip))
  })
  router.handle('git:unshared-commits', async (_from, request) =>
    git.gitUnsharedCommits(await rootOf(request), optionalString(fieldsOf(request).name)),
  )
  router.handle('git:init', (_from, request) => {
    const { root, seedGitignore, initialCommit } = fieldsOf(request)
    const options = { seedGitignore: seedGitignore !== false, initialCommit: initialCommit !== false }
    const created = git.initRepo(text(root), options, getAotRoot())
    return shell.finishBeforeQuit('creating a repository', created).finally(() => {
      forgetFoundRepos()
      return watchRepositories()
    })
  })
  router.handle('git:init-preview', (_from, request) =>
    git.previewInit(text(fieldsOf(request).root), getAotRoot()),
  )
  router.handle('git:unsaved', async (_from, request) => {
    const paths = checkRepoPaths(fieldsOf(request).paths)
    return findUnsaved(paths, await rootOf(request), await unsavedDocuments())
  })
  router.handle('git:metadata-path', async (_from, path) => {
    const relPath = await relativeToMetadataRoot(getAotRoot(), requireString(path, 'expected a path as text'))
    return relPath?.replaceAll('\\', '/') ?? null
  })
  router.handle('git:repository', async () => {
    const shown = await shownRepository()
    // Linking a package can change it.
    if ((shown?.root ?? '') !== watchedRoot) await watchRepositories()
    return shown && { ...shown, unversionedModel: await findUnversionedModel() }
  })

  return { defaultRoot, onWorkTreeChanged, callGit: worker.request }

  /** New models are created in the metadata folder, which is often outside the repositories of the linked packages. */
  async function findUnversionedModel(): Promise<string | null> {
    const root = getAotRoot()
    const { activeModel } = await getActiveModelAnchor()
    const packageFolder = activeModel && root ? await findPackageOf(root, activeModel) : null
    return packageFolder && !(await findRepo(join(root, packageFolder))) ? activeModel : null
  }

  /** Makes open documents, the explorer and the index follow the files. A failed operation may have changed some. */
  function onWorkTreeChanged() {
    reportFileChanges()
    if (getAotRoot()) reindexAot().catch(reportUnexpected)
  }

  function authorFromSettings(): GitAuthor {
    const stored = settings.load()
    return {
      name: textSetting(stored, 'gitAuthorName')?.trim(),
      email: textSetting(stored, 'gitAuthorEmail')?.trim(),
    }
  }
}

const text = (value: unknown) => optionalString(value) ?? ''
