/*
 * Provides the wizard step that edits the fields of a table, and the conversion of a row into a
 * field request. The source of a row decides which EDT name is shown, checked, referenced and
 * sent. Both names stay in the row, so switching the source back and forth loses neither. A new
 * EDT of type `enum` also needs an enum name, and a single predicate decides that for display,
 * validation, references and request.
 */
import { sameName } from '@tarn-forge/common/model-rules'
import { findFieldNameProblem } from '@tarn-forge/common/xpp-names'
import { createTypeBox, FIELD_TYPE_ELEMENTS, suggestFieldTypes } from '../kit/edt-type-box'
import {
  createDuplicateCheck,
  errorIf,
  fieldLabel,
  validateExistingName,
  validateXppIdentifier,
} from '../kit/validation'
import type { WizardStep } from '../kit/wizard-definition'
import {
  nameControl,
  rowTableEditor,
  selectControl,
  textControl,
  trimmed,
  wizardNote,
} from '../kit/wizard-fields'
import { DEFAULT_STRING_SIZE } from './edt-wizard'

export interface TableFieldRow {
  name: string
  /** "existing" or "new": which of the two EDT names applies. */
  source: string
  /**
   * Sent with either source; for a new EDT it is also the base type.
   */
  type: string
  /** The name of an enum is accepted, too. */
  edtName: string
  newEdtName: string
  /** The enum of a new EDT. */
  enumName: string
}

export interface TableFieldsContext {
  /** The name of the table. */
  name: string
  fields: TableFieldRow[]
}

const EDT_SOURCES = [
  { value: 'existing', label: 'existing EDT or enum' },
  { value: 'new', label: 'new EDT' },
]

export const tableFieldsStep: WizardStep<TableFieldsContext> = {
  id: 'fields',
  title: 'Fields',
  onEnter({ fields }) {
    if (fields.length === 0) fields.push(newTableFieldRow())
  },
  render(container, context) {
    container.append(
      wizardNote(
        'Each field is typed by an EDT or an enum: pick an existing one by name, or choose “new EDT” to co-generate it with the table.',
      ),
      rowTableEditor({
        listId: 'fields',
        rows: context.fields,
        addLabel: '+ Add field',
        newRow: newTableFieldRow,
        renderRow(cell, row) {
          // The input for a new name edits `newEdtName` but carries the field id of `edtName`,
          // because validation reports issues of either name under that one id.
          const createEdtInput = () =>
            row.source === 'new'
              ? textControl({ ...cell('newEdtName'), fieldId: cell('edtName').fieldId }, 'New EDT name')
              : nameControl(
                  cell('edtName', () => typeBox.update()),
                  'EDT or enum name',
                  suggestFieldTypes,
                )
          const enumInput = nameControl(trimmed(cell('enumName')), 'Enum name', () => ({ types: ['AxEnum'] }))
          // The result depends on source and type, so this runs after a change of either, and once
          // when the row is first drawn.
          const showEnumInput = () => {
            enumInput.hidden = !hasNewEnumEdt(row)
          }
          // For a new EDT the box is given an empty name, so that an `edtName` left over from the
          // other source plays no part.
          const typeBox = createTypeBox(cell('type', showEnumInput), () =>
            row.source === 'new' ? '' : row.edtName,
          )
          let edtInput = createEdtInput()
          // Swaps this one control and leaves the rest of the row in place. `edtInput` has to be
          // reassigned, or the next switch would try to replace a control that is no longer in the
          // row.
          const switchEdtInput = () => {
            const previous = edtInput
            edtInput = createEdtInput()
            previous.replaceWith(edtInput)
            typeBox.update()
            showEnumInput()
          }
          showEnumInput()
          return [
            textControl(cell('name'), 'Field name'),
            selectControl(cell('source', switchEdtInput), 'EDT source', EDT_SOURCES),
            typeBox.control,
            edtInput,
            enumInput,
          ]
        },
      }),
    )
  },
  validate: validateTableFields,
  // Gives one reference per row. With a new EDT, only the enum is expected to exist already; for
  // other types the name is blank, so a leftover enum name isn't looked up.
  references: ({ fields }) =>
    fields.map((row, index) =>
      row.source === 'new'
        ? {
            fieldId: `fields.${index}.enumName`,
            name: hasNewEnumEdt(row) ? row.enumName : '',
            types: ['AxEnum'],
          }
        : { fieldId: `fields.${index}.edtName`, name: row.edtName, types: FIELD_TYPE_ELEMENTS },
    ),
}

/**
 * With an existing source the request holds name, type and EDT. With a new one, type `string` adds
 * the default string size and type `enum` adds the enum name; for other types both stay undefined.
 */
export function tableWizardFieldRequest(row: TableFieldRow) {
  const { name, source, type, edtName, newEdtName } = row
  if (source !== 'new') return { name, type, edt: edtName }
  const stringSize = type === 'string' ? DEFAULT_STRING_SIZE : undefined
  const enumType = hasNewEnumEdt(row) ? row.enumName : undefined
  return { name, type, enumType, newEdt: { name: newEdtName, baseType: type, stringSize } }
}

function hasNewEnumEdt({ source, type }: TableFieldRow): boolean {
  return source === 'new' && type === 'enum'
}

function newTableFieldRow(): TableFieldRow {
  return { name: '', source: 'existing', type: 'string', edtName: '', newEdtName: '', enumName: '' }
}

function validateTableFields({ name: tableName, fields }: TableFieldsContext) {
  // Fields and new EDTs are checked separately, so a field may share its name with its new EDT.
  // EDT names enter their check only in rows with the source `new`, so several fields can use the
  // same existing EDT.
  const isDuplicateField = createDuplicateCheck()
  const isDuplicateEdt = createDuplicateCheck()
  return [
    ...errorIf(fields.length === 0, undefined, 'Add at least one field.'),
    ...fields.flatMap((row, index) => {
      const { name, source, edtName, newEdtName, enumName } = row
      const [nameId, edtId] = [`fields.${index}.name`, `fields.${index}.edtName`]
      const nameIssues = validateXppIdentifier(name, nameId, `Field #${index + 1} name`)
      // Looked up only for a name that passed the identifier check, so an empty or malformed name
      // doesn't get a second message from here.
      const problem = nameIssues.length === 0 ? findFieldNameProblem(name) : undefined
      return [
        ...nameIssues,
        ...errorIf(isDuplicateField(name), nameId, `Duplicate field name "${name}".`),
        ...errorIf(problem !== undefined, nameId, `${fieldLabel(name, index)}: ${problem}.`),
        ...(source === 'new'
          ? [
              ...validateXppIdentifier(newEdtName, edtId, `${fieldLabel(name, index)} new EDT name`),
              ...errorIf(
                newEdtName !== '' && sameName(newEdtName, tableName),
                edtId,
                `New EDT "${newEdtName}" can't have the name of the table.`,
              ),
              ...errorIf(
                isDuplicateEdt(newEdtName),
                edtId,
                `New EDT "${newEdtName}" is requested by more than one field.`,
              ),
              ...(hasNewEnumEdt(row)
                ? validateExistingName(
                    enumName,
                    `fields.${index}.enumName`,
                    `${fieldLabel(name, index)} enum`,
                  )
                : []),
            ]
          : validateExistingName(edtName, edtId, `${fieldLabel(name, index)} EDT`)),
      ]
    }),
  ]
}
