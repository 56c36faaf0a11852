/*
 * Checks the raw parameters of a report and turns them into a suite with defaults applied and
 * element names derived. Keys are checked first, then the tables and their fields are read, and
 * finally the names are compared for duplicates. The rest of the report generation relies on the
 * result: there is a primary table, each table has at least one field, and neither tables nor
 * columns repeat. It also derives the data set columns from the fields, which both the report's
 * data sets and its design use, so the two can't drift apart.
 */
import { fieldsOf, isRecord } from '@tarn-forge/common/type-guards'
import { withNameEnd } from '@tarn-forge/common/xpp-names'
import type { ResolvedTypes } from './builder'
import { assertKnownArrayEntryParams, assertKnownObjectParams, assertKnownParams } from './param-checks'
import { describeValue, fail, firstRepeat, oneOf, type Params, requiredText, usableText } from './params'
import {
  enumTypeOf,
  TABLE_FIELD_TYPES,
  type TableFieldType,
  type TypedTableField,
  withResolvedType,
} from './table-tree'

export const REPORT_TABLE_TYPES = ['InMemory', 'TempDB'] as const
const REPORT_PATTERNS = ['precision'] as const

/** A temporary table, which is also one data set of the report. */
export interface TempTable {
  /**
   * Also names the data set, the provider's getter and its variable.
   */
  name: string
  fields: TypedTableField[]
}

/** A column of a data set, which the report's design can show. */
interface DataSetField {
  /**
   * Differs from the field's name for an enum, whose columns end in Label and Name.
   */
  name: string
  /** Where the provider takes the value from. */
  alias: string
  /**
   * The field's label, which may be a label id, or else the field's name.
   */
  caption: string
  /**
   * Missing on both columns of an enum.
   */
  type?: TableFieldType
  /** True for a column that new data regions leave out. */
  isOptional?: true
}

/** The parameters of a report, with the defaults applied and the names of its elements. */
export interface ReportSuite {
  name: string
  label?: string
  tableType: string
  /** The primary table comes first. */
  tables: [TempTable, ...TempTable[]]
  designName: string
  contract: string
  dataProvider: string
  controller: string
  /**
   * If this is missing, no menu items are generated and the controller has no preview statements.
   */
  menuItem?: { name: string; previewName: string; label?: string }
}

const BUILDER = 'reportBuilder'
const REPORT_PARAM_KEYS = [
  'name',
  'table',
  'label',
  'tableType',
  'pattern',
  'fields',
  'dataSets',
  'designName',
  'menuItem',
]
const REPORT_FIELD_KEYS = ['name', 'edt', 'label', 'type']
const REPORT_DATA_SET_KEYS = ['name', 'fields']
const REPORT_MENU_ITEM_KEYS = ['name', 'label']
/**
 * Passed along with every field, whatever its type.
 */
const STRING_SIZE = '40'

/** Whether a text is the id of a label, such as "@Fleet:Rate" or "@SYS7399". */
export function isLabelId(text: string): boolean {
  return /^@\w+(:\w+)?$/.test(text)
}

export function readReportSuite(params: Params, types: ResolvedTypes): ReportSuite {
  assertKnownParams(BUILDER, 'params', params, REPORT_PARAM_KEYS)
  assertKnownArrayEntryParams(BUILDER, 'params.fields', params.fields, REPORT_FIELD_KEYS)
  assertKnownArrayEntryParams(BUILDER, 'params.dataSets', params.dataSets, REPORT_DATA_SET_KEYS)
  assertKnownObjectParams(BUILDER, 'params.menuItem', params.menuItem, REPORT_MENU_ITEM_KEYS)

  const name = requiredText(BUILDER, params, 'name')
  const table = usableText(params.table) ?? fail(BUILDER, 'params.table is required (the primary temp table)')
  const label = usableText(params.label)
  // These defaults replace undefined only. An explicit null is kept and then refused, as in:
  // invalid pattern "null".
  const { tableType: givenType = 'InMemory', pattern = 'precision' } = params
  const tableType =
    oneOf(REPORT_TABLE_TYPES, givenType) ??
    fail(
      BUILDER,
      `invalid TableType "${describeValue(givenType)}" — the real metadata enum is: ${REPORT_TABLE_TYPES.join(', ')}`,
    )
  // The pattern is checked but not passed on, as there is just one.
  if (!oneOf(REPORT_PATTERNS, pattern)) {
    fail(BUILDER, `invalid pattern "${describeValue(pattern)}" — supported: ${REPORT_PATTERNS.join(', ')}`)
  }
  // The primary table must stay first, because the design is built from the first entry.
  const tables: ReportSuite['tables'] = [
    { name: table, fields: readFields(params.fields, 'params.fields', types) },
    ...readDataSets(params.dataSets, types),
  ]
  // Each table has its own file, getter and variable, so a repeated name would clash in all three.
  // Names that differ only in case count as equal: Tmp and TMP are refused.
  const repeat = firstRepeat(tables.map(({ name }) => name))
  if (repeat) fail(BUILDER, `duplicate temp-table name "${repeat}"`)

  return {
    name,
    label,
    tableType,
    tables,
    designName: usableText(params.designName) ?? 'Report',
    contract: withNameEnd(name, 'Contract'),
    dataProvider: withNameEnd(name, 'DP'),
    controller: withNameEnd(name, 'Controller'),
    menuItem: readMenuItem(params.menuItem, name, label),
  }
}

