import type { IpcResult, Result } from '@tarn-forge/common/ipc-result'
import type { ProjectElementRef, StartupObjectType } from '@tarn-forge/common/project-rules'

export type { ProjectElementRef }

interface ProjectIdentity {
  /** The file name without ".rnrproj". */
  name: string
  /** The project file's path, relative to the workspace folder, with "/". It identifies the project in requests. */
  relPath: string
  /** "" when the file names none. */
  model: string
}

export interface ProjectSummary extends ProjectIdentity {
  elementCount: number
}

/** The properties that the user can edit. */
interface ProjectSettings {
  startupObjectType: StartupObjectType
  startupObject: string
  company: string
  partition: string
  syncDbOnBuild: boolean
}

/** Omitted fields are left alone, except that the two startup fields are always set together. */
export type ProjectPropertiesPatch = Partial<
  Omit<ProjectSettings, 'startupObjectType'> & { startupObjectType: string }
>

export interface ProjectElementNode extends ProjectElementRef {
  /** Relative to the metadata root; null if the index doesn't have the element. */
  filePath: string | null
  startupEligible: boolean
}

export interface ActiveProjectDetail extends ProjectIdentity, ProjectSettings {
  publisher: string | null
  layer: string | null
  rootElements: ProjectElementNode[]
  folders: { path: string; elements: ProjectElementNode[] }[]
  /** The number of nodes without a file path. */
  unresolved: number
  indexReady: boolean
  /** The folder of the model's elements, with links resolved; null if none of them has a file path. */
  modelFolder: string | null
  /** Whether the open metadata folder doesn't have the project's model: it can belong to another environment. */
  isModelMissing: boolean
  /**
   * Set if the project's own copy of the model isn't the open one, whose folder is `open`; without one, that is the
   * metadata folder.
   */
  otherModelCopy: { own: string; open: string } | null
  /** Visual Studio lists elements in the file that are not among these. */
  hasContentReferences: boolean
}

/** The active project for other services of the host, read from its file at the time of the call. */
export interface ActiveProjectContext extends ProjectIdentity, ProjectSettings {
  absPath: string
  elements: ProjectElementRef[]
}

export interface ProjectsState {
  ok: true
  /** Null while no workspace folder is open; there are no projects then. */
  workspaceRoot: string | null
  projects: ProjectSummary[]
  active: ActiveProjectDetail | null
  /** The stored path of the active project, if its file can't be read. */
  activeMissing?: string
  /** Set if the workspace has too many folders to search them all for projects. */
  isCutOff?: boolean
}

export interface ProjectModelList {
  ok: boolean
  models: string[]
  source: 'index' | 'disk' | 'none'
  /** Set when `ok` is false. */
  reason?: string
}

export interface ProjectCreateRequest {
  name: string
  model: string
}

export interface ProjectCreateAtRequest extends ProjectCreateRequest {
  /** The folder in which the project's own folder is created. */
  location: string
  /** Whether to create the folder for chat sessions and artifacts. Defaults to true. */
  seedAi?: boolean
}

export interface ElementToAdd {
  name: string
  /** Elements of different types can share a name; without a type, the first match in the index is used. */
  axType?: string
  /** A logical folder inside the project, not a folder on disk. */
  folder?: string
}

export interface ElementAddRequest extends ElementToAdd {
  /** Defaults to the active project. */
  relPath?: string
}

/** "not-indexed" means that the index doesn't contain the element, which may change if the file is new. */
export type ElementAddResult = IpcResult<unknown, 'not-indexed'>

export interface ElementBatchAddRequest {
  /** Defaults to the active project. */
  relPath?: string
  elements: ElementToAdd[]
}

export type ElementBatchAddResult = Result<{
  added: number
  already: number
  failed: { name: string; reason: string }[]
}>

/** The view's state for one project. The file can be edited by hand, so its members are unchecked. */
export interface ProjectUiState {
  /** "folder", "type", "location" or "kind". */
  grouping?: unknown
  [member: string]: unknown
}

export interface ElementDeleteRequest {
  /** The project in whose view the request was made. It has no effect: all projects are updated. */
  relPath?: string
  name: string
  axType: string
  /** Several models can have an element of this type and name. Without a model, such elements are refused. */
  model?: string
}

