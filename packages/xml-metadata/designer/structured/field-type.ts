// How the type of a table field follows from its properties, and how it is stored.
import { textOf, type XmlNode } from '../../object-tree'
import { typeOf } from '../../write-xml'
import type { PropertyBag } from '../document'
import type { FieldBaseType, FieldType } from './documents'

/** What a field takes from its extended data type. */
export interface EdtInfo {
  /** One of `EDT_BASE_TYPES`. */
  baseType: string
  enumType?: string
}

const ENUM_FIELD = 'AxTableFieldEnum'
const PRIMITIVE_FIELDS: Record<FieldBaseType, string> = {
  string: 'AxTableFieldString',
  int: 'AxTableFieldInt',
  int64: 'AxTableFieldInt64',
  real: 'AxTableFieldReal',
  date: 'AxTableFieldDate',
  utcDateTime: 'AxTableFieldUtcDateTime',
  time: 'AxTableFieldTime',
  guid: 'AxTableFieldGuid',
  container: 'AxTableFieldContainer',
}
const BASE_TYPES = Object.keys(PRIMITIVE_FIELDS) as FieldBaseType[]

export function fieldTypeOf(element: XmlNode): FieldType {
  if (typeOf(element) === ENUM_FIELD) return { kind: 'enum', name: textOf(element.EnumType) }
  if (isLegacy(element) && element.Enum !== undefined) return { kind: 'enum', name: textOf(element.Enum) }
  const name = textOf(element.ExtendedDataType)
  return name ? { kind: 'edt', name } : primitiveTypeOf(element)
}

/** Whether the field is new, or names another EDT or enum than its stored element. */
export function isRetyped(bag: PropertyBag, stored: XmlNode | undefined): boolean {
  return !stored || ['ExtendedDataType', 'EnumType'].some((key) => (bag[key] ?? '') !== textOf(stored[key]))
}

/** A field without an EDT or enum keeps its stored base type: changing that would drop the column's data. */
export function deriveFieldType(bag: PropertyBag, stored: XmlNode | undefined): FieldType {
  if (stored && !isRetyped(bag, stored)) return fieldTypeOf(stored)
  if (bag.EnumType) return { kind: 'enum', name: String(bag.EnumType) }
  if (bag.ExtendedDataType) return { kind: 'edt', name: String(bag.ExtendedDataType) }
  return primitiveTypeOf(stored ?? {})
}

/** Writes a changed type into a field's element, which already holds the field's properties. */
export function writeFieldType(element: XmlNode, type: FieldType, edt: EdtInfo | undefined) {
  const enumName = type.kind === 'enum' ? type.name : edt?.enumType
  if (element.ExtendedDataType === '') delete element.ExtendedDataType
  delete element.EnumType
  delete element.Enum
  if (enumName) element[isLegacy(element) ? 'Enum' : 'EnumType'] = enumName
  if (!isLegacy(element)) element['@_i:type'] = elementTypeFor(type, edt, element)
}

/** The attributes of a field that isn't stored yet. */
export function newFieldElement(): XmlNode {
  return { '@_xmlns': '', '@_i:type': PRIMITIVE_FIELDS.string }
}

function elementTypeFor(type: FieldType, edt: EdtInfo | undefined, element: XmlNode): string | undefined {
  if (type.kind === 'primitive') return PRIMITIVE_FIELDS[type.baseType]
  if (type.kind === 'enum' || edt?.baseType === 'enum') return ENUM_FIELD
  // EDTs spell their base types in lower case.
  const baseType = BASE_TYPES.find((candidate) => candidate.toLowerCase() === edt?.baseType)
  if (baseType) return PRIMITIVE_FIELDS[baseType]
  return typeOf(element) === ENUM_FIELD ? PRIMITIVE_FIELDS.string : typeOf(element)
}

function primitiveTypeOf(element: XmlNode): FieldType {
  const baseType = BASE_TYPES.find((candidate) => PRIMITIVE_FIELDS[candidate] === typeOf(element))
  return { kind: 'primitive', baseType: baseType ?? 'string' }
}

/** Older files have fields without an `i:type`, which name their enum in the child `Enum`. */
function isLegacy(element: XmlNode): boolean {
  return typeOf(element) === undefined
}
