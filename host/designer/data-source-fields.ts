import { messageOf } from '@tarn-forge/common/ipc-result'
import { nodesOf } from '@tarn-forge/xml-metadata/metadata-record'
import { isNode, textOf, type XmlNode } from '@tarn-forge/xml-metadata/object-tree'
import { findArrayLength, findElement, type MetadataAccess } from './related-elements'

/** The elements that a form can have as a data source, with the tags of their fields. */
export const DATA_SOURCE_TYPES = [
  ['AxTable', 'AxTableField'],
  ['AxView', 'AxViewField'],
  ['AxDataEntityView', 'AxDataEntityViewField'],
  ['AxMap', 'AxMapBaseField'],
] as const
/** The system fields that a table has if its property of the same name is on. */
const OPTIONAL_FIELDS = [
  ['CreatedBy', 'createdBy'],
  ['CreatedDateTime', 'createdDateTime'],
  ['ModifiedBy', 'modifiedBy'],
  ['ModifiedDateTime', 'modifiedDateTime'],
] as const
/** Ends the search for inherited fields if tables extend each other in a cycle. */
export const MAX_TABLE_ANCESTORS = 20

/**
 * Returns the fields that the platform lists for a form's data source, or undefined for an unknown name. Rejects if the
 * index can't be queried.
 */
export async function findDataSourceFields(
  access: MetadataAccess,
  name: string,
): Promise<string[] | undefined> {
  for (const [type, fieldTag] of DATA_SOURCE_TYPES) {
    const elements = await readWithAncestors(access, type, name)
    if (elements.length === 0) continue
    const isSet = (property: string, value: string) =>
      elements.some((element) => textOf(element[property]) === value)
    const fields = elements.flatMap(({ Fields }) => nodesOf(Fields, fieldTag))
    const names = [
      ...(await listColumns(access, fields)),
      'RecId',
      'TableId',
      ...(isSet('SaveDataPerCompany', 'No') ? [] : ['dataAreaId']),
      ...OPTIONAL_FIELDS.flatMap(([property, field]) => (isSet(property, 'Yes') ? field : [])),
    ]
    return names.sort((a, b) => (a.toLowerCase() < b.toLowerCase() ? -1 : 1))
  }
  return undefined
}

/** Returns the fields' names, and for an array one for each of its values, such as "Dimension[2]". */
async function listColumns(access: MetadataAccess, fields: XmlNode[]): Promise<string[]> {
  const lengths = new Map<string, Promise<number>>()
  const columns = fields.map(async ({ Name, ExtendedDataType }) => {
    const [name, edt] = [textOf(Name), textOf(ExtendedDataType)]
    if (edt && !lengths.has(edt)) lengths.set(edt, findArrayLength(access, edt))
    const length = (await lengths.get(edt)) ?? 1
    return length === 1 ? name : Array.from({ length }, (_, index) => `${name}[${index + 1}]`)
  })
  return (await Promise.all(columns)).flat()
}

/** A form works without the list, so a failure is only logged. */
export async function findFieldsIfIndexed(access: MetadataAccess, name: string) {
  return findDataSourceFields(access, name).catch((error) => {
    access.log(messageOf(error))
    return undefined
  })
}

/** Returns the element, followed by the tables that it extends. */
async function readWithAncestors(access: MetadataAccess, type: string, name: string): Promise<XmlNode[]> {
  const elements: XmlNode[] = []
  for (let next = name; next && elements.length <= MAX_TABLE_ANCESTORS; ) {
    const record = await findElement(access, type, next, 'data source').catch((cause) => {
      throw new Error(`cannot look up the fields of "${next}": ${messageOf(cause)}`, { cause })
    })
    const element = record?.raw?.[type]
    if (!isNode(element)) break
    elements.push(element)
    next = textOf(element.Extends)
  }
  return elements
}
