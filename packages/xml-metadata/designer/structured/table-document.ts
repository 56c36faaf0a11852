import { RECORD_FIELDS } from '@tarn-forge/common/record-members'
import { nodesOf } from '../../metadata-record'
import { isNode, textOf, XMLNS_I, type XmlNode } from '../../object-tree'
import { toArray } from '../designer-values'
import type { DesignerMeta } from '../document'
import type { DesignerIssue } from '../issues'
import type { RenamedNode } from '../names'
import type { TableDesignerDocument } from './documents'
import { deriveFieldType, type EdtInfo, isRetyped, newFieldElement, writeFieldType } from './field-type'
import {
  createNameCheck,
  type ListTags,
  loadList,
  mergeNode,
  replaceItems,
  type StoredElements,
} from './node-list'
import { AX_TABLE_FIELD_PROPERTIES } from './properties'

export interface LoadedTable {
  document: TableDesignerDocument
  nodeRaw: StoredElements
  /** The EDTs that the session's owner has looked up, by lower-case name. They decide the `i:type` of a field. */
  edts: Map<string, EdtInfo>
}

const FIELDS: ListTags = ['Fields', 'AxTableField']

/** Follows the name of a field with an array type in a reference to one of its elements. */
const ARRAY_INDEX = /\[\d+\]$/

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

const FULL_TEXT_INDEX = {
  parts: ['FullTextIndexes', 'AxTableFullTextIndex'],
  references: ['Fields', 'AxTableIndexField'],
  fieldTag: 'DataField',
} as const

/** The properties of a table that name one of its fields. */
const FIELD_PROPERTIES = ['TitleField1', 'TitleField2', 'CountryRegionContextField']

export function loadTableDocument(table: XmlNode, meta: DesignerMeta): LoadedTable {
  const { nodes, nodeRaw } = loadList(table, FIELDS, 'f', AX_TABLE_FIELD_PROPERTIES)
  const fields = nodes.map((node) => ({
    ...node,
    type: deriveFieldType(node.properties, nodeRaw.get(node.id)),
  }))
  return { document: { schemaVersion: 1, meta, fields }, nodeRaw, edts: new Map() }
}

/** Returns the tree to save. `table` is the element as read, and is not modified. */
export function mergeTableDocument(loaded: LoadedTable, table: XmlNode): XmlNode {
  const { document, nodeRaw, edts } = loaded
  const root = { ...followRenames(loaded, table) }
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

/** Checks the field names, and the table's references to fields that are gone. `table` is the element as read. */
export function validateTableDocument(loaded: LoadedTable, table: XmlNode): DesignerIssue[] {
  const { document, nodeRaw } = loaded
  const issues = document.fields.flatMap(createNameCheck('field', 'field'))
  const current = followRenames(loaded, table)
  const known = lowerCaseSet([...Object.keys(RECORD_FIELDS), ...document.fields.map(({ name }) => name)])
  // The fields of a parent table aren't loaded, so only a reference to a removed field is known to be wrong.
  const removed = table.Extends ? lowerCaseSet([...nodeRaw.values()].map(({ Name }) => textOf(Name))) : null
  const methods = lowerCaseSet(methodsOf(table).map(({ Name }) => textOf(Name)))
  for (const { noun, code, severity, parts, references, fieldTag } of REFERRERS) {
    for (const part of itemsOf(current, parts)) {
      const partName = textOf(part.Name) || `(unnamed ${noun.toLowerCase()})`
      for (const reference of itemsOf(part, references)) {
        const field = textOf(reference[fieldTag])
        const name = field.toLowerCase().replace(ARRAY_INDEX, '')
        if (name === '' || known.has(name) || removed?.has(name) === false) continue
        // Field groups list display methods in the same way as fields.
        if (noun === 'Field group' && methods.has(name)) continue
        const message = `${noun} "${partName}" references field "${field}", which does not exist on the table.`
        issues.push({ severity, code, message })
      }
    }
  }
  return issues
}

function lowerCaseSet(names: string[]): Set<string> {
  return new Set(names.map((name) => name.toLowerCase()))
}

function methodsOf({ SourceCode }: XmlNode): XmlNode[] {
  return isNode(SourceCode) ? itemsOf(SourceCode, ['Methods', 'Method']) : []
}

/** Returns the fields whose names differ from those in the file. */
export function renamedFields({ document, nodeRaw }: LoadedTable): RenamedNode[] {
  return document.fields.flatMap(({ id, name }) => {
    const oldName = textOf(nodeRaw.get(id)?.Name)
    return oldName && oldName !== name ? { nodeId: id, oldName, newName: name } : []
  })
}

/** Returns the table with the new names of renamed fields in its own references to them. */
function followRenames(loaded: LoadedTable, table: XmlNode): XmlNode {
  const names = new Map(renamedFields(loaded).map(({ oldName, newName }) => [oldName.toLowerCase(), newName]))
  if (names.size === 0) return table

  const rename = (element: XmlNode, tags: readonly string[]) => {
    const renamed = { ...element }
    for (const tag of tags) {
      const stored = textOf(element[tag])
      const [index = ''] = ARRAY_INDEX.exec(stored) ?? []
      const name = names.get(stored.toLowerCase().replace(ARRAY_INDEX, ''))
      if (name !== undefined) renamed[tag] = name + index
    }
    return renamed
  }
  const tableName = textOf(table.Name).toLowerCase()
  let root = rename(table, FIELD_PROPERTIES)
  for (const { parts, references, fieldTag } of [...REFERRERS, FULL_TEXT_INDEX]) {
    root = mapItems(root, parts, (part) => {
      const isOwnRelation = textOf(part.RelatedTable).toLowerCase() === tableName
      const tags = isOwnRelation ? [fieldTag, 'RelatedField'] : [fieldTag]
      return mapItems(part, references, (reference) => rename(reference, tags))
    })
  }
  return root
}

/** Returns a copy of `parent` in which the items of one list are replaced. */
function mapItems(parent: XmlNode, [containerTag, itemTag]: ListTags, change: (item: XmlNode) => XmlNode) {
  const container = parent[containerTag]
  if (!isNode(container) || container[itemTag] === undefined) return parent
  const items = toArray(container[itemTag]).map((item) => (isNode(item) ? change(item) : item))
  return { ...parent, [containerTag]: { ...container, [itemTag]: items } }
}

function itemsOf(parent: XmlNode, [container, item]: ListTags): XmlNode[] {
  return nodesOf(parent[container], item)
}
