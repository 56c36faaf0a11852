import type { ErrorResult } from '@tarn-forge/common/ipc-result'
import type { RecentItem } from '@tarn-forge/common/menus'

/** The folder opened as the solution's local repository; both null while none is open. */
export interface WorkspaceInfo {
  root: string | null
  name: string | null
}

export type WorkspaceChange = ErrorResult<{ info: WorkspaceInfo }>

export interface WorkspaceRequests {
  'workspace:get': () => WorkspaceInfo
  'workspace:set': (folder: string) => WorkspaceChange
  'workspace:clear': () => WorkspaceChange
  /** Lets the user pick the folder. */
  'workspace:choose': () => ErrorResult<WorkspaceInfo> | { ok: false; canceled: true; error?: undefined }
  /** Newest first. Then checks which of them are gone, and pushes "workspace:changed" if the list is another by now. */
  'workspace:listRecent': () => RecentItem[]
  'workspace:clearRecent': () => WorkspaceChange
  'workspace:addRecent': (path: string, kind: RecentItem['kind']) => WorkspaceChange
}
export interface WorkspacePushes {
  'workspace:changed': (info: WorkspaceInfo) => void
}
