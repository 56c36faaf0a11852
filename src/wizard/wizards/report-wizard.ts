/*
 * Defines the wizard that collects a report: a primary temp table with typed fields, additional
 * data sets and optional output menu items. Default names for the table and the menu item are set
 * on entering their steps, because they derive from the report name given in the first step. The
 * columns of a data set stay raw text in the context. One parser reads that text for validation,
 * references and the final request, so all three agree on what an entry means.
 */
import { withNameEnd } from '@tarn-forge/common/xpp-names'
import { REPORT_TABLE_TYPES } from '@tarn-forge/scaffolding/builders/report-params'
import { basicsContext, basicsStep } from '../kit/basics-step'
import { setDefaultName } from '../kit/defaults'
import { createTypeBox, FIELD_TYPE_ELEMENTS, suggestFieldTypes } from '../kit/edt-type-box'
import {
  createDuplicateCheck,
  errorIf,
  fieldLabel,
  validateExistingName,
  validateXppIdentifier,
} from '../kit/validation'
import {
  type BasicsContext,
  unlessBlank,
  type WizardDefinition,
  type WizardStep,
} from '../kit/wizard-definition'
import {
  bind,
  nameControl,
  optionalFields,
  rowTableEditor,
  selectField,
  splitCommaList,
  textControl,
  textField,
  wizardNote,
} from '../kit/wizard-fields'

interface ReportContext extends BasicsContext {
  label: string
  /** The primary temp table. */
  table: string
  tableType: string
  fields: Record<'name' | 'edt' | 'label' | 'type', string>[]
  /** `fields` is the text of the "Field:EDT" pairs. */
  dataSets: { name: string; fields: string }[]
  /**
   * Decides whether the two values below count: when false, the name is neither validated nor
   * sent.
   */
  menuItem: boolean
  menuItemName: string
  menuItemLabel: string
}

const fieldsStep: WizardStep<ReportContext> = {
  id: 'fields',
  title: 'Temp-table fields',
  // The blank first row is added only to an empty list, so coming back to the step keeps the rows
  // already entered.
  onEnter(context) {
    setDefaultName(context, 'table', withNameEnd(context.name, 'Tmp'))
    if (context.fields.length === 0) context.fields.push(newFieldRow())
  },
  render: (container, context) =>
    container.append(
      textField(bind(context, 'table'), 'Primary temp table', '<Report>Tmp'),
      selectField(bind(context, 'tableType'), 'Table type', REPORT_TABLE_TYPES),
      wizardNote(
        'RDP temp tables use TableType InMemory (TempDB for very large result sets). Every field is typed by an existing EDT or enum.',
      ),
      rowTableEditor({
        listId: 'fields',
        rows: context.fields,
        addLabel: '+ Add field',
        newRow: newFieldRow,
        renderRow(cell, row) {
          // The type box reads the EDT name through a function and learns of changes through its
          // `update`, which the EDT cell gets as a callback. It therefore has to exist before the
          // controls below are built.
          const typeBox = createTypeBox(cell('type'), () => row.edt)
          return [
            textControl(cell('name'), 'Field name'),
            nameControl(cell('edt', typeBox.update), 'EDT or enum name', suggestFieldTypes),
            textControl(cell('label'), 'Caption (optional)'),
            typeBox.control,
          ]
        },
      }),
      wizardNote(
        'Additional data sets (optional): one temp table per data set, columns as comma-separated Field:EDT pairs.',
      ),
      rowTableEditor({
        listId: 'dataSets',
        rows: context.dataSets,
        addLabel: '+ Add data set',
        newRow: () => ({ name: '', fields: '' }),
        // Both comma and colon act as separators here. Types are suggested only after a colon,
        // because the part before it is the name of a new column.
        renderRow: (cell) => [
          textControl(cell('name'), 'Temp table name'),
          nameControl(
            cell('fields'),
            'ItemId:ItemId, Qty:Qty',
            (separator) => (separator === ':' ? suggestFieldTypes() : undefined),
            ',:',
          ),
        ],
      }),
    ),
  validate: (context) => [
    ...validateXppIdentifier(context.table, 'table', 'Primary temp table'),
    ...validateReportFields(context),
    ...validateReportDataSets(context),
  ],
  // Entries without an EDT still give a reference, with an empty name. All pairs of one data set
  // share a field id, since they are edited in a single control.
  references: ({ fields, dataSets }) => [
    ...fields.map(({ edt }, index) => ({
      fieldId: `fields.${index}.edt`,
      name: edt,
      types: FIELD_TYPE_ELEMENTS,
    })),
    ...dataSets.flatMap((dataSet, index) =>
      parseFieldEdtPairs(dataSet.fields).map(({ edt = '' }) => ({
        fieldId: `dataSets.${index}.fields`,
        name: edt,
        types: FIELD_TYPE_ELEMENTS,
      })),
    ),
  ],
}

