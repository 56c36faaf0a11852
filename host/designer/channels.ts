import type { IpcResult, Refusal } from '@tarn-forge/common/ipc-result'
import type { CanvasDocument, PropertyBag, PropertyValue } from '@tarn-forge/xml-metadata/designer/document'
import type {
  FormPreviewNode,
  PatternDiagnostic,
  PatternSummary,
  WidgetCategory,
} from '@tarn-forge/xml-metadata/designer/form-records'
import type { DesignerInspector } from '@tarn-forge/xml-metadata/designer/inspector'
import type { DesignerIssue } from '@tarn-forge/xml-metadata/designer/issues'
import type { StructuredDocument } from '@tarn-forge/xml-metadata/designer/structured/documents'
import type { MissingReference } from '../scaffold/channels'

export interface AddNodeIntent {
  kind: 'add-node'
  /** Defaults to the end of the list. */
  index?: number
  /** Defaults to the first free default name. */
  name?: string
  /** Required in a form. This and the following fields apply only to forms. */
  widgetType?: string
  /** Null is the top level. Without it, the control goes to the nearest container of the anchor that accepts it. */
  parentId?: string | null
  anchorNodeId?: string
  properties?: PropertyBag
  position?: { x: number; y: number }
}

/** An edit as the page requests it. The host turns it into an undoable command. */
export type DesignerIntent =
  /**
   * Without a value, it removes the explicit value. In a form, an empty text also removes the one in the file. If the
   * property no longer has the value that it `replaces`, the user decides between the two; "" stands for none.
   */
  | { kind: 'set-property'; nodeId: string; key: string; value?: PropertyValue; replaces?: PropertyValue }
  | AddNodeIntent
  | { kind: 'remove-node'; nodeId: string }
  /** `index` is the new position among the node's siblings. */
  | { kind: 'reorder'; nodeId: string; index: number }
  /** Only in forms. */
  | { kind: 'reparent'; nodeId: string; parentId: string | null; index: number }
  /** Makes or discards an edit of `unrepeated`. */
  | { kind: 'decide'; edit: number; apply: boolean }

/** An edit that doesn't fit the changed file. It is kept until the user decides. */
export interface UnrepeatedEdit {
  number: number
  message: string
  /** Whether the edit can be made nevertheless. Otherwise it can only be discarded. */
  canApply: boolean
}

export interface DesignerHistoryState {
  canUndo: boolean
  canRedo: boolean
  dirty: boolean
  /** Increases with every change and save, in any window. */
  revision: number
  /** Missing if there are none. */
  unrepeated?: UnrepeatedEdit[]
}

export interface DesignerStructuredState extends DesignerHistoryState {
  document: StructuredDocument
  issues: DesignerIssue[]
  nodeIds: string[]
}

export interface DesignerPatternState {
  /** Missing when the form has no pattern. */
  patternId?: string
  /** Missing, like `version`, when the pattern isn't in the catalogue. */
  displayName?: string
  version?: string
  /** Counts all diagnostics, while `entries` holds only the first 100. */
  summary: PatternSummary
  entries: PatternDiagnostic[]
}

export interface DesignerExtensionSummary {
  name: string
  addedNodes: number
  modifiedNodes: number
  /** The first 50 notes on what could not be merged. */
  skipped: string[]
}

export interface DesignerFormState extends DesignerHistoryState {
  document: CanvasDocument
  issues: DesignerIssue[]
  /** "$design", the data sources, then the controls depth-first. */
  nodeIds: string[]
  preview: FormPreviewNode
  pattern: DesignerPatternState
  /** True for a form extension opened by itself. */
  readOnly: boolean
  extensions: DesignerExtensionSummary[]
}

export interface DesignerPaletteEntry {
  typeKey: string
  displayName: string
  category: WidgetCategory
}

export type DesignerSnapshot =
  | { state: DesignerStructuredState; formState?: undefined }
  | { formState: DesignerFormState; state?: undefined }

export type DesignerContent = { name: string } & (
  | { kind: 'table' | 'enum' | 'edt'; state: DesignerStructuredState; formState?: undefined }
  | { kind: 'form'; formState: DesignerFormState; palette: DesignerPaletteEntry[]; state?: undefined }
)

export type OpenedDesigner = { sessionId: string; relPath: string } & DesignerContent

export type DesignerSaveResult =
  /** `warning` means that the file was written but could not be re-indexed. */
  | ({ ok: true; reindexed: number; issues: DesignerIssue[]; warning?: string } & DesignerSnapshot)
  /** `issues` is present when the engine refused the save. A "conflict" is also what "designer:refresh" reports. */
  | (Refusal<'conflict'> & { issues?: DesignerIssue[] })

interface SessionRequest {
  sessionId: string
}

interface NodeRequest extends SessionRequest {
  nodeId: string
}

export interface DesignerRequests {
  /** Opening a file that already has a session returns that session, with its edits and history. */
  'designer:open': (request: { relPath: string }) => IpcResult<OpenedDesigner>
  /**
   * Loads the file again if it has changed on disk, and repeats the session's edits on it. If the file is gone or can't
   * be read, the session stays as it is and `conflict` says why. `reloaded` is also present if another window or a more
   * complete index has changed the session since the given revision. With `isKeptByOtherWindow`, this window can close
   * the session without losing unsaved edits.
   */
  'designer:refresh': (
    request: SessionRequest & { revision: number },
  ) => IpcResult<{ reloaded?: OpenedDesigner; conflict?: string; isKeptByOtherWindow?: true }>
  'designer:inspector': (request: NodeRequest) => IpcResult<{ inspector: DesignerInspector }>
  /** Refuses to name an element of a model that the open one's doesn't reference. */
  'designer:command': (
    request: SessionRequest & { intent: DesignerIntent },
  ) => IpcResult<DesignerSnapshot> & { missingReference?: MissingReference }
  'designer:undo': (request: SessionRequest) => IpcResult<DesignerSnapshot>
  'designer:redo': (request: SessionRequest) => IpcResult<DesignerSnapshot>
  /** Creates a deleted file again only with `restoreFile`, when the user has asked to save this very element. */
  'designer:save': (request: SessionRequest & { restoreFile?: boolean }) => DesignerSaveResult
  /** The XML of a form node that the designer doesn't model. */
  'designer:raw': (request: NodeRequest) => IpcResult<{ xml: string }>
  /** The session ends when no other window has it open. */
  'designer:close': (request: SessionRequest) => IpcResult
}
