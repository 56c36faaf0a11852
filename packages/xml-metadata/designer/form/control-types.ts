// Relates the designer's widgets to the platform's control types.
import { isNode, type XmlNode } from '../../object-tree'
import type { CanvasNode } from '../document'
import { DATA_SOURCE_TYPE, DESIGN_TYPE } from './form-nodes'
import { controlHasChild, orderControlPropertyMap } from './form-order'
import type { FormWidget } from './form-widgets'
import type { WidgetRegistry } from './widget-registry'

export type RawRecord = NonNullable<CanvasNode['opaque']>

/** The widgets whose control type has another name. */
const RENAMED_TYPES: [widgetKey: string, controlType: string][] = [
  ['Int', 'Integer'],
  ['UtcDateTime', 'DateTime'],
  ['Segment', 'SegmentedEntry'],
  ['MenuItemButton', 'MenuFunctionButton'],
  ['DropDialog', 'DropDialogButton'],
  ['Separator', 'ButtonSeparator'],
  ['ContainerDisplay', 'Container'],
]
const WIDGET_KEYS = new Map(RENAMED_TYPES.map(([widgetKey, controlType]) => [controlType, widgetKey]))

/** The last three have no control type of their own, and are read back as the type they are written as. */
const CONTROL_TYPES = new Map([
  ...RENAMED_TYPES,
  ['Enum', 'ComboBox'],
  ['ActionPaneGroup', 'ButtonGroup'],
  ['Part', 'Container'],
])

/** Returns the widget that edits stored controls with this `i:type`, if there is one. */
export function widgetOfControl(registry: WidgetRegistry, typeName: string): FormWidget | undefined {
  const type = /^AxForm(.+)Control$/.exec(typeName)?.[1]
  // The platform has a table control, which has nothing to do with the data source widget "Table".
  if (type === undefined || type === DATA_SOURCE_TYPE || type === DESIGN_TYPE) return undefined
  return registry.get(WIDGET_KEYS.get(type) ?? type)
}

/** Returns the XML of a new node, with the attributes and empty lists that the platform always writes. */
export function createRawRecord(widgetKey: string): RawRecord {
  if (widgetKey === DATA_SOURCE_TYPE) {
    const lists = { Fields: '', ReferencedDataSources: '', DataSourceLinks: '', DerivedDataSources: '' }
    return { originalType: 'AxFormDataSource', raw: { '@_xmlns': '', ...lists } }
  }
  if (widgetKey === 'QuickFilter') {
    return {
      originalType: 'AxFormControl',
      raw: { FormControlExtension: createExtension('QuickFilterControl') },
    }
  }
  const type = CONTROL_TYPES.get(widgetKey) ?? widgetKey
  const originalType = `AxForm${type}Control`
  const raw: XmlNode = {
    '@_xmlns': '',
    '@_i:type': originalType,
    Type: type,
    FormControlExtension: widgetKey === 'Part' ? createExtension('FormPartControl') : { '@_i:nil': 'true' },
  }
  for (const list of ['Controls', 'Items']) if (controlHasChild(type, list)) raw[list] = ''
  return { originalType, raw: orderControlPropertyMap(type, raw) }
}

/** Moves the settings of a new quick filter or form part into its `FormControlExtension`, where the platform reads them. */
export function withExtensionProperties(node: CanvasNode, element: XmlNode, firstGridName?: string): XmlNode {
  const extension = element.FormControlExtension
  if (!isNode(extension) || extension.ExtensionProperties !== '') return element
  const withSettings = (control: XmlNode, settings: XmlNode): XmlNode => ({
    ...control,
    FormControlExtension: { ...extension, ExtensionProperties: extensionProperties(settings) },
  })
  if (node.type === 'Part') {
    const { MenuItemName: targetName, ...control } = element
    return withSettings(control, { targetName })
  }
  if (node.type !== 'QuickFilter') return element
  const { PlaceholderText: placeholderText, ...control } = element
  return withSettings(control, {
    targetControlName: firstGridName,
    defaultColumnName: undefined,
    ...(placeholderText && { placeholderText }),
  })
}

/** Returns the `FormControlExtension` of an extension control. A setting that is undefined has no value. */
export function createExtension(Name: string, settings?: XmlNode): XmlNode {
  return { Name, ExtensionComponents: '', ExtensionProperties: settings ? extensionProperties(settings) : '' }
}

function extensionProperties(settings: XmlNode): XmlNode {
  const items = Object.entries(settings).map(([Name, Value]) => ({ Name, Type: 'String', Value }))
  return { AxFormControlExtensionProperty: items }
}
