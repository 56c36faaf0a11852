// The parts that every new table has, and that views share with tables.
import { sameName } from '@tarn-forge/common/model-rules'
import { findFieldNameProblem } from '@tarn-forge/common/xpp-names'
import { EDT_TYPES, type MetadataRecord } from '@tarn-forge/xml-metadata/metadata-record'
import { STANDARD_FIELD_GROUPS } from '@tarn-forge/xml-metadata/new-element'
import type { XmlNode } from '@tarn-forge/xml-metadata/object-tree'
import { type DataType, elementModel, type ResolvedTypes } from './builder'
import { oneOf } from './params'

export const TABLE_FIELD_TYPES = [
  'string',
  'int',
  'int64',
  'real',
  'boolean',
  'date',
  'utcdatetime',
  'time',
  'guid',
  'container',
  'enum',
] as const

export type TableFieldType = (typeof TABLE_FIELD_TYPES)[number]

export interface TableField {
  name: string
  type?: TableFieldType
  edt?: string
  enumType?: string
  /** Written only for a string field without an EDT. */
  stringSize?: string
  label?: string
  mandatory?: boolean
}

export type TypedTableField = TableField & { type: TableFieldType }

/**
 * The field's EDT or enum decides its type; the given type is used only if neither can be found. Throws for an enum
 * field whose enum is unknown, since the platform rejects it.
 */
export function withResolvedType(field: TableField, types: ResolvedTypes): TypedTableField {
  const known = field.edt ? types.edt(field.edt) : undefined
  const type = (known && fieldTypeFor(known)) ?? field.type ?? 'string'
  const enumType = known?.enumType ?? field.enumType
  if (type === 'enum' && !enumType)
    throw new Error(`field "${field.name}" has the type enum, but names no enum`)
  return { ...field, type, enumType, edt: known?.isEnum ? undefined : field.edt }
}

/** Returns the type of a field that has this EDT or enum. */
export function fieldTypeFor({ baseType, enumType = '' }: DataType): TableFieldType | undefined {
  return sameName(enumType, 'NoYes') ? 'boolean' : oneOf(TABLE_FIELD_TYPES, baseType)
}

/** `children` adds the table's properties, and replaces the lists that would otherwise be empty. */
export function tableModel(
  name: string,
  fields: readonly TypedTableField[],
  children: XmlNode,
): MetadataRecord {
  return tableLikeModel('AxTable', name, {
    DeleteActions: '',
    Fields: { AxTableField: fields.map(fieldNode) },
    FullTextIndexes: '',
    ...children,
  })
}

/** Returns a table or view with its class declaration and the lists that both always have. */
export function tableLikeModel(type: 'AxTable' | 'AxView', name: string, children: XmlNode): MetadataRecord {
  const declaration = `\npublic class ${name} extends common\n{\n}\n`
  const model = elementModel(type, name, {
    SourceCode: { Declaration: { __cdata: declaration }, Methods: '' },
    FieldGroups: standardFieldGroups(),
    Fields: '',
    Indexes: '',
    Mappings: '',
    Relations: '',
    StateMachines: '',
    ...children,
  })
  return { ...model, declaration }
}

export function standardFieldGroups(
  members: Partial<Record<(typeof STANDARD_FIELD_GROUPS)[number], string[]>> = {},
): XmlNode {
  return {
    AxTableFieldGroup: STANDARD_FIELD_GROUPS.map((name) => ({
      Name: name,
      AutoPopulate: name === 'AutoIdentification' ? 'Yes' : undefined,
      Fields: { AxTableFieldGroupField: (members[name] ?? []).map((DataField) => ({ DataField })) },
    })),
  }
}

/** Returns the type's name as it appears in `i:type` attributes, such as "UtcDateTime". */
function typeSuffix(type: TableFieldType): string {
  const edtClass = Object.keys(EDT_TYPES).find((key) => EDT_TYPES[key] === type)
  return edtClass?.slice('AxEdt'.length) ?? 'Enum'
}

export function enumTypeOf({ type, enumType }: Pick<TableField, 'type' | 'enumType'>): string | undefined {
  if (type === 'boolean') return 'NoYes'
  return type === 'enum' ? enumType : undefined
}

/** Throws for a name that a field can't have. */
export function fieldNode(field: TypedTableField): XmlNode {
  const { name, type, edt, stringSize, label, mandatory } = field
  const problem = findFieldNameProblem(name)
  if (problem) throw new Error(problem)
  return {
    '@_xmlns': '',
    '@_i:type': `AxTableField${typeSuffix(type)}`,
    Name: name,
    ExtendedDataType: edt || undefined,
    Label: label || undefined,
    Mandatory: mandatory ? 'Yes' : undefined,
    StringSize: type === 'string' && !edt ? stringSize : undefined,
    EnumType: enumTypeOf(field),
  }
}
