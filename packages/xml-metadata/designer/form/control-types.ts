// Relates the designer's widgets to the platform's control types.
import { listedChildren } from '../../child-order'
import { ownText, structureTypeName } from '../../form-structure'
import { knownValues } from '../../known-values'
import { nodesOf } from '../../metadata-record'
import { isNode, type XmlNode } from '../../object-tree'
import type { CanvasNode, PropertyBag } from '../document'
import type { PropertyDescriptor } from '../inspector'
import { type NamePlace, settingPlace } from '../name-places'
import type { FormControlContract } from './form-control-tree'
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

/** The last two have no control type of their own, and are read back as the type they are written as. */
const CONTROL_TYPES = new Map([...RENAMED_TYPES, ['Enum', 'ComboBox'], ['ActionPaneGroup', 'ButtonGroup']])

/** The controls without a type. The platform knows them by the name in their `FormControlExtension`. */
const EXTENSION_NAMES: Record<string, string> = {
  QuickFilter: 'QuickFilterControl',
  Part: 'FormPartControl',
}

/** The properties that are settings of an extension control, with the names under which it stores them. */
const EXTENSION_SETTINGS: Record<string, Record<string, string>> = {
  QuickFilter: {
    TargetControl: 'targetControlName',
    DefaultColumn: 'defaultColumnName',
    PlaceholderText: 'placeholderText',
  },
  Part: { MenuItemName: 'targetName' },
}

/** Returns the widget that edits a stored control, if there is one. */
export function widgetOfControl(
  registry: WidgetRegistry,
  { typeName, properties }: Pick<FormControlContract, 'typeName' | 'properties'>,
): FormWidget | undefined {
  const type = /^AxForm(.+)Control$/.exec(structureTypeName(typeName, properties))?.[1]
  // The platform has a table control, which has nothing to do with the data source widget "Table".
  if (type === undefined || type === DATA_SOURCE_TYPE || type === DESIGN_TYPE) return undefined
  return registry.get(WIDGET_KEYS.get(type) ?? type)
}

/** Returns a control type that has no widget in words: "Tile button" for "AxFormTileButtonControl". */
export function controlTypeWords(controlType: string): string {
  const words = controlType
    .replace(/^AxForm|Control$/g, '')
    .replace(/(?<=[a-z0-9])[A-Z](?=[a-z])/g, (letter) => ` ${letter.toLowerCase()}`)
  return words || controlType
}

/** Whether the platform's controls of the node's type have the property. Others of its widget aren't offered. */
export function hasControlProperty({ type, opaque }: CanvasNode, key: string): boolean {
  if (type === DATA_SOURCE_TYPE || type === DESIGN_TYPE || EXTENSION_SETTINGS[type]?.[key]) return true
  // What extension controls have besides their settings is common to all controls.
  const own = listedChildren('AxFormControl', opaque?.originalType) ?? []
  return own.includes(key) || listedChildren('AxFormControl')!.includes(key)
}

/** Returns the values that a property can have, the most frequent first, or undefined if any text is valid. */
export function valuesOf(
  { type, opaque }: CanvasNode,
  { key, values }: PropertyDescriptor,
): string[] | undefined {
  const known = values && knownValues(type === DESIGN_TYPE ? 'Design' : (opaque?.originalType ?? ''), key)
  return known && [...new Set([...known, ...values])]
}

/** Returns the XML of a new node, with the attributes and empty lists that the platform always writes. */
export function createRawRecord(widgetKey: string): RawRecord {
  if (widgetKey === DATA_SOURCE_TYPE) {
    const lists = { Fields: '', ReferencedDataSources: '', DataSourceLinks: '', DerivedDataSources: '' }
    return { originalType: 'AxFormDataSource', raw: { '@_xmlns': '', ...lists } }
  }
  const Name = EXTENSION_NAMES[widgetKey]
  if (Name) {
    return {
      originalType: 'AxFormControl',
      raw: { FormControlExtension: { Name, ExtensionComponents: '' } },
    }
  }
  const type = CONTROL_TYPES.get(widgetKey) ?? widgetKey
  const originalType = `AxForm${type}Control`
  const raw: XmlNode = {
    '@_xmlns': '',
    '@_i:type': originalType,
    Type: type,
    FormControlExtension: { '@_i:nil': 'true' },
  }
  for (const list of ['Controls', 'Items']) if (controlHasChild(type, list)) raw[list] = ''
  return { originalType, raw: orderControlPropertyMap(type, raw) }
}

/** Returns what a property names that an extension control stores as a setting, if that is a part of the form. */
export function extensionSettingPlace(widgetKey: string, key: string): NamePlace | undefined {
  return settingPlace(EXTENSION_NAMES[widgetKey] ?? '', EXTENSION_SETTINGS[widgetKey]?.[key] ?? '')
}

/** Reads the properties of a stored extension control that are among its settings. */
export function extensionSettingsOf(widgetKey: string, element: XmlNode): PropertyBag {
  const bag: PropertyBag = {}
  for (const [key, name] of Object.entries(EXTENSION_SETTINGS[widgetKey] ?? {})) {
    const value = ownText(settingsOf(element).find((setting) => ownText(setting.Name) === name)?.Value)
    if (value !== undefined) bag[key] = value
  }
  return bag
}

/** Moves the properties that are settings into the control's `FormControlExtension`, where the platform reads them. */
export function withExtensionProperties(node: CanvasNode, element: XmlNode): XmlNode {
  const names = EXTENSION_SETTINGS[node.type]
  const { FormControlExtension: extension, ...control } = element
  if (!names || !isNode(extension)) return element
  const stored = extension.ExtensionProperties
  let settings = settingsOf(element)
  // Only a new control has no list yet.
  if (stored === undefined && node.type === 'QuickFilter')
    settings = createSettings({ targetControlName: undefined, defaultColumnName: undefined })
  let isChanged = stored === undefined
  for (const [key, name] of Object.entries(names)) {
    const value = ownText(control[key])
    delete control[key]
    const index = settings.findIndex((setting) => ownText(setting.Name) === name)
    if (value === ownText(settings[index]?.Value)) continue
    isChanged = true
    if (value === undefined) settings.splice(index, 1)
    else if (index < 0) settings.push(...createSettings({ [name]: value }))
    else settings[index] = { ...settings[index], Value: value }
  }
  const list = { ...(isNode(stored) && stored), AxFormControlExtensionProperty: settings }
  const ExtensionProperties = settings.length > 0 ? list : ''
  return {
    ...control,
    FormControlExtension: isChanged ? { ...extension, ExtensionProperties } : extension,
  }
}

/** Returns the `FormControlExtension` of an extension control. A setting that is undefined has no value. */
export function createExtension(Name: string, settings?: XmlNode): XmlNode {
  return {
    Name,
    ExtensionComponents: '',
    ExtensionProperties: settings ? { AxFormControlExtensionProperty: createSettings(settings) } : '',
  }
}

function createSettings(settings: XmlNode): XmlNode[] {
  return Object.entries(settings).map(([Name, Value]) => ({ Name, Type: 'String', Value }))
}

function settingsOf({ FormControlExtension: extension }: XmlNode): XmlNode[] {
  return isNode(extension) ? nodesOf(extension.ExtensionProperties, 'AxFormControlExtensionProperty') : []
}
