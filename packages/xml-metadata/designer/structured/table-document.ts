import { RECORD_FIELDS } from '@tarn-forge/common/record-members'
import { nodesOf } from '../../metadata-record'
import { isNode, textOf, XMLNS_I, type XmlNode } from '../../object-tree'
import type { DesignerMeta } from '../document'
import type { DesignerIssue } from '../issues'
import { ARRAY_INDEX, visitNames } from '../name-places'
import type { TableDesignerDocument } from './documents'
import { deriveFieldType, type EdtInfo, isRetyped, newFieldElement, writeFieldType } from './field-type'
import { createNameCheck, type ListTags, loadList, mergeNode, replaceItems } from './node-list'
import { AX_TABLE_FIELD_PROPERTIES } from './properties'

export interface LoadedTable {
  document: TableDesignerDocument
  nodeRaw: Map<string, XmlNode>
  /** The EDTs that the session's owner has looked up, by lower-case name. They decide the `i:type` of a field. */
  edts: Map<string, EdtInfo>
}

const FIELDS: ListTags = ['Fields', 'AxTableField']

/** The parts of a table that refer to its fields. */
const REFERRERS = [
  {
    noun: 'Index',
    code: 'index-missing-field',
    severity: 'error',
    parts: ['Indexes', 'AxTableIndex'],
    references: ['Fields', 'AxTableIndexField'],
    fieldTag: 'DataField',
  },
  {
    noun: 'Field group',
    code: 'fieldgroup-missing-field',
    severity: 'warning',
    parts: ['FieldGroups', 'AxTableFieldGroup'],
    references: ['Fields', 'AxTableFieldGroupField'],
    fieldTag: 'DataField',
  },
  {
    noun: 'Relation',
    code: 'relation-missing-field',
    severity: 'error',
    parts: ['Relations', 'AxTableRelation'],
    references: ['Constraints', 'AxTableRelationConstraint'],
    fieldTag: 'Field',
  },
] as const

export function loadTableDocument(table: XmlNode, meta: DesignerMeta): LoadedTable {
  const { nodes, nodeRaw } = loadList(table, FIELDS, 'f', AX_TABLE_FIELD_PROPERTIES)
  const fields = nodes.map((node) => ({
    ...node,
    type: deriveFieldType(node.properties, nodeRaw.get(node.id)),
  }))
  return { document: { schemaVersion: 1, meta, fields }, nodeRaw, edts: new Map() }
}

/** Returns the tree to save. `table` is the element without the edits of its fields, and is not modified. */
export function mergeTableDocument({ document, nodeRaw, edts }: LoadedTable, table: XmlNode): XmlNode {
  const root = { ...table }
  const elements = document.fields.map((field) => {
    const { id, type, properties } = field
    const stored = nodeRaw.get(id)
    const element = mergeNode(field, stored ?? newFieldElement(), AX_TABLE_FIELD_PROPERTIES)
    if (isRetyped(properties, stored)) {
      writeFieldType(element, type, type.kind === 'edt' ? edts.get(type.name.toLowerCase()) : undefined)
    }
    // A table without typed fields may not declare the prefix of `i:type` yet.
    if (!stored) root['@_xmlns:i'] ??= XMLNS_I
    return element
  })
  replaceItems(root, FIELDS, elements)
  return { AxTable: root }
}

/** Returns the EDTs that a save needs the base type of and that `edts` doesn't have. */
export function missingEdtNames({ document, nodeRaw, edts }: LoadedTable): string[] {
  const names = document.fields.flatMap(({ id, type, properties }) =>
    type.kind === 'edt' && isRetyped(properties, nodeRaw.get(id)) ? [type.name] : [],
  )
  return [...new Set(names)].filter((name) => !edts.has(name.toLowerCase()))
}

/** Checks the field names, and the table's references to fields that are gone. `table` is as for a save. */
export function validateTableDocument({ document, nodeRaw }: LoadedTable, table: XmlNode): DesignerIssue[] {
  const issues = document.fields.flatMap(createNameCheck('field', 'field'))
  const known = lowerCaseSet([...Object.keys(RECORD_FIELDS), ...document.fields.map(({ name }) => name)])
  // The fields of a parent table aren't loaded, so only a reference to a removed field is known to be wrong.
  const removed = table.Extends ? lowerCaseSet([...nodeRaw.values()].map(({ Name }) => textOf(Name))) : null
  const isMissing = (field: string) => {
    const name = field.toLowerCase().replace(ARRAY_INDEX, '')
    return name !== '' && !known.has(name) && removed?.has(name) !== false
  }
  const methods = lowerCaseSet(methodsOf(table).map(({ Name }) => textOf(Name)))
  for (const { noun, code, severity, parts, references, fieldTag } of REFERRERS) {
    for (const part of itemsOf(table, parts)) {
      const partName = textOf(part.Name) || `(unnamed ${noun.toLowerCase()})`
      for (const reference of itemsOf(part, references)) {
        const field = textOf(reference[fieldTag])
        // Field groups list display methods in the same way as fields.
        if (!isMissing(field) || (noun === 'Field group' && methods.has(field.toLowerCase()))) continue
        const message = `${noun} "${partName}" references field "${field}", which does not exist on the table.`
        issues.push({ severity, code, message })
      }
    }
  }
  visitNames('AxTable', table, 'field', (field, { onDelete }, key, path) => {
    if (onDelete !== 'keep' || !isMissing(field)) return
    const owner = textOf(path.at(-1)?.Name)
    const message = `${key} of "${owner}" references field "${field}", which does not exist on the table.`
    issues.push({ severity: 'warning', code: 'property-missing-field', message })
  })
  return issues
}

function lowerCaseSet(names: string[]): Set<string> {
  return new Set(names.map((name) => name.toLowerCase()))
}

function methodsOf({ SourceCode }: XmlNode): XmlNode[] {
  return isNode(SourceCode) ? itemsOf(SourceCode, ['Methods', 'Method']) : []
}

function itemsOf(parent: XmlNode, [container, item]: ListTags): XmlNode[] {
  return nodesOf(parent[container], item)
}
