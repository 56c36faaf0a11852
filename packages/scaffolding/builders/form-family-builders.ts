// Dialogs, list pages and details forms: forms of a fixed pattern, filled with the user's fields.
import { isRecord } from '@tarn-forge/common/type-guards'
import { controlHasChild } from '@tarn-forge/xml-metadata/designer/form/form-order'
import type { GeneratedFile } from '../generators'
import type { DataType, ResolvedTypes } from './builder'
import { buildClass } from './class-builder'
import { assembleFormFiles } from './form-builder'
import { type ControlScaffold, control, detailSectionPage } from './form-controls'
import { assertFormParams, type CoercedFormParams, coerceFormParams } from './form-params'
import { assertKnownArrayEntryParams } from './param-checks'
import { fail, type Params, recordsOf, usableText, usableTexts } from './params'

const DIALOG_FIELD_KEYS = ['name', 'edt', 'label']
const DETAIL_SECTION_KEYS = ['name', 'table']
/**
 * Base types with no entry here, such as string, get the String control from `controlTypeFor`.
 */
const CONTROL_TYPES = new Map([
  ['int', 'Integer'],
  ['int64', 'Int64'],
  ['real', 'Real'],
  ['date', 'Date'],
  ['time', 'Time'],
  ['utcdatetime', 'DateTime'],
  ['guid', 'Guid'],
  ['enum', 'ComboBox'],
])
const NO_SECTIONS =
  'the details wizard needs at least one detail section (detailSections is empty). Add a section (tab name, optionally a related table) or pick the Simple List pattern instead.'

/**
 * The form's files come first, then those of the controller class. A controller that is neither a
 * record nor a list, such as `true` or a missing one, adds no files.
 */
export function buildDialog(params: Params, types: ResolvedTypes): GeneratedFile[] {
  assertFormParams('dialogBuilder', params, ['fields', 'controller'])
  assertKnownArrayEntryParams('dialogBuilder', 'params.fields', params.fields, DIALOG_FIELD_KEYS)
  // The pattern must stand after the spread: `assertFormParams` accepts a `pattern` key, and the
  // wizard's fixed pattern has to replace whatever the caller gave.
  const form = coerceFormParams({ ...params, pattern: 'dialog' })
  // A field that `dialogField` can't use turns into an empty list, which `flatMap` drops, so it
  // leaves no gap and throws nothing.
  const dialogFields = recordsOf(params.fields).flatMap((field) => dialogField(field, types) ?? [])
  // A list is treated as an empty record, so that the class builder reports it.
  const controller = Array.isArray(params.controller) ? {} : params.controller
  return [
    ...assembleFormFiles(form, types, { dialogFields }),
    ...(isRecord(controller) ? buildClass(controller) : []),
  ]
}

export function buildListPage(params: Params, types: ResolvedTypes): GeneratedFile[] {
  assertFormParams('listPageBuilder', params, ['gridFields', 'actionPane'])
  // Only an explicit `false` hides a button. A missing action pane or any other value leaves the
  // design property undefined.
  const buttons = isRecord(params.actionPane) ? params.actionPane : {}
  const form = {
    ...coerceFormParams({ ...params, pattern: 'listPage' }),
    // The platform shows both buttons by default.
    design: {
      ShowDeleteButton: buttons.delete === false ? 'No' : undefined,
      ShowNewButton: buttons.new === false ? 'No' : undefined,
    },
  }
  return assembleFormFiles(form, types, { columns: gridColumns(form, params.gridFields, types) })
}

export function buildDetailsForm(params: Params, types: ResolvedTypes): GeneratedFile[] {
  assertFormParams('detailsBuilder', params, ['gridFields', 'detailSections'])
  assertKnownArrayEntryParams(
    'detailsBuilder',
    'params.detailSections',
    params.detailSections,
    DETAIL_SECTION_KEYS,
  )
  const form = coerceFormParams({ ...params, pattern: 'detailsMaster' })
  const detailPages = recordsOf(params.detailSections).flatMap((section) => {
    const name = usableText(section.name)
    const table = usableText(section.table)?.toLowerCase()
    // Tables are matched ignoring case, and the first data source on the table wins: "triptable"
    // finds `{ name: 'Trip', table: 'TripTable' }` and passes on "Trip". A section with no table,
    // or with one that no data source uses, still gets its page, with an undefined data source.
    const dataSource = form.dataSources.find((candidate) => candidate.table.toLowerCase() === table)
    return name ? detailSectionPage(name, dataSource?.name) : []
  })
  // Pages are counted, not the sections given, so a list in which no section has a usable name is
  // refused too.
  if (detailPages.length === 0) fail('formFamilyBuilders', NO_SECTIONS)
  return assembleFormFiles(form, types, { columns: gridColumns(form, params.gridFields, types), detailPages })
}

function dialogField(field: Params, types: ResolvedTypes): ControlScaffold | undefined {
  const [name, edt, label] = [field.name, field.edt, field.label].map(usableText)
  // Both texts are needed, since the EDT decides the type of the control.
  if (!name || !edt) return undefined
  const dataType = types.edt(edt)
  const type = controlTypeFor(dataType)
  // Check boxes and GUID controls can't name an EDT, so they can't inherit its label either.
  if (!controlHasChild(type, 'ExtendedDataType')) return control(type, name, { Label: label ?? name })
  // An enum is bound through `EnumType` below, so the EDT is left undefined for it.
  const extendedDataType = dataType?.isEnum ? undefined : edt
  return control(type, name, {
    ExtendedDataType: extendedDataType,
    EnumType: dataType?.enumType,
    Label: label,
  })
}

function gridColumns(
  { dataSources: [primary] }: CoercedFormParams,
  fields: unknown,
  types: ResolvedTypes,
): ControlScaffold[] {
  // Columns are bound to the first data source. With none there is nothing to bind to, so the
  // given fields are ignored.
  if (!primary) return []
  return usableTexts(fields).map((field) =>
    control(controlTypeFor(types.field(primary.table, field)), field, {
      DataField: field,
      DataSource: primary.name,
    }),
  )
}

function controlTypeFor(dataType: DataType | undefined): string {
  // This must come before the lookup by base type. Base type "enum" with the enum NoYes gives a
  // CheckBox, while the same base type with the enum Color falls through to ComboBox.
  if (dataType?.enumType?.toLowerCase() === 'noyes') return 'CheckBox'
  // An unresolved type is looked up as an empty text, finds no entry and ends as String.
  return CONTROL_TYPES.get(dataType?.baseType ?? '') ?? 'String'
}