export interface ElementRenameRequest extends ElementDeleteRequest {
  newName: string
}

export type ElementOpResult = Result<
  {
    /** After a rename: the new file, relative to the metadata root, with "/". */
    newPath?: string
    /** After a rename, a clause about the elements that still use the old name; absent if none does. */
    oldNameUses?: string
    trashed?: true
    /** The number of project references that were renamed or removed. */
    refsUpdated: number
    /** The names of the project files in which Visual Studio's own reference keeps the old name. */
    unchangedIn?: string[]
    /** The names of the project files with merge conflicts, which still have the old reference. */
    unmerged?: string[]
    /** The names of the project files that could not be written, and still have the old reference. */
    notWritten?: string[]
  },
  { unsupported?: true }
>

export interface ArtifactWriteRequest {
  /** A title, from which the file name is derived. */
  name?: string
  content: string
}

export interface ProjectArtifact {
  /** The file name. */
  name: string
  /** Relative to the project's folder (not the workspace folder), with "/". */
  relPath: string
}

export interface ProjectsChangedEvent {
  kind:
    | 'create'
    | 'activate'
    | 'close'
    | 'delete'
    | 'properties'
    | 'element-add'
    | 'element-remove'
    | 'folder-rename'
    | 'folder-delete'
    | 'artifact'
    | 'element-rename'
    | 'element-delete'
    /** Project files have, or may have, changed on disk. */
    | 'file'
}

/** The user declined a confirmation. */
export type Declined = { ok: false; reason: 'canceled'; canceled: true }

/** `adopted` is true if the project's folder has become the workspace folder. */
export type ProjectCreateAtResult = IpcResult<{ path: string; adopted: boolean }>
export type ProjectOpenResult = IpcResult<{ adopted: boolean }> | Declined

export interface ProjectsRequests {
  'projects:state': () => ProjectsState
  'projects:listModels': () => ProjectModelList
  'projects:create': (request: ProjectCreateRequest) => IpcResult
  'projects:createAt': (request: ProjectCreateAtRequest) => ProjectCreateAtResult
  /** Returns a folder outside the metadata root, which may not exist yet. */
  'projects:proposeLocation': () => string
  'projects:chooseLocation': () => IpcResult<{ path: string }>
  /** Null closes the active project. */
  'projects:setActive': (relPath: string | null) => IpcResult
  'projects:openFile': () => ProjectOpenResult
  /** The host asks for confirmation. */
  'projects:delete': (relPath: string) => IpcResult | Declined
  /** `warning` is set when the startup object was saved unverified. */
  'projects:setProperties': (relPath: string, properties: ProjectPropertiesPatch) => IpcResult
  /** `already` is set when the project contains the element. */
  'projects:addElement': (request: ElementAddRequest) => ElementAddResult
  'projects:addElements': (request: ElementBatchAddRequest) => ElementBatchAddResult
  /** Removes only the reference. `already` is set when there was none. */
  'projects:removeElement': (relPath: string, name: string, axType: string) => IpcResult
  /** An empty `to` deletes the folder and moves its contents to the project root. */
  'projects:renameFolder': (relPath: string, from: string, to: string) => IpcResult
  /** Shows the file, given relative to the metadata root, in the system's file manager. */
  'projects:revealElement': (filePath: string) => IpcResult
  /** Reads the state, or merges `set` into it. `relPath` defaults to the active project. */
  'projects:uiState': (request: {
    relPath?: string
    set?: ProjectUiState | null
  }) => IpcResult<{ state: ProjectUiState }>
  'projects:renameElement': (request: ElementRenameRequest) => ElementOpResult
  'projects:deleteElement': (request: ElementDeleteRequest) => ElementOpResult
  /** `path` is absolute. */
  'projects:writeArtifact': (request: ArtifactWriteRequest) => IpcResult<{ path: string }>
  'projects:listArtifacts': () => { ok: true; artifacts: ProjectArtifact[] }
  /** Responds when the build has ended. Its outcome arrives through the build's own pushes. */
  'projects:build': () => IpcResult
}
export interface ProjectsPushes {
  'projects:changed': (change: ProjectsChangedEvent) => void
}
