import { realpath } from 'node:fs/promises'
import { reportUnexpected } from '@tarn-forge/common/report-unexpected'
import { fieldsOf, optionalString } from '@tarn-forge/common/type-guards'
import { appFolder } from '../app-folder'
import { requireString } from '../bridge/arguments'
import { relativeToMetadataRoot } from '../disk/inside'
import type { ReportFileChanges } from '../explorer/report-file-changes'
import type { HostContext } from '../host-context'
import { textSetting } from '../settings/envelope'
import { findRepo } from './find-repo'
import type { GitAuthor } from './git-protocol'
import { createGitService } from './git-service'
import { createGitWorkerClient } from './git-worker-client'
import { createRepositoryWatcher } from './watch-repositories'

interface Dependencies {
  /** "" while there is no metadata root. */
  getAotRoot(): string
  reindexAot(): Promise<unknown>
  reportFileChanges: ReportFileChanges
  getCurrentWorkspace(): { root: string | null }
  onWorkspaceChanged(listener: () => void): void
}

/** Serves local source control, and returns what the remote half and the self-test share with it. */
export function startGitService(
  { shell, router, settings, rootSwitch }: Pick<HostContext, 'shell' | 'router' | 'settings' | 'rootSwitch'>,
  { getAotRoot, reindexAot, reportFileChanges, getCurrentWorkspace, onWorkspaceChanged }: Dependencies,
) {
  const worker = createGitWorkerClient()
  shell.onWillQuit(() => void worker.stop().catch(reportUnexpected))
  const git = createGitService(worker.request, authorFromSettings)
  const defaultRoot = () => getAotRoot() || appFolder
  const rootOf = (request: unknown) => text(fieldsOf(request).root).trim() || defaultRoot()

  const repositories = createRepositoryWatcher(({ isHead }) => {
    router.broadcast('git:changed')
    // The files are watched, too, but not those outside the metadata root and the workspace folder.
    if (isHead) reportFileChanges()
  })
  const watchRepositories = () =>
    repositories.watch([defaultRoot(), getCurrentWorkspace().root].filter((folder) => folder !== null))
  watchRepositories()
  rootSwitch.addStep(watchRepositories)
  onWorkspaceChanged(watchRepositories)
  shell.onWillQuit(() => repositories.watch([]))

  router.handle('git:status', (_from, request) => git.gitStatus(rootOf(request)))
  router.handle('git:branch', (_from, request) => git.gitBranches(rootOf(request)))
  router.handle('git:log', (_from, request) => git.gitLog(rootOf(request)))
  router.handle('git:commit', (_from, request) =>
    shell.finishBeforeQuit(
      'committing',
      git.gitCommitStaged(text(fieldsOf(request).message), rootOf(request)),
    ),
  )
  router.handle('git:stage', (_from, request) => {
    const { all, paths = [] } = fieldsOf(request)
    const staged = all === true ? git.gitStageAll(rootOf(request)) : git.gitStage(paths, rootOf(request))
    return shell.finishBeforeQuit('staging changes', staged)
  })
  router.handle('git:unstage', (_from, request) => {
    const { all, paths = [] } = fieldsOf(request)
    const unstaged =
      all === true ? git.gitUnstageAll(rootOf(request)) : git.gitUnstage(paths, rootOf(request))
    return shell.finishBeforeQuit('unstaging changes', unstaged)
  })
  router.handle('git:discard', (_from, request) =>
    shell
      .finishBeforeQuit('discarding changes', git.gitDiscard(fieldsOf(request).paths ?? [], rootOf(request)))
      .finally(onWorkTreeChanged),
  )
  router.handle('git:checkout', (_from, request) => {
    const { name, create } = fieldsOf(request)
    const switched = git.gitCheckout(text(name), create === true, rootOf(request))
    return shell.finishBeforeQuit(`switching to ${text(name)}`, switched).finally(onWorkTreeChanged)
  })
  router.handle('git:delete-branch', (_from, request) =>
    git.gitDeleteBranch(text(fieldsOf(request).name), rootOf(request)),
  )
  router.handle('git:init', (_from, request) => {
    const { root, seedGitignore, initialCommit } = fieldsOf(request)
    const options = { seedGitignore: seedGitignore !== false, initialCommit: initialCommit !== false }
    const created = git.initRepo(text(root), options, getAotRoot())
    return shell.finishBeforeQuit('creating a repository', created).finally(watchRepositories)
  })
  router.handle('git:metadata-path', async (_from, path) => {
    const relPath = await relativeToMetadataRoot(getAotRoot(), requireString(path, 'expected a path as text'))
    return relPath?.replaceAll('\\', '/') ?? null
  })
  router.handle('git:shares-metadata-repo', async (_from, folder) => {
    const folders = [requireString(folder, 'expected a folder as text'), defaultRoot()]
    const [own, metadata] = await Promise.all(
      folders.map((path) => realpath(path).then(findRepo, () => null)),
    )
    return own === metadata
  })

  return { defaultRoot, onWorkTreeChanged, callGit: worker.request }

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
