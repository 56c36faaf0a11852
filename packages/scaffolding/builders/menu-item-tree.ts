import type { MetadataRecord } from '@tarn-forge/xml-metadata/metadata-record'
import type { XmlNode } from '@tarn-forge/xml-metadata/object-tree'
import { elementModel } from './builder'

export const MENU_NAMESPACE = 'Microsoft.Dynamics.AX.Metadata.V1'
export const MENU_ITEM_KINDS = ['display', 'action', 'output'] as const

export type MenuItemKind = (typeof MENU_ITEM_KINDS)[number]

export const MENU_ITEM_OBJECT_TYPE = { display: 'Form', action: 'Class', output: 'SSRSReport' } as const
export const MENU_ITEM_REFERENCE_TYPE = {
  display: 'Display',
  action: 'Action',
  output: 'Output',
} as const

/** `properties` has `Object` and `Label`, and may replace the defaults, including the kind's `ObjectType`. */
export function buildMenuItemModel(kind: MenuItemKind, name: string, properties: XmlNode): MetadataRecord {
  return elementModel(`AxMenuItem${MENU_ITEM_REFERENCE_TYPE[kind]}`, name, {
    '@_xmlns': MENU_NAMESPACE,
    DisabledResource: '0',
    NormalResource: '0',
    // The platform leaves out the default, Form.
    ObjectType: kind === 'display' ? undefined : MENU_ITEM_OBJECT_TYPE[kind],
    ...properties,
  })
}
