/*
 * Collects what a new table needs in wizard steps and turns the answers into scaffolding
 * parameters. The steps share one mutable context, which the form fields edit through bindings.
 * Entering the field groups step brings all three name lists in line with the fields, including
 * the index list that is edited one step later. That step must therefore stay after the fields
 * step and before the index step. Validation then checks each listed name against the fields, and
 * `buildParams` reads the finished context.
 */
import { withNameEnd } from '@tarn-forge/common/xpp-names'
import { TABLE_GROUPS } from '@tarn-forge/scaffolding/builders/table-builder'
import { basicsContext, basicsStep } from '../kit/basics-step'
import { resetDefault, setDefault, setDefaultName } from '../kit/defaults'
import { errorIf, validateXppIdentifier } from '../kit/validation'
import {
  type BasicsContext,
  unlessBlank,
  type WizardDefinition,
  type WizardStep,
} from '../kit/wizard-definition'
import {
  type Binding,
  bind,
  checkboxField,
  commaList,
  optionalLabelField,
  selectField,
  suggestingField,
  textField,
  wizardNote,
} from '../kit/wizard-fields'
import {
  type TableFieldRow,
  type TableFieldsContext,
  tableFieldsStep,
  tableWizardFieldRequest,
} from './table-fields-step'

/**
 * The three string lists hold field names, not rows, so a rename in the fields step leaves them
 * stale until `updateFieldLists` runs. An empty `indexFields` means that the table gets no primary
 * index.
 */
interface TableContext extends BasicsContext, TableFieldsContext {
  label: string
  tableGroup: string
  cacheLookup: string
  saveDataPerCompany: boolean
  autoReport: string[]
  autoLookup: string[]
  indexName: string
  indexFields: string[]
  indexUnique: boolean
  /** The names that the fields had when the lists above were last updated. */
  listedNames: Map<TableFieldRow, string>
}

const CACHE_LOOKUPS = ['None', 'NotInTTS', 'Found', 'FoundAndEmpty', 'EntireTable']
const FIELD_LIST_PLACEHOLDER = 'comma-separated field names'
/** How many of the fields are in each list by default. */
const DEFAULT_LENGTHS = { autoReport: 5, autoLookup: 2, indexFields: 1 }
/**
 * Derived from the keys above, so a list added there also takes part in `updateFieldLists`, and
 * needs a `string[]` property of the same name in the context.
 */
type FieldList = keyof typeof DEFAULT_LENGTHS

/**
 * `onEnter` runs before the user sees the lists here. It also updates `indexFields`, because the
 * index step's own `onEnter` sets nothing but the index name.
 */
const fieldGroupsStep: WizardStep<TableContext> = {
  id: 'fieldGroups',
  title: 'Field groups',
  onEnter: updateFieldLists,
  render: (container, context) =>
    container.append(
      wizardNote('Members of the AutoReport and AutoLookup field groups (defaults come from your fields).'),
      ownFieldsField(context, bind(context, 'autoReport'), 'AutoReport fields', FIELD_LIST_PLACEHOLDER),
      ownFieldsField(context, bind(context, 'autoLookup'), 'AutoLookup fields', FIELD_LIST_PLACEHOLDER),
    ),
  // The inputs accept free text, so a name can be wrong even though the defaults are taken from
  // the fields.
  validate: (context) => [
    ...checkFieldReferences(context, 'autoReport', 'AutoReport'),
    ...checkFieldReferences(context, 'autoLookup', 'AutoLookup'),
  ],
}

const indexesStep: WizardStep<TableContext> = {
  id: 'indexes',
  title: 'Indexes',
  // Derived on entry and not in `makeContext`, because the table's name can still change in the
  // steps before.
  onEnter: (context) => setDefaultName(context, 'indexName', withNameEnd(context.name, 'Idx')),
  render: (container, context) =>
    container.append(
      textField(bind(context, 'indexName'), 'Primary index name'),
      ownFieldsField(
        context,
        bind(context, 'indexFields'),
        'Index fields',
        `${FIELD_LIST_PLACEHOLDER} (empty = no index)`,
      ),
      checkboxField(bind(context, 'indexUnique'), 'Unique (alternate key + PrimaryIndex)'),
      wizardNote(
        "Not in this wizard: relations, table references, delete actions — add them in the table's XML after create.",
      ),
    ),
  // Without index fields, `buildParams` drops the index name, so a name that isn't valid mustn't
  // block the user then.
  validate: (context) => [
    ...(context.indexFields.length > 0
      ? validateXppIdentifier(context.indexName, 'indexName', 'Index name')
      : []),
    ...checkFieldReferences(context, 'indexFields', 'Primary index'),
  ],
}

