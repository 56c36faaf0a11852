import { V55_TABLE_FIELD_TYPES } from '@tarn-forge/scaffolding/builders/table-tree'
import { createDuplicateCheck, errorIf, validateExistingName, validateXppIdentifier } from '../kit/validation'
import type { WizardStep } from '../kit/wizard-definition'
import { rowTableEditor, selectControl, textControl, wizardNote } from '../kit/wizard-fields'
import { DEFAULT_STRING_SIZE } from './edt-wizard'

export interface TableFieldRow {
  name: string
  /** "existing" or "new": which of the two EDT names applies. */
  source: string
  type: string
  edtName: string
  newEdtName: string
}

export interface TableFieldsContext {
  fields: TableFieldRow[]
  /** While these are false, the field groups and the index follow the fields. */
  groupsTouched: boolean
  indexTouched: boolean
}

const EDT_SOURCES = [
  { value: 'existing', label: 'existing EDT' },
  { value: 'new', label: 'new EDT' },
]

export const tableFieldsStep: WizardStep<TableFieldsContext> = {
  id: 'fields',
  title: 'Fields',
  onEnter({ fields }) {
    if (fields.length === 0) fields.push(newTableFieldRow())
  },
  render(container, context) {
    const resetDefaults = () => {
      context.groupsTouched = context.indexTouched = false
    }
    container.append(
      wizardNote(
        'Each field is typed by an EDT: pick an existing one by name, or choose “new EDT” to co-generate it with the table.',
      ),
      rowTableEditor({
        listId: 'fields',
        rows: context.fields,
        addLabel: '+ Add field',
        newRow: newTableFieldRow,
        onRemove: resetDefaults,
        renderRow(cell, row) {
          const createEdtInput = () =>
            row.source === 'new'
              ? textControl({ ...cell('newEdtName'), fieldId: cell('edtName').fieldId }, 'New EDT name')
              : textControl(cell('edtName'), 'Existing EDT name')
          let edtInput = createEdtInput()
          const switchEdtInput = () => {
            const previous = edtInput
            edtInput = createEdtInput()
            previous.replaceWith(edtInput)
          }
          return [
            textControl(cell('name', resetDefaults), 'Field name'),
            selectControl(cell('source', switchEdtInput), 'EDT source', EDT_SOURCES),
            selectControl(cell('type'), 'Field type', V55_TABLE_FIELD_TYPES),
            edtInput,
          ]
        },
      }),
    )
  },
  validate: validateTableFields,
}

export function tableWizardFieldRequest({ name, source, type, edtName, newEdtName }: TableFieldRow) {
  if (source !== 'new') return { name, type, edt: edtName }
  const stringSize = type === 'string' ? DEFAULT_STRING_SIZE : undefined
  return { name, type, newEdt: { name: newEdtName, baseType: type, stringSize } }
}

function newTableFieldRow(): TableFieldRow {
  return { name: '', source: 'existing', type: 'string', edtName: '', newEdtName: '' }
}

function validateTableFields({ fields }: TableFieldsContext) {
  const isDuplicateField = createDuplicateCheck()
  const isDuplicateEdt = createDuplicateCheck()
  return [
    ...errorIf(fields.length === 0, undefined, 'Add at least one field.'),
    ...fields.flatMap(({ name, source, edtName, newEdtName }, index) => {
      const [nameId, edtId] = [`fields.${index}.name`, `fields.${index}.edtName`]
      return [
        ...validateXppIdentifier(name, nameId, `Field #${index + 1} name`),
        ...errorIf(isDuplicateField(name), nameId, `Duplicate field name "${name}".`),
        ...(source === 'new'
          ? [
              ...validateXppIdentifier(newEdtName, edtId, `Field "${name}" new EDT name`),
              ...errorIf(
                isDuplicateEdt(newEdtName),
                edtId,
                `New EDT "${newEdtName}" is requested by more than one field.`,
              ),
            ]
          : validateExistingName(edtName, edtId, `Field "${name}" EDT`)),
      ]
    }),
  ]
}