/** Returns a table's columns. An enum has two: the label of its value, which reports show, and the value's name. */
export function dataSetFields({ name: table, fields }: TempTable): DataSetField[] {
  // A boolean field Blocked in table Tmp gives BlockedLabel, read from Tmp.1.Blocked:LABEL(NoYes),
  // and BlockedName, read from Tmp.1.Blocked:NAME(NoYes). A field At that isn't an enum gives one
  // column, read from Tmp.1.At.
  return fields.flatMap((field): DataSetField[] => {
    const { name, label, type } = field
    const enumType = enumTypeOf(field)
    const column = { name, alias: `${table}.1.${name}`, caption: label ?? name }
    if (!enumType) return [{ ...column, type }]
    return [
      { ...column, name: `${name}Label`, alias: `${column.alias}:LABEL(${enumType})` },
      { ...column, name: `${name}Name`, alias: `${column.alias}:NAME(${enumType})`, isOptional: true },
    ]
  })
}

function readDataSets(value: unknown, types: ResolvedTypes): TempTable[] {
  // Leaving the parameter out means that the primary table is the only one. Other values must be
  // arrays.
  if (value === undefined) return []
  if (!Array.isArray(value)) fail(BUILDER, 'params.dataSets must be an array')
  return value.map((item, index) => {
    const { name, fields } = readNamedEntry(item, `dataSets entry #${index + 1}`)
    return { name, fields: readFields(fields, `data set "${name}"`, types) }
  })
}

/**
 * The context is the start of each message, so that a bad field can be traced to the primary table
 * or to a named data set.
 */
function readFields(value: unknown, context: string, types: ResolvedTypes): TypedTableField[] {
  if (!Array.isArray(value) || value.length === 0) fail(BUILDER, `${context} requires at least one field`)
  const fields = value.map((item, index) => {
    const { name, type, edt, label } = readNamedEntry(item, `${context} field #${index + 1}`)
    const field = {
      name,
      type: oneOf(TABLE_FIELD_TYPES, type),
      edt: usableText(edt),
      label: usableText(label),
      stringSize: STRING_SIZE,
    }
    // Fills in what the field's own parameters leave open: a field with the extended type Qty
    // becomes a real if the lookup says so.
    return withResolvedType(field, types)
  })
  // Only the column names matter here, so the table's name can stay empty.
  const columns = dataSetFields({ name: '', fields }).map(({ name }) => name)
  // Both checks are needed. A boolean A and an integer A give the distinct columns ALabel, AName
  // and A, so only the field names reveal the repeat. A boolean Blocked beside a field
  // BlockedLabel clashes only in the columns.
  const repeat = firstRepeat(fields.map(({ name }) => name)) ?? firstRepeat(columns)
  if (repeat) fail(BUILDER, `${context} has the duplicate field "${repeat}"`)
  return fields
}

function readNamedEntry(entry: unknown, description: string): Params & { name: string } {
  if (!isRecord(entry)) fail(BUILDER, `${description} must be an object`)
  // The cleaned name replaces the raw one. The other values are still unchecked, and callers have
  // to read them with care.
  return { ...entry, name: usableText(entry.name) ?? fail(BUILDER, `${description} has an empty name`) }
}

function readMenuItem(value: unknown, reportName: string, reportLabel?: string): ReportSuite['menuItem'] {
  // Only false turns the menu items off. Otherwise an item without a name takes the report's name,
  // and one without a label the report's label. The preview's name is derived from the item's: M
  // gives MPreview.
  if (value === false) return undefined
  const given = fieldsOf(value)
  const name = usableText(given.name) ?? reportName
  return { name, previewName: `${name}Preview`, label: usableText(given.label) ?? reportLabel }
}
