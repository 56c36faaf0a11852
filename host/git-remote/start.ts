// Remote operations run the system's git, one at a time for each repository. Each is tied to the repository and the
// branch that the user saw, and so are its outcome and its questions in the panel (`src/scm/shown-root.ts`).
//
// A received repository can have settings that run programs, or that send the user's password to another server.
// Operations that they would affect are refused (`own-settings.ts`), and auto-fetch contacts only remotes that the user
// has used.
import { resolve } from 'node:path'
import { shareNextRun } from '@tarn-forge/common/task-queue'
import { fieldsOf, isNonEmptyString, optionalString } from '@tarn-forge/common/type-guards'
import { isRealPathInside } from '../disk/inside'
import type { HostContext } from '../host-context'
import { startAutoFetch } from './auto-fetch'
import type { GitRemoteEvent, RemoteDoneType, RemoteOpResult, RemoteSyncResult } from './channels'
import { resolveGitExe } from './git-process'
import { createRemoteOps, emptyState, type RemoteOps, refusal } from './remote-ops'
import { createUsedRemotes } from './used-remotes'

interface Dependencies {
  /** A folder of the repository to work on, or "" without one. */
  defaultRoot(): Promise<string>
  getCurrentWorkspace(): { root: string | null }
  onWorkTreeChanged(): void
  /** Called with the files that a pull has deleted. */
  noteDeleted(paths: string[]): void
}

export function startGitRemoteService(
  host: Pick<HostContext, 'shell' | 'router' | 'changeFiles'>,
  { defaultRoot, getCurrentWorkspace, onWorkTreeChanged, noteDeleted }: Dependencies,
): void {
  const { shell, router } = host
  let gitExe: string | null | undefined
  let isQuitting = false
  shell.onWillQuit(() => {
    isQuitting = true
  })
  const emit = (event: GitRemoteEvent) => router.broadcast('gitremote:event', event)
  const usedRemotes = createUsedRemotes(shell.dataFolder)
  const autoFetch = startAutoFetch(shell.dataFolder, async () => {
    const result = await createRemoteOps(locateGit(), { usedRemotes }).fetchUsedRemotes(await defaultRoot())
    if (result) emit({ type: 'auto-fetched', ok: result.ok, at: new Date().toISOString() })
  })

  // Every view of every window asks after each change of a file, and reading the state starts several processes.
  const readState = shareNextRun(async () => createRemoteOps(locateGit()).remoteState(await defaultRoot()))
  router.handle('gitremote:state', () => readState())
  router.handle('gitremote:fetch', (_from, request) =>
    withEvents('fetched', request, async (ops) => ops.fetch(await defaultRoot())),
  )
  router.handle('gitremote:pull', (_from, request) =>
    withEvents('pulled', request, async (ops) => ops.pull(await defaultRoot())),
  )
  router.handle('gitremote:push', (_from, request) =>
    withEvents('pushed', request, async (ops) => ops.push(await defaultRoot())),
  )
  router.handle('gitremote:publish', (_from, request) =>
    withEvents('published', request, (ops) => publish(ops, fieldsOf(request).root)),
  )
  router.handle('gitremote:sync', (_from, request) =>
    withEvents('synced', request, async (ops) => ops.sync(await defaultRoot())),
  )
  router.handle('gitremote:prefs', autoFetch.load)
  router.handle('gitremote:setAutoFetch', async (_from, enabled) => {
    const prefs = await autoFetch.save({ autoFetch: enabled === true })
    emit({ type: 'prefs', ...prefs })
    return prefs
  })

  function locateGit() {
    if (gitExe === undefined) gitExe = resolveGitExe()
    return gitExe
  }

  /** Git changes the files one by one, so it must not be killed meanwhile. */
  function changeFiles<T>(pull: (onFilesChanged: () => void) => Promise<T>): Promise<T> {
    // The process exits before the result matters.
    if (isQuitting) return new Promise(() => {})
    let pulling: Promise<T>
    const pulled = host
      .changeFiles(
        () =>
          new Promise<void>((onFilesChanged) => {
            pulling = pull(onFilesChanged)
            pulling.then(() => onFilesChanged(), onFilesChanged)
          }),
      )
      .finally(onWorkTreeChanged)
      .then(() => pulling)
    return shell.finishBeforeQuit('pulling', pulled)
  }

  async function withEvents<T extends RemoteOpResult | RemoteSyncResult>(
    type: RemoteDoneType,
    request: unknown,
    work: (ops: RemoteOps) => Promise<T>,
  ) {
    const { shown, branch } = fieldsOf(request)
    const ops = createRemoteOps(locateGit(), {
      onProgress: (op, text, root) => emit({ type: 'progress', root, op, text }),
      usedRemotes,
      expectedRoot: optionalString(shown),
      expectedBranch: branch === null ? null : optionalString(branch),
      changeFiles,
      onFilesRemoved: noteDeleted,
    })
    const result = await work(ops)
    emit({ type, root: result.state.root, ok: result.ok })
    return result
  }

  async function publish(ops: RemoteOps, root: unknown) {
    if (root === undefined || root === null) return ops.publish(await defaultRoot())
    const workspace = getCurrentWorkspace().root
    if (workspace && isNonEmptyString(root)) {
      const folder = resolve(workspace, root)
      if (await isRealPathInside(workspace, folder).catch(() => false)) return ops.publish(folder)
    }
    return refusal('publish', 'error', `${root} is not inside the workspace folder`, emptyState(String(root)))
  }
}
