import type { PropertyValue } from './document'

export type PropertyKind =
  | 'string'
  | 'number'
  | 'boolean'
  | 'options'
  | 'enum'
  | 'label-reference'
  | 'datasource-reference'
  | 'datafield-reference'
  | 'edt-reference'

export type PropertyGroup = 'design' | 'data' | 'layout' | 'behavior' | 'appearance'

/** Describes one editable property of a kind of node. */
export interface PropertyDescriptor {
  /** The property's XML element name. */
  key: string
  label: string
  kind: PropertyKind
  required: boolean
  /** The value in effect while the property is unset. */
  default?: PropertyValue
  group: PropertyGroup
  /** For the kind "options": the allowed values in display order. */
  options?: readonly string[]
  /** For the kind "enum": the enum whose values the property takes. */
  enumType?: string
  /** `message` is the hint shown with the property. */
  validation?: { pattern?: string; min?: number; message?: string }
}

export interface InspectorRow {
  property: PropertyDescriptor
  value?: PropertyValue
  /** The value, or else the descriptor's default. */
  effectiveValue?: PropertyValue
  origin: 'explicit' | 'default' | 'unset'
}

export interface InspectorSection {
  key: PropertyGroup
  title: string
  rows: InspectorRow[]
}

export interface DesignerInspector {
  nodeId: string
  sections: InspectorSection[]
}

const SECTIONS: readonly Omit<InspectorSection, 'rows'>[] = [
  { key: 'design', title: 'Design' },
  { key: 'data', title: 'Data' },
  { key: 'layout', title: 'Layout' },
  { key: 'behavior', title: 'Behavior' },
  { key: 'appearance', title: 'Appearance' },
]

/** Shorthand for descriptor tables. The property is optional unless `more` says otherwise. */
export function describeProperty(
  key: string,
  label: string,
  kind: PropertyKind,
  group: PropertyGroup,
  more: Partial<PropertyDescriptor> = {},
): PropertyDescriptor {
  return { key, label, kind, required: false, group, ...more }
}

export function buildInspector(
  nodeId: string,
  descriptors: readonly PropertyDescriptor[],
  explicitValue: (property: PropertyDescriptor) => PropertyValue | undefined,
): DesignerInspector {
  const rows = descriptors.map((property) => buildRow(property, explicitValue(property)))
  const sections = SECTIONS.map((section) => ({
    ...section,
    rows: rows.filter((row) => row.property.group === section.key),
  }))
  return { nodeId, sections: sections.filter((section) => section.rows.length > 0) }
}

function buildRow(property: PropertyDescriptor, value: PropertyValue | undefined): InspectorRow {
  if (value !== undefined) return { property, value, effectiveValue: value, origin: 'explicit' }
  return {
    property,
    effectiveValue: property.default,
    origin: property.default === undefined ? 'unset' : 'default',
  }
}
