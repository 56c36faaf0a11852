import type { IpcResult } from '@tarn-forge/common/ipc-result'

export interface ProjectSummary {
  name: string
  /** The project file's path, relative to the workspace folder, with "/". It identifies the project in requests. */
  relPath: string
  /** "" when the file names none. */
  model: string
  elementCount: number
}

interface ProjectsState {
  /** Null while no workspace folder is open; there are no projects then. */
  workspaceRoot: string | null
  projects: ProjectSummary[]
  active: Pick<ProjectSummary, 'name' | 'relPath' | 'model'> | null
}

interface ElementAddRequest {
  /** Defaults to the active project. */
  relPath?: string
  name: string
  /** Elements of different types can share a name; without a type, the first match in the index is used. */
  axType?: string
  /** A virtual folder inside the project, not a folder on disk. */
  folder?: string
}

export interface ProjectsRequests {
  'projects:state': () => IpcResult<ProjectsState>
  /** `already` is set when the project contains the element. */
  'projects:addElement': (request: ElementAddRequest) => IpcResult
}
export interface ProjectsPushes {
  'projects:changed': (change: { kind: string }) => void
}