const menuItemsStep: WizardStep<ReportContext> = {
  id: 'menuItem',
  title: 'Menu items',
  onEnter: (context) => setDefaultName(context, 'menuItemName', context.name),
  render: (container, context) =>
    container.append(
      ...optionalFields(
        bind(context, 'menuItem'),
        'Create output menu items',
        textField(bind(context, 'menuItemName'), 'Menu item name'),
        textField(bind(context, 'menuItemLabel'), 'Menu item label (optional)'),
      ),
      wizardNote(
        'Two output menu items are generated: <name> opens the report dialog, <name>Preview renders straight to screen. Both point at the controller and carry the SSRSReport linked-permission wiring.',
      ),
    ),
  // With the option off, an unusable name left in the field doesn't hold up the wizard.
  validate: ({ menuItem, menuItemName }) =>
    menuItem ? validateXppIdentifier(menuItemName, 'menuItemName', 'Menu item name') : [],
}

export const reportWizard: WizardDefinition<ReportContext> = {
  makeContext: (prefill) => ({
    ...basicsContext(prefill),
    label: '',
    table: '',
    tableType: 'InMemory',
    fields: [],
    dataSets: [],
    menuItem: true,
    menuItemName: '',
    menuItemLabel: '',
  }),
  steps: [
    basicsStep('Report', 'AxReport', {
      extraFields: (context) => [
        textField(bind(context, 'label'), 'Label (optional)', 'Sales agreement document'),
        wizardNote(
          'Generates the full RDP suite: temp table(s), data contract, DP class, controller, the report with a starter precision design, and two output menu items.',
        ),
      ],
    }),
    fieldsStep,
    menuItemsStep,
  ],
  // Field rows are copied, so blanking a label for the request leaves the context untouched. No
  // data sets are sent as undefined, whereas menu items that are switched off are sent as `false`.
  buildParams: (context) => ({
    name: context.name,
    label: unlessBlank(context.label),
    table: context.table,
    tableType: context.tableType,
    fields: context.fields.map((field) => ({ ...field, label: unlessBlank(field.label) })),
    dataSets:
      context.dataSets.length > 0
        ? context.dataSets.map(({ name, fields }) => ({ name, fields: parseFieldEdtPairs(fields) }))
        : undefined,
    menuItem: context.menuItem && { name: context.menuItemName, label: unlessBlank(context.menuItemLabel) },
  }),
}

/**
 * Returns a new object per call, because edits are written into the row; a shared one would make
 * rows change together.
 */
function newFieldRow() {
  return { name: '', edt: '', label: '', type: 'string' }
}

/**
 * Turns "ItemId:ItemId, Qty" into `ItemId` with the EDT `ItemId`, and `Qty` with an undefined EDT.
 * Spaces around the parts are trimmed, and whatever follows a second colon in an entry is ignored.
 */
function parseFieldEdtPairs(text: string) {
  return splitCommaList(text).map((pair) => {
    const [name = '', edt = ''] = pair.split(':').map((part) => part.trim())
    return { name, edt: unlessBlank(edt) }
  })
}

function validateReportFields({ fields }: ReportContext) {
  // One check serves the whole list, as it remembers names from row to row. Of two equal names,
  // the later row gets the issue. An empty list is reported without a field id, since there is no
  // row to point to.
  const isDuplicate = createDuplicateCheck()
  return [
    ...errorIf(fields.length === 0, undefined, 'Add at least one temp-table field.'),
    ...fields.flatMap(({ name, edt }, index) => [
      ...validateXppIdentifier(name, `fields.${index}.name`, `Field #${index + 1} name`),
      ...validateExistingName(edt, `fields.${index}.edt`, `${fieldLabel(name, index)} EDT`),
      ...errorIf(isDuplicate(name), `fields.${index}.name`, `Duplicate field name "${name}".`),
    ]),
  ]
}

function validateReportDataSets({ table, dataSets }: ReportContext) {
  // Starts with the primary table's name, so a data set can't reuse it. With the primary table
  // `SalesTmp` and data sets `LineTmp`, `SalesTmp` and `LineTmp`, the second and the third are
  // reported.
  const isInUse = createDuplicateCheck(table)
  return dataSets.flatMap(({ name, fields }, index) => {
    const [nameId, fieldsId] = [`dataSets.${index}.name`, `dataSets.${index}.fields`]
    const pairs = parseFieldEdtPairs(fields)
    return [
      ...validateXppIdentifier(name, nameId, `Data set #${index + 1} table`),
      ...errorIf(isInUse(name), nameId, `Temp table "${name}" is already used.`),
      ...errorIf(pairs.length === 0, fieldsId, `Data set "${name}" needs at least one "Field:EDT" entry.`),
      ...pairs.flatMap((pair, position) =>
        validateXppIdentifier(pair.name, fieldsId, `Data set "${name}" field #${position + 1}`),
      ),
    ]
  })
}
