/*
 * Keeps the open folder and the recent list in step between the settings, the open context and the
 * pages. Changes made through the service load the settings, save an altered copy and then replace
 * the open context. A new folder is announced by the listener on that context, a change of the
 * list alone by the function that made it. Whether recent items still exist is checked in the
 * background and remembered only in memory.
 */
import { isDeepStrictEqual } from 'node:util'
import { createEmitter } from '@tarn-forge/common/emitter'
import { failedWith } from '@tarn-forge/common/ipc-result'
import type { RecentItem } from '@tarn-forge/common/menus'
import { reportUnexpected } from '@tarn-forge/common/report-unexpected'
import { isGone } from '../disk/is-gone'
import type { Renamed } from '../explorer/channels'
import { pathAfterRename } from '../explorer/renamed-path'
import type { HostContext } from '../host-context'
import type { SettingsEnvelope } from '../settings/envelope'
import type { ShellWindow } from '../shell/desktop-shell'
import type { WorkspaceChange, WorkspaceInfo, WorkspaceRequests } from './channels'
import {
  clearRecentItems,
  clearWorkspaceRoot,
  getWorkspace,
  isRecentKind,
  listRecentItems,
  pushRecentItem,
  renameRecentItems,
  setWorkspaceRoot,
} from './workspace-settings'

/** The open workspace folder and the Open Recent list. Both are stored only in the settings file. */
export interface WorkspaceService {
  getCurrentWorkspace(): WorkspaceInfo
  /** Newest first, without those that were gone at the last check. */
  listRecentItems(): RecentItem[]
  /** A path that is gone stays stored: the branch that has it may be checked out again. */
  checkRecentItems(): Promise<void>
  /** Doesn't check that the folder exists. */
  setWorkspaceFolder(folder: string): WorkspaceChange
  clearWorkspaceFolder(): WorkspaceChange
  addRecentItem(path: string, kind: RecentItem['kind']): WorkspaceChange
  clearAllRecentItems(): WorkspaceChange
  /** Lets the Open Recent list follow a renamed file or folder. */
  followRename(renamed: Renamed): void
  /** Lets the user pick the folder, then opens it. */
  chooseWorkspaceFolder(
    over: ShellWindow,
  ): Promise<Awaited<ReturnType<WorkspaceRequests['workspace:choose']>>>
  /** Called after every change of the folder or the list. */
  onChanged(listener: (info: WorkspaceInfo) => void): () => void
}

export function startWorkspaceService({
  shell,
  router,
  settings,
  openContext,
  selfTest,
}: Pick<HostContext, 'shell' | 'router' | 'settings' | 'openContext' | 'selfTest'>): WorkspaceService {
  const changed = createEmitter<[WorkspaceInfo]>()
  const getCurrentWorkspace = () => openContext.current().workspace
  // Empty until the first check has finished, so until then the list shows all valid stored items.
  let gonePaths: string[] = []
  let runningCheck: Promise<void> | undefined

  async function checkRecentItems() {
    // Takes the stored list, not the filtered one; otherwise a path once found gone would never be
    // checked again.
    const paths = listRecentItems(settings.load()).map(({ path }) => path)
    const areGone = await Promise.all(paths.map(isGone))
    // Both arrays have the same order: paths a, b, c with false, true, false leave b.
    const nowGone = paths.filter((_path, index) => areGone[index])
    // Without this, a page that requests the list on every "workspace:changed" would set off
    // checks and pushes without end.
    if (isDeepStrictEqual(nowGone, gonePaths)) return
    gonePaths = nowGone
    announce(openContext.follow(getCurrentWorkspace))
  }

  function announce(info: WorkspaceInfo) {
    router.broadcast('workspace:changed', info)
    changed.emit(info)
  }

  // Reports a thrown error, such as that for an empty path, as a failed result instead of passing
  // it on.
  function change(operation: (all: SettingsEnvelope) => SettingsEnvelope): WorkspaceChange {
    try {
      const before = openContext.follow(getCurrentWorkspace)
      const changedSettings = operation(settings.load())
      // Saved before the context is replaced, so a failed save leaves the open folder as it was.
      settings.save(changedSettings)
      const workspace = getWorkspace(changedSettings)
      openContext.replace({ workspace })
      // Only the list has changed.
      if (isDeepStrictEqual(workspace, before)) announce(workspace)
      return { ok: true, info: workspace }
    } catch (error) {
      return failedWith(error)
    }
  }

  const service: WorkspaceService = {
    getCurrentWorkspace,
    listRecentItems: () => listRecentItems(settings.load()).filter(({ path }) => !gonePaths.includes(path)),
    // Calls during a check share its promise. It is cleared on failure too, so a later call starts
    // a new check.
    checkRecentItems: () => (runningCheck ??= checkRecentItems().finally(() => (runningCheck = undefined))),
    setWorkspaceFolder: (folder) => change((all) => setWorkspaceRoot(all, folder)),
    clearWorkspaceFolder: () => change(clearWorkspaceRoot),
    addRecentItem: (path, kind) => change((all) => pushRecentItem(all, path, kind)),
    clearAllRecentItems: () => change(clearRecentItems),
    followRename(renamed) {
      const follow = (all: SettingsEnvelope) =>
        renameRecentItems(all, (path) => pathAfterRename(renamed, path))
      // The first call only finds out whether the rename touches the list, so that other renames
      // cause no save and no push. The second works on the settings as `change` loads them, and
      // falls back to them unchanged if nothing has moved.
      if (follow(settings.load())) change((all) => follow(all) ?? all)
    },
    async chooseWorkspaceFolder(over) {
      const title = 'Open Folder (workspace root — the local repo for the solution)'
      // A self-test opens no dialog and gets the same reply as a canceled one.
      const folder = selfTest ? null : await shell.chooseFolder({ title }, over)
      if (!folder) return { ok: false, canceled: true }
      const result = service.setWorkspaceFolder(folder)
      // This channel replies with `root` and `name` directly, where the others nest them in
      // `info`.
      return result.ok ? { ok: true, ...result.info } : result
    },
    onChanged: changed.on,
  }

  router.handle('workspace:get', getCurrentWorkspace)
  router.handle('workspace:set', (_from, folder) =>
    typeof folder === 'string'
      ? service.setWorkspaceFolder(folder)
      : { ok: false, error: 'workspace:set needs a path string' },
  )
  router.handle('workspace:clear', service.clearWorkspaceFolder)
  router.handle('workspace:choose', service.chooseWorkspaceFolder)
  router.handle('workspace:listRecent', () => {
    // Not awaited: the reply uses the result of the last finished check, and a differing result is
    // pushed later.
    service.checkRecentItems().catch(reportUnexpected)
    return service.listRecentItems()
  })
  router.handle('workspace:addRecent', (_from, path, kind) =>
    typeof path === 'string' && isRecentKind(kind)
      ? service.addRecentItem(path, kind)
      : { ok: false, error: 'workspace:addRecent needs (path: string, kind: folder|file)' },
  )
  router.handle('workspace:clearRecent', service.clearAllRecentItems)

  // The folder can also be changed in the settings.
  openContext.onReplaced(({ workspace }, before) => {
    // The context is also replaced with the folder unchanged, which must not be announced here.
    if (!isDeepStrictEqual(workspace, before.workspace)) announce(workspace)
  })
  return service
}
