/*
 * Defines the wizard that collects a query: a root table, joined sources one level below it, root
 * fields and ranges. The steps share one mutable context, which their controls change through
 * bindings, and they report validation issues and referenced names from it. Issues and references
 * carry ids such as `joins.0.table`, so the list id, row index and property name must agree
 * between the row editors and the checks. At the end the context becomes the builder's parameters,
 * where optional blanks and the default join mode turn into undefined.
 */
import { IDENTIFIER, sameName } from '@tarn-forge/common/model-rules'
import { QUERY_JOIN_MODES } from '@tarn-forge/scaffolding/builders/query-view-builder'
import { basicsContext, basicsStep } from '../kit/basics-step'
import {
  createDuplicateCheck,
  errorIf,
  validateExistingName,
  validateOptionalIdentifier,
} from '../kit/validation'
import {
  type BasicsContext,
  prefillTarget,
  unlessBlank,
  type WizardDefinition,
  type WizardStep,
} from '../kit/wizard-definition'
import {
  bind,
  nameControl,
  nameField,
  nameListField,
  rowTableEditor,
  selectControl,
  textControl,
  textField,
  trimmed,
  wizardNote,
} from '../kit/wizard-fields'
import { DATA_SOURCE_TYPES, fieldReferences, suggestDataSources } from './form-steps'

/**
 * The values are all text because they are edited in controls; an empty string means that nothing
 * was given.
 */
type JoinRow = Record<
  'table' | 'name' | 'joinMode' | 'relationName' | 'relationField' | 'relatedField',
  string
>

interface QueryContext extends BasicsContext {
  rootTable: string
  rootDataSourceName: string
  joins: JoinRow[]
  /**
   * An empty list is valid and stands for projecting every table field.
   */
  fields: string[]
  ranges: { field: string; value: string }[]
}

/**
 * New rows start with this mode, and `joinRequest` leaves it out of the request. Changing it
 * therefore also changes which mode the builder has to assume when none is sent.
 */
const DEFAULT_JOIN_MODE = 'InnerJoin'

const joinsStep: WizardStep<QueryContext> = {
  id: 'joins',
  title: 'Joined sources',
  render(container, { rootTable, joins }) {
    const editor = rowTableEditor({
      listId: 'joins',
      rows: joins,
      addLabel: '+ Add joined source',
      newRow: () => ({
        table: '',
        name: '',
        joinMode: DEFAULT_JOIN_MODE,
        relationName: '',
        relationField: '',
        relatedField: '',
      }),
      // The scopes for field suggestions are functions, so the related field follows `row.table`
      // when the user changes it. A plain value would keep the table name from the moment the row
      // was drawn.
      renderRow: (cell, row) => [
        nameControl(trimmed(cell('table')), 'Table', suggestDataSources),
        textControl(trimmed(cell('name')), 'Source name (opt.)'),
        selectControl(cell('joinMode'), 'Join mode', QUERY_JOIN_MODES),
        textControl(trimmed(cell('relationName')), 'Relation name (free text, opt.)'),
        nameControl(trimmed(cell('relationField')), 'Relation field (on root)', () => ({ of: rootTable })),
        nameControl(trimmed(cell('relatedField')), 'Related field (on this table)', () => ({
          of: row.table,
        })),
      ],
    })
    editor.classList.add('wizard-two-line-rows')
    container.append(
      wizardNote(
        'Joined data sources hang directly under the root (one level). Relation name is free text; field + related field make the join link.',
      ),
      editor,
    )
  },
  validate: validateQueryJoins,
  // A row gives three references, even where its names are blank. The relation field belongs to
  // the root table, the related field to the row's own table.
  references: ({ rootTable, joins }) =>
    joins.flatMap(({ table, relationField, relatedField }, index) => [
      { fieldId: `joins.${index}.table`, name: table, types: DATA_SOURCE_TYPES },
      { fieldId: `joins.${index}.relationField`, name: relationField, table: rootTable },
      { fieldId: `joins.${index}.relatedField`, name: relatedField, table },
    ]),
}

