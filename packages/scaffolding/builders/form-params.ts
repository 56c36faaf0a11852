/*
 * Checks and normalizes the parameters that the form wizards share. `assertFormParams` looks at
 * the keys only and throws on an unknown one; `coerceFormParams` then reads the values, fills in
 * the defaults and throws on values it can't use. The second doesn't repeat the key check, so a
 * misspelt key goes unnoticed unless the first has run.
 */
import { fieldsOf, isRecord } from '@tarn-forge/common/type-guards'
import { assertKnownArrayEntryParams, assertKnownObjectParams, assertKnownParams } from './param-checks'
import {
  describeValue,
  fail,
  firstRepeat,
  oneOf,
  optionalFlag,
  type Params,
  requiredText,
  usableText,
} from './params'

export const WIZARD_FORM_PATTERNS = [
  'dialog',
  'listPage',
  'simpleList',
  'detailsMaster',
  'lookupForm',
  'workspace',
  'none',
] as const
export const FORM_BUTTON_SETS = ['okCancel', 'yesNo'] as const
export const FORM_DEFAULT_CLASS_DECLARATION = 'extends FormRun'
export const DEFAULT_DETAILS_TAB_NAME = 'DetailsTab'
export const FORM_BUILDER = 'formBuilder'

export type FormPatternKey = (typeof WIZARD_FORM_PATTERNS)[number]
export type FormButtonSet = (typeof FORM_BUTTON_SETS)[number]

export interface FormDataSourceParam {
  name: string
  table: string
}

/** The parameters of a form, with the defaults applied. */
export interface CoercedFormParams {
  name: string
  pattern: FormPatternKey
  dataSources: FormDataSourceParam[]
  caption?: string
  options: { grid: boolean; quickFilter: boolean; detailsTabName: string; buttonSet: FormButtonSet }
  /**
   * Undefined unless the caller gave a record.
   */
  menuItem?: { name: string; label?: string }
  /** What follows the class name in the declaration. */
  classDeclaration: string
  /** Further properties of the design. */
  design?: Record<string, string | undefined>
}

const FORM_PARAM_KEYS = [
  'name',
  'label',
  'pattern',
  'dataSources',
  'caption',
  'options',
  'menuItem',
  'classDeclaration',
]
const FORM_OPTION_KEYS = ['grid', 'quickFilter', 'detailsTabName', 'buttonSet']
const FORM_MENU_ITEM_KEYS = ['name', 'label']
const FORM_DATA_SOURCE_KEYS = ['name', 'table']

/**
 * `extraKeys` are the wizard's own top-level parameters, such as `gridFields`. Their entries
 * aren't checked here, so the wizard has to do that itself.
 */
export function assertFormParams(builder: string, params: Params, extraKeys: string[] = []): void {
  assertKnownParams(builder, 'params', params, [...FORM_PARAM_KEYS, ...extraKeys])
  assertKnownObjectParams(builder, 'params.options', params.options, FORM_OPTION_KEYS)
  assertKnownObjectParams(builder, 'params.menuItem', params.menuItem, FORM_MENU_ITEM_KEYS)
  assertKnownArrayEntryParams(builder, 'params.dataSources', params.dataSources, FORM_DATA_SOURCE_KEYS)
}

/**
 * Errors from here carry the name in `FORM_BUILDER`, whichever wizard called.
 */
export function coerceFormParams(params: Params): CoercedFormParams {
  const name = requiredText(FORM_BUILDER, params, 'name')
  const label = usableText(params.label)
  const { menuItem } = params
  // An empty `menuItem` record is enough to ask for an item: with the name "Car" and the label
  // "Cars", `{}` becomes `{ name: 'Car', label: 'Cars' }`. The pattern has no default, so leaving
  // it out throws.
  return {
    name,
    pattern: readChoice('pattern', WIZARD_FORM_PATTERNS, params.pattern),
    dataSources: readDataSources(params.dataSources),
    caption: usableText(params.caption) ?? label,
    options: readOptions(isRecord(params.options) ? params.options : {}),
    menuItem: isRecord(menuItem)
      ? { name: usableText(menuItem.name) ?? name, label: usableText(menuItem.label) ?? label }
      : undefined,
    classDeclaration: usableText(params.classDeclaration)?.trim() ?? FORM_DEFAULT_CLASS_DECLARATION,
  }
}

/**
 * The default stands in for a missing list only; `null` is refused like any other value that isn't
 * a list.
 */
function readDataSources(value: unknown = []): FormDataSourceParam[] {
  if (!Array.isArray(value)) fail(FORM_BUILDER, 'params.dataSources must be an array of { name, table }')
  const dataSources = value.map((item, index) => {
    const entry = fieldsOf(item)
    const [name, table] = [usableText(entry.name), usableText(entry.table)]
    if (name && table) return { name, table }
    // The message shows what was received: a first entry of `{ name: 'Car' }` is reported as data
    // source #1 with "name=Car, table=undefined".
    const given = `name=${describeValue(entry.name)}, table=${describeValue(entry.table)}`
    return fail(FORM_BUILDER, `data source #${index + 1} needs BOTH a name and a table (got ${given})`)
  })
  // Names must be unique ignoring case, so "Car" and "car" clash. Two data sources may share a
  // table if their names differ.
  const repeat = firstRepeat(dataSources.map(({ name }) => name))
  if (repeat) fail(FORM_BUILDER, `duplicate data source name "${repeat}"`)
  return dataSources
}

/**
 * Flags count only as real booleans: the text "false" for `quickFilter` is ignored and the default
 * `true` stays. An unknown text for `buttonSet` throws instead, while a blank or non-text value
 * gives "okCancel".
 */
function readOptions(options: Params): CoercedFormParams['options'] {
  return {
    grid: optionalFlag(options.grid) ?? false,
    quickFilter: optionalFlag(options.quickFilter) ?? true,
    detailsTabName: usableText(options.detailsTabName) ?? DEFAULT_DETAILS_TAB_NAME,
    buttonSet: readChoice('buttonSet', FORM_BUTTON_SETS, usableText(options.buttonSet) ?? 'okCancel'),
  }
}

/**
 * The match is exact, including case and surrounding spaces.
 */
function readChoice<T extends string>(key: string, choices: readonly T[], value: unknown): T {
  return (
    oneOf(choices, value) ??
    fail(FORM_BUILDER, `invalid ${key} "${describeValue(value)}" — expected one of: ${choices.join(', ')}`)
  )
}
