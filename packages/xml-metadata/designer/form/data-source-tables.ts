// Lists the fields of new data sources, which the platform does for all.
import { sameName } from '@tarn-forge/common/model-rules'
import { type TableFields, withTableFields } from '../../data-source-fields'
import { isNode, textOf, type XmlNode } from '../../object-tree'
import type { CanvasDocument } from '../document'
import { type FormControlContract, readDataSources } from './form-control-tree'
import type { FormDesignerSession } from './form-designer-session'
import { dataSourcesOf } from './form-nodes'

/** Returns the tables of the data sources that are new or had another table in the file. */
export function newTables({ document, fileRaw }: FormDesignerSession): string[] {
  const storedOf = storedDataSources(fileRaw)
  return dataSourcesOf(document).flatMap(({ id, origin, properties }) => {
    const table = `${properties.Table ?? ''}`
    const isStored = sameName(textOf(storedOf(id)?.Table), table)
    return origin === 'extension' || !table || isStored ? [] : [table]
  })
}

/** `dataSources` are those of the document, in its order. */
export function withListedFields(
  dataSources: FormControlContract[],
  document: CanvasDocument,
  fileRaw: XmlNode,
  tableFields: TableFields,
): FormControlContract[] {
  const storedOf = storedDataSources(fileRaw)
  const ids = dataSourcesOf(document).map(({ id }) => id)
  return dataSources.map((dataSource, index) => ({
    ...dataSource,
    properties: withTableFields(dataSource.properties, storedOf(ids[index]!), tableFields),
  }))
}

/** Returns a function that finds what the file holds of the data source with an id. */
function storedDataSources({ AxForm: form }: XmlNode) {
  const stored = isNode(form) ? readDataSources(form) : []
  return (id: string) => stored.find((_, index) => id === `ds${index}`)?.properties
}
