export interface ExplorerOpsSteps {
  /** The tree shows the workspace folder's root row. */
  workspaceMode: boolean
  mkdir: boolean
  treeHasFolder: boolean
  newFile: boolean
  treeHasFile: boolean
  rename: boolean
  treeHasRenamed: boolean
  delete: boolean
  /** The deleted file's row was gone at once and didn't come back. */
  treeDroppedFile: boolean
  escapeRefused: boolean
  reservedRefused: boolean
  /** The root row left the tree when the workspace was cleared. */
  aotModeRestored: boolean
}

export interface ExplorerOpsRecord {
  steps: Partial<ExplorerOpsSteps>
  /** The text of the exception that stopped the probe, or "". */
  detail: string
}

export interface ExplorerOpsProbes {
  /** `escapeName` is the file that the probe tries to create outside the metadata root. */
  explorerOps(folderName: string, escapeName: string): ExplorerOpsRecord
}
