import type { MemberUses } from '@tarn-forge/metadata-index/rows'
import type { DesignerInspector } from '@tarn-forge/xml-metadata/designer/inspector'
import type { SaveResult } from '@tarn-forge/xml-metadata/designer/issues'
import type { DesignerResult } from '@tarn-forge/xml-metadata/designer/result'
import type { DesignerSession } from '@tarn-forge/xml-metadata/designer/session'
import type { EdtInfo } from '@tarn-forge/xml-metadata/designer/structured/field-type'
import type { DesignerContent, DesignerHistoryState, DesignerSnapshot } from './channels'
import type { UncheckedIntent } from './intent-fields'
import type { DataSourceElement } from './table-fields'

/** An open engine session of either kind, as the service uses it. */
export interface ElementDesigner {
  session: DesignerSession
  /** Turns the intent into a command and applies it. */
  execute(intent: UncheckedIntent): DesignerResult | Promise<DesignerResult>
  undo(): DesignerResult
  redo(): DesignerResult
  inspector(nodeId: string): DesignerInspector | null
  rawXml(nodeId: string): DesignerResult<string>
  serialize(): SaveResult | Promise<SaveResult>
  /** Call it when the index may know more than at the last edit. Returns whether the warnings are others now. */
  recheck(): Promise<boolean>
  snapshot(history: DesignerHistoryState): DesignerSnapshot
  /** The snapshot, with what the page needs only once. */
  content(history: DesignerHistoryState): DesignerContent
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

/** The number of steps that can be undone and redone. */
export interface HistoryDepths {
  undo: number
  redo: number
}

export function historyDepths({ session }: ElementDesigner): HistoryDepths {
  return { undo: session.undoStack.length, redo: session.redoStack.length }
}
