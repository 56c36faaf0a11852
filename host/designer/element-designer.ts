import type { MemberUses } from '@tarn-forge/metadata-index/rows'
import type { DesignerInspector } from '@tarn-forge/xml-metadata/designer/inspector'
import type { SaveResult } from '@tarn-forge/xml-metadata/designer/issues'
import type { AnyDesignerSession } from '@tarn-forge/xml-metadata/designer/node-identity'
import type { DesignerResult } from '@tarn-forge/xml-metadata/designer/result'
import type { EdtInfo } from '@tarn-forge/xml-metadata/designer/structured/field-type'
import type { DesignerContent, DesignerHistoryState, DesignerSnapshot } from './channels'
import type { RecordedHistory } from './edit-history'
import type { UncheckedIntent } from './intent-fields'
import type { DataSourceElement } from './table-fields'

/** An open engine session of either kind. */
export interface EngineDesigner {
  session: AnyDesignerSession
  /** Turns the intent into a command and applies it. */
  execute(intent: UncheckedIntent): DesignerResult | Promise<DesignerResult>
  undo(): DesignerResult
  redo(): DesignerResult
  inspector(nodeId: string): DesignerInspector | null
  rawXml(nodeId: string): DesignerResult<string>
  serialize(): SaveResult | Promise<SaveResult>
  /** Call it when the index may know more than at the last edit. Returns whether the warnings have changed. */
  recheck(): Promise<boolean>
  snapshot(history: DesignerHistoryState): DesignerSnapshot
  /** The snapshot, with what the page needs only once. */
  content(history: DesignerHistoryState): DesignerContent
}

/** An engine session as the service uses it, which can hand its edits over to that of a later version of the file. */
export interface ElementDesigner extends EngineDesigner {
  isDirty(): boolean
  /** The number of edits that wait for the user's decision. */
  unrepeatedCount(): number
  /** Returns the text that a save would write if the user applied all edits that wait. */
  serializeWithUnrepeated(): Promise<SaveResult>
  /** Call it when the file has been written. */
  markSaved(): void
  recordedHistory(): RecordedHistory
  /** Call it before anything else, with the history of the designer of the file's former version. */
  repeatHistory(history: RecordedHistory): Promise<void>
}

/** What the designers need to know of other elements while they are open. */
export interface ElementLookups {
  findEdt(name: string): Promise<EdtInfo | undefined>
  findMenuItemTypes(name: string): Promise<string[]>
  /** Returns the fields that a form lists for a data source of this table, or undefined if they aren't known. */
  findDataSourceFields(table: string): Promise<string[] | undefined>
  /** Returns null for a name that no table, view, data entity or map has. */
  findDataSourceElement(name: string): Promise<DataSourceElement | null>
  /** Returns the elements that use a part of an element, given as its kind, the element and its name: "field Table Name". */
  findMemberUses(member: string): Promise<MemberUses>
}

export interface EditState {
  canUndo: boolean
  canRedo: boolean
  dirty: boolean
  /** The number of edits that wait for the user's decision. */
  unrepeated: number
}

export function editStateOf({ session, isDirty, unrepeatedCount }: ElementDesigner): EditState {
  return {
    canUndo: session.undoStack.length > 0,
    canRedo: session.redoStack.length > 0,
    dirty: isDirty(),
    unrepeated: unrepeatedCount(),
  }
}
