import type { IpcResult } from '@tarn-forge/common/ipc-result'

export interface ProjectSummary {
  name: string
  /** Of the project file, relative to the workspace folder, with "/"; it names the project in every request. */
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
  /** The active project unless given. */
  relPath?: string
  name: string
  /** Elements of different types share names; without it the first one that the index lists counts. */
  axType?: string
  /** A folder of the project, not of the disk. */
  folder?: string
}

export interface ProjectsRequests {
  'projects:state': () => IpcResult<ProjectsState>
  /** `already` when the project has the element. */
  'projects:addElement': (request: ElementAddRequest) => IpcResult
}
export interface ProjectsPushes {
  'projects:changed': (change: { kind: string }) => void
}
