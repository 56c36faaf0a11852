/*
 * Collects the places where a form names a table or a field of one. The pass over the data sources
 * fills a map from name to table, and the pass over the controls resolves their `DataSource`
 * through it, so it has to come second.
 */
import type { CanvasDocument } from '../document'
import { ARRAY_INDEX } from '../name-places'
import { controlsOf, dataSourcesOf, nodeName } from './form-nodes'

/** A property that names a data source's table or one of its fields. */
export interface TableBinding {
  nodeId: string
  propertyKey: string
  table: string
  field?: string
}

/** Returns the form's bindings to tables, except those of extensions. */
export function tableBindings(document: CanvasDocument): TableBinding[] {
  const tables = new Map<string, string>()
  const ofDataSources = dataSourcesOf(document).flatMap((node): TableBinding[] => {
    const table = `${node.properties.Table ?? ''}`
    if (!table) return []
    // Extension data sources enter the map too, because a control of the form may be bound to one.
    // Lower-case keys let "cust" find "Cust".
    tables.set(nodeName(node).toLowerCase(), table)
    return node.origin === 'extension' ? [] : [{ nodeId: node.id, propertyKey: 'Table', table }]
  })
  const ofControls = controlsOf(document).flatMap(({ id: nodeId, origin, properties }) => {
    const table = tables.get(`${properties.DataSource ?? ''}`.toLowerCase())
    if (!table || origin === 'extension') return []
    return ['DataField', 'ReferenceField'].flatMap((propertyKey): TableBinding[] => {
      const field = `${properties[propertyKey] ?? ''}`.replace(ARRAY_INDEX, '')
      return field ? [{ nodeId, propertyKey, table, field }] : []
    })
  })
  return [...ofDataSources, ...ofControls]
}
