/*
 * Decides from a property's descriptor where the suggestions for its input come from: indexed
 * names, the fields of a data source's table, the form's own data sources or controls, or a fixed
 * list of values. `nameSuggestions` makes that choice once and returns a function that attaches
 * the suggestions to a field. The names themselves are looked up later, in callbacks that read the
 * session's current snapshot. The checks run in order, so `elementTypes` wins over `kind`, and
 * `values` counts only if nothing before it matched.
 */
import type { CanvasDocument } from '@tarn-forge/xml-metadata/designer/document'
import { dataSourcesOf, nodeName } from '@tarn-forge/xml-metadata/designer/form/form-nodes'
import { columnsOf, gridsOf } from '@tarn-forge/xml-metadata/designer/form/quick-filters'
import type { PropertyDescriptor } from '@tarn-forge/xml-metadata/designer/inspector'
import type { Field } from '../widgets/fields'
import { suggestIndexedNames } from '../widgets/name-suggestions'
import { addSuggestions, type Suggestion } from '../widgets/suggestion-field'
import type { DesignerPanelSession } from './panel-session'

/** Returns what suggests the names that a property can refer to, or undefined for any other property. */
export function nameSuggestions(
  session: DesignerPanelSession,
  nodeId: string,
  { key, kind, elementTypes, values }: PropertyDescriptor,
): ((field: Field<HTMLInputElement>) => void) | undefined {
  // These are functions so that a field attached earlier still sees later edits.
  const document = () => session.snapshot().formState?.document
  const properties = () => document()?.nodes[nodeId]?.properties ?? {}

  if (elementTypes)
    return (field) =>
      suggestIndexedNames(field, () => {
        const { MenuItemType, MenuItemName } = properties()
        // With a menu item there, the type has followed it and says nothing about the next one.
        const isTypeChosen = key === 'MenuItemName' && MenuItemType && !MenuItemName
        // With a MenuItemType of `Display` and no MenuItemName, `types` is just
        // `AxMenuItemDisplay`.
        return { types: isTypeChosen ? [`AxMenuItem${MenuItemType}`] : elementTypes }
      })
  if (kind === 'datafield-reference')
    return (field) =>
      suggestIndexedNames(field, () => {
        // The fields belong to the table, not to the data source's name: a source `Line` on table
        // `SalesLine` gives `of: 'SalesLine'`. Without a match the result is undefined.
        const source = dataSources(document()).find(({ value }) => value === properties().DataSource)
        return source && { of: source.detail, member: 'field' }
      })
  if (kind === 'datasource-reference') return (field) => suggestOnFocus(field, () => dataSources(document()))
  if (key === 'TargetControl' || key === 'DefaultColumn')
    return (field) =>
      suggestOnFocus(field, () => {
        const form = document()
        if (!form) return []
        const controls = key === 'TargetControl' ? gridsOf(form) : columnsOf(form, properties().TargetControl)
        return controls.map((node) => ({ value: nodeName(node) }))
      })
  if (values) return (field) => suggestOnFocus(field, () => values.map((value) => ({ value })))
  return undefined
}

function suggestOnFocus(field: Field<HTMLInputElement>, list: () => Suggestion[]) {
  const suggestions = addSuggestions(field)
  field.control.addEventListener('focus', () => suggestions.set(list()))
}

/** Returns the names of a form's data sources with their tables. */
function dataSources(document: CanvasDocument | undefined) {
  if (!document) return []
  return dataSourcesOf(document).map((node) => ({
    value: nodeName(node),
    detail: `${node.properties.Table || nodeName(node)}`,
  }))
}
