/*
 * Types the two probes that set and clear the workspace folder. Both records combine window
 * titles, the `WorkspaceInfo` that was read back, and a list of events.
 */
import type { RecentItem } from '@tarn-forge/common/menus'
import type { WorkspaceInfo } from '../../workspace/channels'

export interface WorkspaceProbes {
  workspaceSet(folder: string): WorkspaceSetRecord
  /** Closes the folder and empties the Open Recent list. */
  workspaceClear(): WorkspaceClearRecord
}

export interface WorkspaceSetRecord {
  titleBefore: string
  setInfo: WorkspaceInfo | null
  getInfo: WorkspaceInfo
  titleAfterSet: string
  recents: RecentItem[]
  events: WorkspaceInfo[]
}

export interface WorkspaceClearRecord {
  titleAfterClear: string
  getInfo: WorkspaceInfo
  events: WorkspaceInfo[]
}
