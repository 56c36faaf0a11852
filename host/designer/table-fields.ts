// Finds the fields that a table has, whichever model adds them.
import { messageOf } from '@tarn-forge/common/ipc-result'
import { sameName } from '@tarn-forge/common/model-rules'
import { RECORD_FIELDS } from '@tarn-forge/common/record-members'
import { nodesOf } from '@tarn-forge/xml-metadata/metadata-record'
import { isNode, textOf, type XmlNode, type XmlValue } from '@tarn-forge/xml-metadata/object-tree'
import { DATA_SOURCE_TYPES, MAX_TABLE_ANCESTORS } from './data-source-fields'
import { findElement, type MetadataAccess, readExtensions } from './related-elements'

/** An element that a form's data source names. */
export interface DataSourceElement {
  /** The names of all fields. Missing if only the element's existence is known. */
  fields?: string[]
}

/** Returns null if the index has no element of this name that can be a data source. */
export async function findDataSourceElement(
  access: MetadataAccess,
  name: string,
): Promise<DataSourceElement | null> {
  try {
    const lists = await readFieldLists(access, name)
    if (lists.some(({ isMissing }) => isMissing)) return {}
    const fields = lists.flatMap((list) => list.fields.map(({ Name }) => textOf(Name)))
    if (lists.length > 0) return { fields: [...fields, ...Object.keys(RECORD_FIELDS)] }
    const rows = await Promise.all(
      DATA_SOURCE_TYPES.map(([type]) => access.findElements({ type, search: name, limit: 1 })),
    )
    return rows.flat().some((row) => sameName(row.name, name)) ? {} : null
  } catch (error) {
    access.log(`designer: ${messageOf(error)}`)
    return {}
  }
}

/** Returns a function that reports whether the table has a field. */
export async function readFieldNames(
  access: MetadataAccess,
  table: string,
): Promise<(name: string) => boolean> {
  const declared = (await readFields(access, table)).map(({ Name }) => textOf(Name))
  const names = new Set([...declared, ...Object.keys(RECORD_FIELDS)].map((name) => name.toLowerCase()))
  return (name) => names.has(name.toLowerCase())
}

/** The fields that one element adds to a table. */
interface FieldList {
  owner: string
  /** Only for an extension. */
  model?: string
  fields: XmlNode[]
  /** Set for an ancestor that can't be found, such as one in a package that isn't in the metadata folder. */
  isMissing?: true
}

export async function readFields(access: MetadataAccess, table: string): Promise<XmlNode[]> {
  return (await readFieldLists(access, table)).flatMap(({ fields }) => fields)
}

/** Returns the table's own fields, then those of its extensions and ancestors. */
export async function readFieldLists(access: MetadataAccess, name: string, depth = 0): Promise<FieldList[]> {
  const record = await findElement(access, 'AxTable', name, 'table').catch((cause) => {
    throw new Error(`cannot look up the fields of table "${name}": ${messageOf(cause)}`, { cause })
  })
  const table = record?.raw?.AxTable
  if (!isNode(table)) return depth === 0 ? [] : [{ owner: name, fields: [], isMissing: true }]
  const parent = textOf(table.Extends)
  const [extensions, inherited] = await Promise.all([
    readExtensions(access, 'AxTableExtension', name),
    parent && depth < MAX_TABLE_ANCESTORS ? readFieldLists(access, parent, depth + 1) : [],
  ])
  const added = await Promise.all(
    extensions.map(async ({ name: owner, model, xml }) => {
      const { raw } = await access.runTextTask('readMetadata', xml)
      return { owner, model, fields: fieldsIn(raw?.AxTableExtension) }
    }),
  )
  return [{ owner: name, fields: fieldsIn(table) }, ...added, ...inherited]
}

function fieldsIn(element: XmlValue | undefined): XmlNode[] {
  return isNode(element) ? nodesOf(element.Fields, 'AxTableField') : []
}
