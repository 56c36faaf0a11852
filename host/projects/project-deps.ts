import type { ErrorResult } from '@tarn-forge/common/ipc-result'
import type { ElementQuery, IndexElementRow, IndexModelRow } from '@tarn-forge/metadata-index/rows'
import type { ChangeFiles } from '../disk/change-files'
import type { ReportFileChanges } from '../explorer/report-file-changes'
import type { RunTextTask } from '../text-tasks/text-tasks'
import type { ProjectsChangedEvent } from './channels'
import type { FindOtherModelCopy } from './model-copies'

export interface ModelGraph {
  ready: boolean
  models: IndexModelRow[]
}

/** Everything that the project service needs from outside. The service caches none of it. */
export interface ProjectServiceDeps {
  workspaceRoot(): string | null
  /** "" while there is no metadata root. */
  aotRoot(): string
  /** Relative to the workspace folder, with "/". */
  getActiveProjectSetting(): string | null
  /** Does nothing if another workspace folder has been opened meanwhile. */
  setActiveProjectSetting(workspace: string | null, relPath: string | null): void
  /** Never rejects: an unusable index gives an empty graph that is not ready. */
  modelGraph(): Promise<ModelGraph>
  /** Returns the match of each query, in one request. Never rejects: an unusable index matches nothing. */
  lookupElements(queries: ElementQuery[]): Promise<(IndexElementRow | null)[]>
  findOtherModelCopy: FindOtherModelCopy
  changeFiles: ChangeFiles
  runTextTask: RunTextTask
  /** Notifies every window. */
  changed(kind: ProjectsChangedEvent['kind']): void
  reportFileChanges: ReportFileChanges
  confirmDelete(message: string, detail: string): Promise<boolean>
  confirmAdopt(message: string, detail: string): Promise<boolean>
  /** Makes the folder the workspace folder. */
  adoptWorkspace(folder: string): ErrorResult
  moveToRecycleBin(path: string): Promise<void>
}
