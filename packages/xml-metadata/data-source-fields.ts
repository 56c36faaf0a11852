import { sameName } from '@tarn-forge/common/model-rules'
import { nodesOf } from './metadata-record'
import { textOf, type XmlNode } from './object-tree'

const FIELD_TAG = 'AxFormDataSourceField'

/** By table, the fields that the platform lists for a data source of that table. */
export type TableFields = ReadonlyMap<string, readonly string[] | undefined>

/**
 * Returns a form's data source with the fields of its table, which the platform lists even if nothing about them is
 * changed. Pass what was stored of the data source: it keeps its list unless it gets another table.
 */
export function withTableFields(
  dataSource: XmlNode,
  stored: XmlNode | undefined,
  tableFields: TableFields,
): XmlNode {
  const table = textOf(dataSource.Table)
  const fields = tableFields.get(table)
  const listed = nodesOf(dataSource.Fields, FIELD_TAG)
  const keepsList = stored ? sameName(textOf(stored.Table), table) : listed.length > 0
  if (!fields || keepsList) return dataSource
  const entries = fields.map(
    (name) => listed.find(({ DataField }) => sameName(textOf(DataField), name)) ?? { DataField: name },
  )
  return { ...dataSource, Fields: { [FIELD_TAG]: entries } }
}
