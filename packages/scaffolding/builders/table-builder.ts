/*
 * Turns loosely typed parameters into generated files: the table first, then whatever `buildEdt`
 * returns for each new EDT. `buildTable` checks the parameter names, reads all the field entries,
 * and only then resolves the field types, because a field may use an EDT that another entry of the
 * same call creates. The resolved fields and the table's properties go through `tableModel`, whose
 * empty default lists are replaced by the field groups and index built here. No state outlives a
 * call.
 */
import { isRecord } from '@tarn-forge/common/type-guards'
import type { XmlNode } from '@tarn-forge/xml-metadata/object-tree'
import type { GeneratedFile } from '../generators'
import { elementFile, type ResolvedTypes } from './builder'
import { buildEdt } from './edt-builder'
import { assertKnownArrayEntryParams, assertKnownObjectParams, assertKnownParams } from './param-checks'
import {
  fail,
  listOf,
  numberOrText,
  oneOf,
  optionalFlag,
  type Params,
  recordsOf,
  requiredText,
  usableText,
  usableTexts,
} from './params'
import {
  enumTypeOf,
  standardFieldGroups,
  TABLE_FIELD_TYPES,
  type TableField,
  tableModel,
  withResolvedType,
} from './table-tree'

export const TABLE_GROUPS = [
  'Miscellaneous',
  'Transaction',
  'TransactionHeader',
  'TransactionLine',
  'WorksheetHeader',
  'WorksheetLine',
  'Main',
  'Group',
  'Parameter',
  'Reference',
  'Staging',
] as const

const BUILDER = 'tableBuilder'
/**
 * These lists are checked before any parameter is read, so a key that the builder starts to read
 * has to be added here too.
 */
const TABLE_PARAM_KEYS = [
  'name',
  'label',
  'tableGroup',
  'cacheLookup',
  'saveDataPerCompany',
  'configurationKey',
  'fields',
  'fieldGroups',
  'primaryIndex',
]
const TABLE_FIELD_KEYS = ['name', 'edt', 'newEdt', 'type', 'enumType', 'stringSize', 'label', 'mandatory']
const TABLE_NEW_EDT_KEYS = ['name', 'baseType', 'stringSize', 'label']
const TABLE_FIELD_GROUP_KEYS = ['autoReport', 'autoLookup']
const TABLE_PRIMARY_INDEX_KEYS = ['name', 'fields', 'unique']
const UNSUPPORTED_KEYS = {
  relations: "relations are added in the table's XML after create",
}
const DEFAULT_STRING_SIZE = '10'

/** An EDT to create: its parameters as sent, and its type as a field would have it. */
type NewEdt = Pick<TableField, 'name' | 'type' | 'enumType'> & { params: Params }

/** Returns the table, followed by each EDT that its fields ask to create. */
export function buildTable(params: Params, types: ResolvedTypes): GeneratedFile[] {
  assertTableParams(params)
  const name = requiredText(BUILDER, params, 'name')
  // An entry without a usable name yields an empty array, so `flatMap` drops it, along with any
  // EDT it asks for.
  const entries = recordsOf(params.fields).flatMap(readField)
  const newEdts = new Map<string, NewEdt>()
  for (const { newEdt } of entries) {
    // When several fields ask for a new EDT of the same name, the first one defines it and the EDT
    // is built once.
    if (newEdt && !newEdts.has(newEdt.name)) newEdts.set(newEdt.name, newEdt)
  }
  // The index can't know the EDTs that are created along with the table.
  const edt: ResolvedTypes['edt'] = (edtName) => {
    // An EDT created here takes precedence over one that the index knows by the same name.
    const created = newEdts.get(edtName)
    return created ? edtTypeOf(created) : types.edt(edtName)
  }
  // Has to follow the loop above, since the lookup reads `newEdts`. For example, a field without a
  // type whose `newEdt` is `{ name: 'FleetQty', baseType: 'real' }` finds "real" through the
  // lookup and becomes a real field.
  const fields = entries.map(({ field }) => withResolvedType(field, { ...types, edt }))

  const groups = isRecord(params.fieldGroups) ? params.fieldGroups : {}
  const table = tableModel(name, fields, {
    ConfigurationKey: usableText(params.configurationKey),
    Label: usableText(params.label),
    TableGroup: unlessDefault(readTableGroup(params), 'Miscellaneous'),
    CacheLookup: unlessDefault(usableText(params.cacheLookup), 'None'),
    SaveDataPerCompany: params.saveDataPerCompany === false ? 'No' : undefined,
    FieldGroups: standardFieldGroups({
      AutoReport: usableTexts(groups.autoReport),
      AutoLookup: usableTexts(groups.autoLookup),
    }),
    ...(isRecord(params.primaryIndex) && primaryIndexNodes(name, params.primaryIndex)),
  })
  return [
    { ...elementFile(table), declaration: '' },
    ...[...newEdts.values()].flatMap((newEdt) => buildNewEdt(newEdt, types)),
  ]
}

