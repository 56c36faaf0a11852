import { withNameEnd } from '@tarn-forge/common/xpp-names'
import { TABLE_GROUPS } from '@tarn-forge/scaffolding/builders/table-builder'
import { basicsContext, basicsStep } from '../kit/basics-step'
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
import { type TableFieldsContext, tableFieldsStep, tableWizardFieldRequest } from './table-fields-step'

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
}

const CACHE_LOOKUPS = ['None', 'NotInTTS', 'Found', 'FoundAndEmpty', 'EntireTable']
const FIELD_LIST_PLACEHOLDER = 'comma-separated field names'

const fieldGroupsStep: WizardStep<TableContext> = {
  id: 'fieldGroups',
  title: 'Field groups',
  onEnter(context) {
    if (context.groupsTouched) return
    context.autoReport = fieldNames(context).slice(0, 5)
    context.autoLookup = fieldNames(context).slice(0, 2)
  },
  render(container, context) {
    const touch = () => {
      context.groupsTouched = true
    }
    container.append(
      wizardNote('Members of the AutoReport and AutoLookup field groups (defaults come from your fields).'),
      ownFieldsField(
        context,
        bind(context, 'autoReport', touch),
        'AutoReport fields',
        FIELD_LIST_PLACEHOLDER,
      ),
      ownFieldsField(
        context,
        bind(context, 'autoLookup', touch),
        'AutoLookup fields',
        FIELD_LIST_PLACEHOLDER,
      ),
    )
  },
  validate: (context) => [
    ...checkFieldReferences(context, 'autoReport', 'AutoReport'),
    ...checkFieldReferences(context, 'autoLookup', 'AutoLookup'),
  ],
}

const indexesStep: WizardStep<TableContext> = {
  id: 'indexes',
  title: 'Indexes',
  onEnter(context) {
    if (context.indexTouched) return
    if (!context.indexName.trim()) context.indexName = withNameEnd(context.name, 'Idx')
    context.indexFields = fieldNames(context).slice(0, 1)
    context.indexUnique = true
  },
  render(container, context) {
    const touch = () => {
      context.indexTouched = true
    }
    container.append(
      textField(bind(context, 'indexName', touch), 'Primary index name'),
      ownFieldsField(
        context,
        bind(context, 'indexFields', touch),
        'Index fields',
        `${FIELD_LIST_PLACEHOLDER} (empty = no index)`,
      ),
      checkboxField(bind(context, 'indexUnique', touch), 'Unique (alternate key + PrimaryIndex)'),
      wizardNote(
        "Not in this wizard: relations, table references, delete actions — add them in the table's XML after create.",
      ),
    )
  },
  validate: (context) => [
    ...(context.indexFields.length > 0
      ? validateXppIdentifier(context.indexName, 'indexName', 'Index name')
      : []),
    ...checkFieldReferences(context, 'indexFields', 'Primary index'),
  ],
}

export const tableWizard: WizardDefinition<TableContext> = {
  id: 'table',
  makeContext: (prefill) => ({
    ...basicsContext(prefill),
    label: '',
    tableGroup: 'Transaction',
    cacheLookup: 'None',
    saveDataPerCompany: true,
    fields: [],
    autoReport: [],
    autoLookup: [],
    groupsTouched: false,
    indexTouched: false,
    indexName: '',
    indexFields: [],
    indexUnique: true,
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
  const suggestions = Promise.resolve(fieldNames(context).map((value) => ({ value })))
  return suggestingField(commaList(binding), label, placeholder, suggestions, ',')
}

function fieldNames({ fields }: TableContext): string[] {
  return fields.map(({ name }) => name)
}

function checkFieldReferences(
  context: TableContext,
  listId: 'autoReport' | 'autoLookup' | 'indexFields',
  label: string,
) {
  const known = fieldNames(context)
  return context[listId].flatMap((entry, index) =>
    errorIf(!known.includes(entry), `${listId}.${index}`, `${label} references unknown field "${entry}".`),
  )
}
