import { refuse } from '@tarn-forge/common/ipc-result'
import type { PropertyValue } from './document'
import { APPLIED, type DesignerResult } from './result'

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
  /**
   * For a text that should be one of a few values: those that are valid. The designer adds the values that real files
   * have for the type of control; without any, every text is valid.
   */
  values?: readonly string[]
  /** For the kind "enum": the enum whose values the property takes. */
  enumType?: string
  /** For a property that names an element: the types that the element can have. */
  elementTypes?: readonly string[]
  /** `message` is the hint shown with the property, and `unlimited` a number below `min` that means no limit. */
  validation?: { pattern?: string; min?: number; unlimited?: number; message?: string }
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

type Details = Partial<PropertyDescriptor>
/** Without these, the inspector would show a plain text field. */
type RequiredDetails<K extends PropertyKind> = K extends 'options'
  ? [more: Details & { options: readonly string[] }]
  : K extends 'enum'
    ? [more: Details & { values: readonly string[] }]
    : [more?: Details]

/** Shorthand for descriptor tables. The property is optional unless `more` says otherwise. */
export function describeProperty<K extends PropertyKind>(
  key: string,
  label: string,
  kind: K,
  group: PropertyGroup,
  ...[more]: RequiredDetails<K>
): PropertyDescriptor {
  return { key, label, kind, required: false, group, ...more }
}

/** The platform stores numbers as 32-bit integers. */
const MAX_NUMBER = 2 ** 31 - 1

/** Refuses a number that the platform couldn't read from the property's element. */
export function checkNumber(
  { label, kind, validation = {} }: PropertyDescriptor,
  value: PropertyValue | undefined,
): DesignerResult {
  if (kind !== 'number' || value === undefined || value === '') return APPLIED
  const { min = -MAX_NUMBER - 1, unlimited } = validation
  const number = Number(value)
  const isInRange = (number >= min && number <= MAX_NUMBER) || number === unlimited
  if (Number.isInteger(number) && isInRange) return APPLIED
  const orUnlimited = unlimited === undefined ? '' : `, or ${unlimited} for unlimited`
  return refuse(`${label} must be a whole number from ${min} to ${MAX_NUMBER}${orUnlimited}, not ${value}`)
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