function assertTableParams(params: Params) {
  assertKnownParams(BUILDER, 'params', params, TABLE_PARAM_KEYS, UNSUPPORTED_KEYS)
  assertKnownArrayEntryParams(BUILDER, 'params.fields', params.fields, TABLE_FIELD_KEYS)
  for (const [index, field] of listOf(params.fields).entries()) {
    // An entry that isn't an object has no `newEdt` to check, and reading the property of a null
    // entry would throw.
    if (!isRecord(field)) continue
    assertKnownObjectParams(BUILDER, `params.fields[${index}].newEdt`, field.newEdt, TABLE_NEW_EDT_KEYS)
  }
  assertKnownObjectParams(BUILDER, 'params.fieldGroups', params.fieldGroups, TABLE_FIELD_GROUP_KEYS)
  assertKnownObjectParams(BUILDER, 'params.primaryIndex', params.primaryIndex, TABLE_PRIMARY_INDEX_KEYS)
}

function readField(entry: Params): { field: TableField; newEdt?: NewEdt }[] {
  const name = usableText(entry.name)
  if (!name) return []
  const type = oneOf(TABLE_FIELD_TYPES, entry.type)
  const enumType = usableText(entry.enumType)
  const params = isRecord(entry.newEdt) ? entry.newEdt : {}
  const edtName = usableText(params.name)
  // The new EDT's own base type comes first; without one it takes the type given for the field.
  const edtType = usableText(params.baseType) ? oneOf(TABLE_FIELD_TYPES, params.baseType) : type
  const field = {
    name,
    type,
    edt: usableText(entry.edt) ?? edtName,
    enumType,
    stringSize: numberOrText(entry.stringSize) ?? DEFAULT_STRING_SIZE,
    label: usableText(entry.label),
    mandatory: entry.mandatory === true,
  }
  return [{ field, newEdt: edtName ? { name: edtName, type: edtType, enumType, params } : undefined }]
}

function edtTypeOf(edt: NewEdt) {
  // A boolean EDT is an enum EDT over NoYes, which `fieldTypeFor` turns back into "boolean" for
  // the field. An EDT without a type becomes a string.
  return { baseType: edt.type === 'boolean' ? 'enum' : (edt.type ?? 'string'), enumType: enumTypeOf(edt) }
}

function buildNewEdt(edt: NewEdt, types: ResolvedTypes): GeneratedFile[] {
  const { baseType, enumType } = edtTypeOf(edt)
  // `baseType` comes after the spread so that the normalized type replaces the one sent: "boolean"
  // goes on as "enum" with the enum NoYes.
  return buildEdt({ ...edt.params, baseType, extraProperties: { EnumType: enumType } }, types)
}

function readTableGroup(params: Params): string | undefined {
  const group = usableText(params.tableGroup)
  if (group && !oneOf(TABLE_GROUPS, group)) {
    fail(BUILDER, `invalid TableGroup "${group}" — the real metadata enum is: ${TABLE_GROUPS.join(', ')}`)
  }
  return group
}

/** The platform doesn't write a property that has its default value. */
function unlessDefault(value: string | undefined, defaultValue: string): string | undefined {
  return value === defaultValue ? undefined : value
}

/** Only a unique index can be the table's primary index. */
function primaryIndexNodes(table: string, index: Params): XmlNode {
  const fields = usableTexts(index.fields)
  // Without fields there is no index, and the empty `Indexes` list of `tableLikeModel` stays in
  // place.
  if (fields.length === 0) return {}
  const name = usableText(index.name) ?? `${table}Idx`
  const isUnique = optionalFlag(index.unique) ?? true
  // For the table Car with the fields `['Plate']` and nothing else given, this yields the primary
  // index CarIdx with `AlternateKey`. With `unique: false` the index is still written, but with
  // `AllowDuplicates` and without `PrimaryIndex`.
  return {
    PrimaryIndex: isUnique ? name : undefined,
    Indexes: {
      AxTableIndex: {
        Name: name,
        [isUnique ? 'AlternateKey' : 'AllowDuplicates']: 'Yes',
        Fields: { AxTableIndexField: fields.map((DataField) => ({ DataField })) },
      },
    },
  }
}
