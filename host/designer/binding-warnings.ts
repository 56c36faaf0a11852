import { includesName } from '@tarn-forge/common/model-rules'
import type { CanvasDocument } from '@tarn-forge/xml-metadata/designer/document'
import { findNode, nodeLabel } from '@tarn-forge/xml-metadata/designer/form/form-nodes'
import { type TableBinding, tableBindings } from '@tarn-forge/xml-metadata/designer/form/table-bindings'
import type { DesignerIssue } from '@tarn-forge/xml-metadata/designer/issues'
import type { ElementLookups } from './element-designer'
import type { DataSourceElement } from './table-fields'

/** Warns about edits that bind a form to tables and fields which don't exist. What the file had at open isn't checked. */
export function createBindingWarnings(
  document: CanvasDocument,
  findDataSourceElement: ElementLookups['findDataSourceElement'],
) {
  const keyOf = ({ table, field = '' }: TableBinding) => `${table} ${field}`.toLowerCase()
  const stored = new Set(tableBindings(document).map(keyOf))
  const elements = new Map<string, DataSourceElement | null>()
  const newBindings = () => tableBindings(document).filter((binding) => !stored.has(keyOf(binding)))

  function isUnknown({ table, field }: TableBinding): boolean {
    const element = elements.get(table.toLowerCase())
    // A missing table has its own warning.
    if (field === undefined || !element) return field === undefined && element === null
    return element.fields !== undefined && !includesName(element.fields, field)
  }

  return {
    /** Call it after each edit. What was missing is looked up again, because it may have been created since. */
    async lookUp() {
      const wanted = newBindings().filter(
        (binding) => !elements.has(binding.table.toLowerCase()) || isUnknown(binding),
      )
      const tables = new Set(wanted.map(({ table }) => table.toLowerCase()))
      await Promise.all(
        [...tables].map(async (table) => elements.set(table, await findDataSourceElement(table))),
      )
    },
    issues: (): DesignerIssue[] =>
      newBindings()
        .filter(isUnknown)
        .map(({ nodeId, propertyKey, table, field }) => {
          const name = nodeLabel(findNode(document, nodeId)!)
          const message =
            field === undefined
              ? `Table "${table}" of data source "${name}" was not found.`
              : `"${name}" is bound to field "${field}", which table "${table}" doesn't have.`
          return { severity: 'warning', code: 'unknown-binding', message, nodeId, propertyKey }
        }),
  }
}
