// The documents of the table, enum and EDT designers.
import type { DesignerMeta, PropertyBag } from '../document'

/** The node id of the enum or EDT itself. */
export const STRUCTURED_ROOT_NODE_ID = '$element'
export const TABLE_FIELD_NODE_TYPE = 'TableField'
export const ENUM_ELEMENT_NODE_TYPE = 'EnumElement'

export type FieldBaseType =
  'string' | 'int' | 'int64' | 'real' | 'date' | 'utcDateTime' | 'time' | 'guid' | 'container'

export type FieldType =
  | { kind: 'primitive'; baseType: FieldBaseType }
  | { kind: 'edt'; name: string }
  | { kind: 'enum'; name: string }

/** A table field or an enum element. */
export interface ListedNode {
  id: string
  name: string
  properties: PropertyBag
}

export interface TableField extends ListedNode {
  type: FieldType
}

export interface TableDesignerDocument {
  schemaVersion: 1
  meta: DesignerMeta
  fields: TableField[]
}

export interface EnumDesignerDocument {
  schemaVersion: 1
  meta: DesignerMeta
  properties: PropertyBag
  elements: ListedNode[]
}

export interface EdtDesignerDocument {
  schemaVersion: 1
  meta: DesignerMeta
  /** "unknown" when the file names none. */
  baseType: string
  properties: PropertyBag
}

export type StructuredDocument = TableDesignerDocument | EnumDesignerDocument | EdtDesignerDocument
