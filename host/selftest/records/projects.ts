import type { ActiveModelAnchor } from '../../active-model/channels'
import type { WizardCommitResult, WizardGenerateRequest, WizardPreviewResult } from '../../wizard/channels'

export interface ProjectEventRecord {
  opened: boolean
  dismissed: boolean
}

export interface ProjectWizardRecord extends ProjectEventRecord {
  hasName: boolean
  hasModel: boolean
  hasLocation: boolean
  hasBrowse: boolean
  /** The checkbox exists and is checked. */
  hasSeedAi: boolean
}

export interface OpenProjectRecord {
  overlayOpen: boolean
}

export interface ProjectsPaneRecord {
  /** The icon keys of the element rows. */
  icons: string[]
  classIcon: boolean
  tableIcon: boolean
  aiNode: boolean
  groupingModes: string[]
  menuItems: string[]
  folderNode: boolean
  folderMenuItems: string[]
  /** The group labels after regrouping by type. */
  typeGroups: string[]
  persistedGrouping: unknown
  /** The names in the project folder that the scaffold dialog generated into. */
  hookElement: string[]
  hookAdded: boolean
}

export interface ExtensionFlowRecord {
  elementPath: string
  elementModel: string
  menuItems: string[]
  rowPresent: boolean
  anchor: ActiveModelAnchor
  cardShown: boolean
  cardText: string
  /** The scratch model's module references, or a message if the model is gone. */
  refsAfter: string[] | string
  /** The names in the project's "Extensions" folder. */
  projectElements: string[]
  openUris: string[]
}

/** With an error, `partial` has what the probe had gathered until then. */
export type WithPartial<Fields> = Fields & { partial: Partial<Fields> }

export interface WizardEntryRecord {
  ipcReady: boolean
  uiOpened: boolean
}

/** Null stands for a call that was not made because the previous one was refused. */
export interface WizardCommitRecord {
  preview: WizardPreviewResult
  commit: WizardCommitResult | null
  recommit: WizardCommitResult | null
}

export interface ProjectProbes {
  projectWizardProbe(): ProjectWizardRecord
  projectEventProbe(): ProjectEventRecord
  openProjectProbe(): OpenProjectRecord
  projectsPaneProbe(workspaceFolder: string): WithPartial<ProjectsPaneRecord>
  extensionFlowProbe(workspaceFolder: string, scratchModel: string): WithPartial<ExtensionFlowRecord>
  wizardEntryProbe(): WizardEntryRecord
  wizardCommitProbe(request: WizardGenerateRequest): WizardCommitRecord
}