export const tableWizard: WizardDefinition<TableContext> = {
  // The lists start empty and get their defaults in `updateFieldLists`, once there are fields to
  // name. Each call makes new arrays and a new map, so two runs of the wizard share no state.
  makeContext: (prefill) => ({
    ...basicsContext(prefill),
    label: '',
    tableGroup: 'Transaction',
    cacheLookup: 'None',
    saveDataPerCompany: true,
    fields: [],
    autoReport: [],
    autoLookup: [],
    indexName: '',
    indexFields: [],
    indexUnique: true,
    listedNames: new Map(),
  }),
  steps: [
    basicsStep('Table', 'AxTable'),
    {
      id: 'properties',
      title: 'Table properties',
      render: (container, context) =>
        container.append(
          optionalLabelField(context),
          selectField(bind(context, 'tableGroup'), 'Table group', TABLE_GROUPS),
          selectField(bind(context, 'cacheLookup'), 'Cache lookup', CACHE_LOOKUPS),
          checkboxField(bind(context, 'saveDataPerCompany'), 'Save data per company'),
        ),
    },
    tableFieldsStep,
    fieldGroupsStep,
    indexesStep,
  ],
  // `indexName` and `indexUnique` keep their values in the context even if there are no index
  // fields; `primaryIndex` is then undefined and they have no effect.
  buildParams: (context) => ({
    name: context.name,
    label: unlessBlank(context.label),
    tableGroup: context.tableGroup,
    cacheLookup: context.cacheLookup,
    saveDataPerCompany: context.saveDataPerCompany,
    fields: context.fields.map(tableWizardFieldRequest),
    fieldGroups: { autoReport: context.autoReport, autoLookup: context.autoLookup },
    primaryIndex:
      context.indexFields.length > 0
        ? { name: context.indexName, fields: context.indexFields, unique: context.indexUnique }
        : undefined,
  }),
}

function ownFieldsField(
  context: TableContext,
  binding: Binding<string[]>,
  label: string,
  placeholder: string,
): HTMLElement {
  // The names are read when the field is rendered. The promise is already resolved, as nothing has
  // to be fetched.
  const suggestions = Promise.resolve(fieldNames(context).map((value) => ({ value })))
  return suggestingField(commaList(binding), label, placeholder, suggestions, ',')
}

/**
 * Entries follow the fields that they name; those of removed fields go, unless the name was given to another field. What
 * names no field yet is kept.
 */
function updateFieldLists(context: TableContext): void {
  const { fields, listedNames } = context
  // Returns a name to keep, or an empty array, which `flatMap` below removes from the list.
  const rename = (entry: string) => {
    // Looks up the row that had this name at the last update. The map is keyed by row object, so a
    // row is recognized after a rename as long as the object stays the same. If two rows had the
    // name, the first one wins.
    const [row] = [...listedNames].find(([, name]) => name === entry) ?? []
    // The row still exists, so the entry takes its present name: with A renamed to C, the list A,
    // B becomes C, B.
    if (row && fields.includes(row)) return row.name
    // A removed row's entry goes, unless another field has that name now. An entry that never
    // matched a row stays as typed, so that `checkFieldReferences` can report it.
    return row && !fieldNames(context).includes(entry) ? [] : entry
  }
  for (const [listId, length] of Object.entries(DEFAULT_LENGTHS) as [FieldList, number][]) {
    // Kept for the check below, which must tell a list that the renaming has emptied from one that
    // was empty before.
    const previous = context[listId]
    context[listId] = previous.flatMap(rename)
    // An empty list is a choice of its own, but this one wasn't the user's.
    if (previous.length > 0 && context[listId].length === 0) resetDefault(context, listId)
    // The defaults are the first names in field order. With the fields A, B and C, that is A, B, C
    // for AutoReport, A, B for AutoLookup and A for the index.
    setDefault(context, listId, fieldNames(context).slice(0, length))
  }
  // The next visit compares with these names. The map is replaced after the loop, since `rename`
  // needs the old names for all three lists.
  context.listedNames = new Map(fields.map((row) => [row, row.name]))
}

function fieldNames({ fields }: TableContext): string[] {
  return fields.map(({ name }) => name)
}

/**
 * Compares names exactly, including case. The position is part of the error's ID: with the fields
 * A and B, the AutoReport list A, X gives an error for `autoReport.1`.
 */
function checkFieldReferences(context: TableContext, listId: FieldList, label: string) {
  const known = fieldNames(context)
  return context[listId].flatMap((entry, index) =>
    errorIf(!known.includes(entry), `${listId}.${index}`, `${label} references unknown field "${entry}".`),
  )
}