const fieldsAndRangesStep: WizardStep<QueryContext> = {
  id: 'fieldsRanges',
  title: 'Fields & ranges',
  render: (container, context) =>
    container.append(
      nameListField(
        bind(context, 'fields'),
        'Root fields',
        'comma-separated field names (empty = DynamicFields Yes)',
        () => ({ of: context.rootTable }),
      ),
      wizardNote(
        'Ranges restrict the root data source (value is any SysQueryRange expression, e.g. "!Finished" or "42").',
      ),
      rowTableEditor({
        listId: 'ranges',
        rows: context.ranges,
        addLabel: '+ Add range',
        newRow: () => ({ field: '', value: '' }),
        renderRow: (cell) => [
          nameControl(trimmed(cell('field')), 'Field', () => ({ of: context.rootTable })),
          textControl(trimmed(cell('value')), 'Value'),
        ],
      }),
      wizardNote(
        "Not in this wizard: group-by/having/order-by, nested (second-level) joins, derived data sources, computed columns, union queries — add them in the query's XML after create.",
      ),
    ),
  // Field entries are checked for their spelling alone, while a range needs both parts. Messages
  // count from 1 and ids from 0: a second range without a value is reported at `ranges.1.value` as
  // "Range #2".
  validate: ({ fields, ranges }) => [
    ...fields.flatMap((entry, index) =>
      errorIf(
        !IDENTIFIER.test(entry),
        'fields',
        `Field entry #${index + 1} ("${entry}") is not a valid field name.`,
      ),
    ),
    ...ranges.flatMap(({ field, value }, index) => [
      ...errorIf(!field, `ranges.${index}.field`, `Range #${index + 1} field is required.`),
      ...errorIf(
        !value,
        `ranges.${index}.value`,
        `Range #${index + 1} ("${field || '?'}") value is required.`,
      ),
    ]),
  ],
  references: ({ rootTable, fields, ranges }) => [
    ...fieldReferences('fields', rootTable, fields),
    ...ranges.map(({ field }, index) => ({
      fieldId: `ranges.${index}.field`,
      name: field,
      table: rootTable,
    })),
  ],
}

export const queryWizard: WizardDefinition<QueryContext> = {
  // The arrays are created anew on every call. Row editors receive them by reference and change
  // them in place, so shared arrays would carry rows from one run of the wizard into the next.
  makeContext: (prefill) => ({
    ...basicsContext(prefill),
    rootTable: prefillTarget(prefill, 'AxTable'),
    rootDataSourceName: '',
    joins: [],
    fields: [],
    ranges: [],
  }),
  steps: [
    basicsStep('Query', 'AxQuery'),
    {
      id: 'dataSource',
      title: 'Root data source',
      render: (container, context) =>
        container.append(
          nameField(trimmed(bind(context, 'rootTable')), 'Root table', 'e.g. CustTable', suggestDataSources),
          textField(
            trimmed(bind(context, 'rootDataSourceName')),
            'Data source name (optional)',
            'defaults to the table name',
          ),
          wizardNote(
            'With no explicit fields (next steps), the data source emits DynamicFields = Yes — every table field is projected.',
          ),
        ),
      validate: ({ rootTable }) => validateExistingName(rootTable, 'rootTable', 'Root data source table'),
      references: ({ rootTable }) => [{ fieldId: 'rootTable', name: rootTable, types: DATA_SOURCE_TYPES }],
    },
    joinsStep,
    fieldsAndRangesStep,
  ],
  buildParams: ({ name, rootTable, rootDataSourceName, fields, ranges, joins }) => ({
    name,
    rootTable,
    rootDataSourceName: unlessBlank(rootDataSourceName),
    fields,
    ranges,
    dataSources: joins.map(joinRequest),
  }),
}

/**
 * A row with just the table `CustTable` and the default mode yields that table, with name, mode
 * and relation undefined. Testing the relation field alone is enough, because validation demands
 * both fields or neither. A relation name without fields is dropped.
 */
function joinRequest({ table, name, joinMode, relationName, relationField: field, relatedField }: JoinRow) {
  return {
    table,
    name: unlessBlank(name),
    joinMode: joinMode === DEFAULT_JOIN_MODE ? undefined : joinMode,
    relation: field ? { name: unlessBlank(relationName), field, relatedField } : undefined,
  }
}

function validateQueryJoins({ joins }: QueryContext) {
  const isDuplicate = createDuplicateCheck()
  return joins.flatMap(({ table, name, relationField, relatedField }, index) => {
    const [rowId, number] = [`joins.${index}`, `#${index + 1}`]
    // The name the source goes by in messages and in the duplicate check: its own, or else that of
    // its table.
    const source = name || table
    // The duplicate check comes before the test for a name, so that unnamed sources are remembered
    // too. An unnamed `CustTable` in row 1 makes a row 2 named `CustTable` a duplicate, while two
    // unnamed `CustTable` rows pass. The relation test compares two negations, so it reports an
    // issue when exactly one field is filled, and puts it on the empty one.
    return [
      ...validateExistingName(table, `${rowId}.table`, `Joined source ${number} table`),
      ...(sameName(name, table)
        ? []
        : validateOptionalIdentifier(name, `${rowId}.name`, `Joined source ${number} name`)),
      // A source without a name of its own gets a free one.
      ...errorIf(
        isDuplicate(source) && name !== '',
        `${rowId}.table`,
        `Duplicate joined data source "${source}".`,
      ),
      ...errorIf(
        !relationField !== !relatedField,
        `${rowId}.${relationField ? 'relatedField' : 'relationField'}`,
        `Joined source "${source || number}" relation needs both field and related field.`,
      ),
    ]
  })
}
