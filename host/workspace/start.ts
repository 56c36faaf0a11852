import { createEmitter } from '@tarn-forge/common/emitter'
import { failedWith } from '@tarn-forge/common/ipc-result'
import type { RecentItem } from '@tarn-forge/common/menus'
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
  setWorkspaceRoot,
} from './workspace-settings'

/** The open workspace folder and the Open Recent list. Both are stored only in the settings file. */
export interface WorkspaceService {
  getCurrentWorkspace(): WorkspaceInfo
  /** Newest first. */
  listRecentItems(): RecentItem[]
  /** Doesn't check that the folder exists. */
  setWorkspaceFolder(folder: string): WorkspaceChange
  clearWorkspaceFolder(): WorkspaceChange
  addRecentItem(path: string, kind: RecentItem['kind']): WorkspaceChange
  clearAllRecentItems(): WorkspaceChange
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
  selfTest,
}: Pick<HostContext, 'shell' | 'router' | 'settings' | 'selfTest'>): WorkspaceService {
  const changed = createEmitter<[WorkspaceInfo]>()
  const getCurrentWorkspace = () => getWorkspace(settings.load())
  let announced = getCurrentWorkspace()

  function announce() {
    announced = getCurrentWorkspace()
    router.broadcast('workspace:changed', announced)
    changed.emit(announced)
    return announced
  }

  function change(operation: (all: SettingsEnvelope) => SettingsEnvelope): WorkspaceChange {
    try {
      settings.save(operation(settings.load()))
      return { ok: true, info: announce() }
    } catch (error) {
      return failedWith(error)
    }
  }

  const service: WorkspaceService = {
    getCurrentWorkspace,
    listRecentItems: () => listRecentItems(settings.load()),
    setWorkspaceFolder: (folder) => change((all) => setWorkspaceRoot(all, folder)),
    clearWorkspaceFolder: () => change(clearWorkspaceRoot),
    addRecentItem: (path, kind) => change((all) => pushRecentItem(all, path, kind)),
    clearAllRecentItems: () => change(clearRecentItems),
    async chooseWorkspaceFolder(over) {
      const title = 'Open Folder (workspace root — the local repo for the solution)'
      const folder = selfTest ? null : await shell.chooseFolder({ title }, over)
      if (!folder) return { ok: false, canceled: true }
      const result = service.setWorkspaceFolder(folder)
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
  router.handle('workspace:listRecent', service.listRecentItems)
  router.handle('workspace:addRecent', (_from, path, kind) =>
    typeof path === 'string' && isRecentKind(kind)
      ? service.addRecentItem(path, kind)
      : { ok: false, error: 'workspace:addRecent needs (path: string, kind: folder|file)' },
  )
  router.handle('workspace:clearRecent', service.clearAllRecentItems)

  // The folder can also be changed in the settings. A view that kept showing the old one would act on
  // files of the same name in the new one.
  settings.onChanged(() => {
    if (getCurrentWorkspace().root !== announced.root) announce()
  })
  return service
}
