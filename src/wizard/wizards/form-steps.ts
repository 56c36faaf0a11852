// What the form, dialog, list page and details wizards share.
import type { FormButtonSet } from '@tarn-forge/scaffolding/builders/form-params'
import type { WizardPrefill } from '../../dom/page-events'
import { basicsContext } from '../kit/basics-step'
import {
  createDuplicateCheck,
  errorIf,
  validateExistingField,
  validateExistingName,
  validateOptionalIdentifier,
} from '../kit/validation'
import {
  type BasicsContext,
  type FieldReference,
  prefillTarget,
  unlessBlank,
  type ValidationIssue,
  type WizardStep,
} from '../kit/wizard-definition'
import { bind, nameField, optionalFields, textField, trimmed, wizardNote } from '../kit/wizard-fields'

export const BUTTON_SET_CHOICES: { value: FormButtonSet; label: string }[] = [
  { value: 'okCancel', label: 'OK and Cancel' },
  { value: 'yesNo', label: 'Yes and No' },
]

/**
 * menuItemName and menuItemLabel keep their text while menuItem is off; validateMenuItem and
 * commonFormParams then ignore them.
 */
export interface FormContext extends BasicsContext {
  caption: string
  menuItem: boolean
  menuItemName: string
  menuItemLabel: string
}

/** The elements that a form or query can have as a data source. */
export const DATA_SOURCE_TYPES = ['AxTable', 'AxView', 'AxMap', 'AxDataEntityView']

export const INDEX_NOTE =
  'The list comes from the metadata index; free text is allowed (the index may be stale).'

/**
 * Passed as a callback to name fields, so that they suggest the same types that the references
 * name.
 */
export const suggestDataSources = () => ({ types: DATA_SOURCE_TYPES })

/**
 * Contexts spread this object into themselves, so its values are copied and edits in one wizard
 * don't reach another.
 */
export const FORM_DEFAULTS = { caption: '', menuItem: true, menuItemName: '', menuItemLabel: '' }

/** For a form over one table. A table that the wizard was opened from doesn't become the form's name. */
export function tableFormContext(prefill: WizardPrefill): FormContext {
  // The cleared name has to be spread last to override the one from basicsContext. Without a table
  // the condition is false, and spreading false adds nothing, so a prefilled name survives.
  const isFromTable = prefillTarget(prefill, 'AxTable') !== ''
  return { ...basicsContext(prefill), ...FORM_DEFAULTS, ...(isFromTable && { name: '' }) }
}

/** The step that names the form's main table. `key` is its property in the context. */
export function tableStep<Key extends string>(
  id: string,
  key: Key,
  title: string,
  note: string,
): WizardStep<Record<Key | 'caption', string>> {
  // The key serves as context property, as field id of the validation issues and as field id of
  // the reference, so the three stay in line whatever property a wizard picks, such as 'table'.
  return {
    id,
    title,
    render: (container, context) =>
      container.append(
        nameField(
          trimmed(bind<Record<Key, string>, Key>(context, key)),
          title,
          'AxTable name',
          suggestDataSources,
        ),
        wizardNote(note),
        textField(
          bind<{ caption: string }, 'caption'>(context, 'caption'),
          "Caption (blank = the table's label)",
        ),
      ),
    validate: (context) => validateExistingName(context[key], key, title),
    references: (context) => [{ fieldId: key, name: context[key], types: DATA_SOURCE_TYPES }],
  }
}

export function menuItemStep(note: string): WizardStep<FormContext> {
  return {
    id: 'menuItem',
    title: 'Menu item',
    render: (container, context) =>
      container.append(...menuItemFields(context, 'Generate a display menu item', 'form'), wizardNote(note)),
    validate: validateMenuItem,
  }
}

export function menuItemFields(context: FormContext, boxLabel: string, noun: string): HTMLElement[] {
  return optionalFields(
    bind(context, 'menuItem'),
    boxLabel,
    textField(bind(context, 'menuItemName'), `Menu item name (blank = ${noun} name)`),
    textField(bind(context, 'menuItemLabel'), 'Menu item label (optional)'),
  )
}

/**
 * A blank name is accepted because commonFormParams replaces it with the form's name. With the box
 * off nothing is checked, so leftover text can't block the step.
 */
export function validateMenuItem({ menuItem, menuItemName }: FormContext): ValidationIssue[] {
  return menuItem ? validateOptionalIdentifier(menuItemName, 'menuItemName', 'Menu item name') : []
}

/**
 * Issues for a single field carry its zero-based position, so the first column has the id
 * 'gridFields.0' but reads 'Grid field #1'. An empty list is reported on the field as a whole.
 */
export function validateGridFields(gridFields: string[], emptyMessage: string): ValidationIssue[] {
  const isDuplicate = createDuplicateCheck()
  return [
    ...errorIf(gridFields.length === 0, 'gridFields', emptyMessage),
    ...gridFields.flatMap((field, index) => [
      ...validateExistingField(field, `gridFields.${index}`, `Grid field #${index + 1}`),
      ...errorIf(isDuplicate(field), `gridFields.${index}`, `Duplicate grid field "${field}".`),
    ]),
  ]
}

export function fieldReferences(fieldId: string, table: string, names: readonly string[]): FieldReference[] {
  return names.map((name) => ({ fieldId, name, table }))
}

/**
 * For a form 'CustList' with the box on and a blank menu item name, the menu item is named
 * 'CustList' too; with the box off menuItem is undefined, whatever was typed.
 */
export function commonFormParams({ name, caption, menuItem, menuItemName, menuItemLabel }: FormContext) {
  return {
    name,
    caption: unlessBlank(caption),
    menuItem: menuItem ? { name: menuItemName.trim() || name, label: unlessBlank(menuItemLabel) } : undefined,
  }
}
