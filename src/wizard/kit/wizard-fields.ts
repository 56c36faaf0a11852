import { h } from '../../dom/h'
import { createEditableRows } from '../../widgets/editable-rows'
import {
  createCheckboxField,
  createField,
  type Field,
  type SelectOption,
  selectInput,
  textInput,
} from '../../widgets/fields'
import { type NameSource, suggestIndexedNames } from '../../widgets/name-suggestions'
import { addSuggestions, type Suggestion } from '../../widgets/suggestion-field'
import { markChanged } from './defaults'

/** Raised by widgets that change the context without an "input" event; the dialog treats both alike. */
export const FIELD_INPUT_EVENT = 'xpp-wizard-field-input'

export const LABEL_PLACEHOLDER = '@Label:Reference'

/** Connects a control to a value of the context. The control reads it once, when it is created. */
export interface Binding<Value> {
  fieldId: string
  get(): Value
  set(value: Value): void
}

interface RowTableSpec<Row extends object> {
  /** The first segment of the field ids of the rows' controls. */
  listId: string
  /** The list in the context; it is changed in place. */
  rows: Row[]
  addLabel: string
  newRow(): Row
  /** Returns the row's controls. `bindCell` is `bind` for this row. */
  renderRow(
    bindCell: <Key extends keyof Row & string>(key: Key, onSet?: () => void) => Binding<Row[Key]>,
    row: Row,
  ): HTMLElement[]
}

/** Binds a property, whose name is the field id. `onSet` runs after every change by the user. */
export function bind<Target extends object, Key extends keyof Target & string>(
  target: Target,
  key: Key,
  onSet?: () => void,
): Binding<Target[Key]> {
  return {
    fieldId: key,
    get: () => target[key],
    set(value) {
      target[key] = value
      markChanged(target, key)
      onSet?.()
    },
  }
}

/** Stores the text without its surrounding spaces. */
export function trimmed(binding: Binding<string>): Binding<string> {
  return { ...binding, set: (text) => binding.set(text.trim()) }
}

/** Edits a list as comma-separated text. */
export function commaList({ fieldId, get, set }: Binding<string[]>): Binding<string> {
  return { fieldId, get: () => get().join(', '), set: (text) => set(splitCommaList(text)) }
}

export function splitCommaList(text: string): string[] {
  return text.split(',').flatMap((entry) => entry.trim() || [])
}

export function textField(binding: Binding<string>, label: string, placeholder = ''): HTMLElement {
  return labelled(label, textControl(binding, placeholder)).element
}

/** A text field for the name of something that exists; the index suggests what `source` asks for. */
export function nameField(
  binding: Binding<string>,
  label: string,
  placeholder: string,
  source: NameSource,
): HTMLElement {
  const field = labelled(label, textControl(binding, placeholder))
  suggestIndexedNames(field, source)
  return field.element
}

/** Like `nameField`, for a comma-separated list. */
export function nameListField(
  binding: Binding<string[]>,
  label: string,
  placeholder: string,
  source: NameSource,
): HTMLElement {
  const field = labelled(label, textControl(commaList(binding), placeholder))
  suggestIndexedNames(field, source, ',')
  return field.element
}

/** Like `nameField`, without a label, for a row. */
export function nameControl(
  binding: Binding<string>,
  placeholder: string,
  source: NameSource,
  separators?: string,
): HTMLElement {
  const control = textControl(binding, placeholder)
  const element = h('div', { className: 'wizard-name-cell' }, control)
  suggestIndexedNames({ element, control }, source, separators)
  return element
}

export function optionalLabelField(context: { label: string }): HTMLElement {
  return textField(bind(context, 'label'), 'Label (optional)', LABEL_PLACEHOLDER)
}

/** The suggestions are filled in once, when they arrive. */
export function suggestingField(
  binding: Binding<string>,
  label: string,
  placeholder: string,
  suggestions: Promise<readonly Suggestion[]>,
  separators?: string,
): HTMLElement {
  const field = labelled(label, textControl(binding, placeholder))
  void suggestions.then(addSuggestions(field, separators).set)
  return field.element
}

export function readOnlyField(fieldId: string, label: string, value: string): HTMLElement {
  return labelled(label, identify(textInput({ value, disabled: true }), fieldId)).element
}

export function selectField(
  binding: Binding<string>,
  label: string,
  choices: readonly SelectOption[],
): HTMLElement {
  return labelled(label, selectControl(binding, label, choices)).element
}

export function checkboxField({ fieldId, get, set }: Binding<boolean>, label: string): HTMLElement {
  const field = createCheckboxField(label, { checked: get(), onchange: () => set(field.control.checked) })
  identify(field.control, fieldId)
  field.element.classList.add('wizard-field-checkbox')
  return withFieldClasses(field).element
}

/** A checkbox, followed by the text fields that can be edited only while it is ticked. */
export function optionalFields(
  box: Binding<boolean>,
  boxLabel: string,
  ...fields: HTMLElement[]
): HTMLElement[] {
  const inputs = fields.flatMap((field) => [...field.querySelectorAll('input')])
  const update = () => {
    for (const input of inputs) input.disabled = !box.get()
  }
  update()
  const set = (value: boolean) => {
    box.set(value)
    update()
  }
  return [checkboxField({ ...box, set }, boxLabel), ...fields]
}

/** An input without a label, for a row. */
export function textControl({ fieldId, get, set }: Binding<string>, placeholder: string): HTMLInputElement {
  const input = textInput({ value: get(), placeholder, oninput: () => set(input.value) })
  return identify(input, fieldId)
}

export function textAreaControl(
  { fieldId, get, set }: Binding<string>,
  placeholder: string,
): HTMLTextAreaElement {
  const area = h('textarea', { value: get(), placeholder, rows: 4, spellcheck: false })
  area.oninput = () => set(area.value)
  return identify(area, fieldId)
}

/** A drop-down without a visible label, for a row. */
export function selectControl(
  { fieldId, get, set }: Binding<string>,
  ariaLabel: string,
  choices: readonly SelectOption[],
): HTMLSelectElement {
  const select = selectInput(choices, { value: get(), ariaLabel, onchange: () => set(select.value) })
  return identify(select, fieldId)
}

export function rowTableEditor<Row extends object>(spec: RowTableSpec<Row>): HTMLElement {
  const { listId, rows } = spec
  const editor = createEditableRows({
    addLabel: spec.addLabel,
    classes: {
      root: 'wizard-table-editor',
      rows: 'wizard-table-rows',
      row: 'wizard-table-row',
      add: 'wizard-table-add',
      remove: 'wizard-table-remove',
    },
    rowCount: () => rows.length,
    addRow() {
      rows.push(spec.newRow())
      notifyFieldInput(editor)
    },
    removeRow(index) {
      rows.splice(index, 1)
      notifyFieldInput(editor)
    },
    renderRow(element, index) {
      const row = rows[index]
      if (row === undefined) return
      element.append(
        ...spec.renderRow(
          (key, onSet) => ({ ...bind(row, key, onSet), fieldId: `${listId}.${index}.${key}` }),
          row,
        ),
      )
    },
  })
  return editor
}

export function wizardNote(text: string): HTMLElement {
  return h('p', { className: 'wizard-field-note note' }, text)
}

export function notifyFieldInput(element: HTMLElement): void {
  element.dispatchEvent(new Event(FIELD_INPUT_EVENT, { bubbles: true }))
}

/** The id of the control that an issue or a reference is about: the entries of a comma list share one input. */
export function controlFieldId(fieldId: string): string {
  return fieldId.replace(/\.\d+$/, '')
}

export function findControl(container: HTMLElement, fieldId: string): HTMLElement | null {
  return container.querySelector(`#${CSS.escape(controlId(fieldId))}`)
}

/**
 * Appends the fields that `create` returns. It receives a function that creates them again, for a choice that
 * changes other fields; the focus stays on the same field.
 */
export function appendDependentFields(
  container: HTMLElement,
  create: (redraw: () => void) => HTMLElement[],
): void {
  const group = h('div', { className: 'wizard-fields' })
  container.append(group)
  redraw()

  function redraw() {
    const focused = document.activeElement
    const fieldId = focused instanceof HTMLElement && group.contains(focused) && focused.dataset.fieldId
    group.replaceChildren(...create(redraw))
    if (fieldId) findControl(group, fieldId)?.focus()
  }
}

function controlId(fieldId: string): string {
  return `wizard-f-${fieldId}`
}

function identify<Control extends HTMLElement>(control: Control, fieldId: string): Control {
  control.id = controlId(fieldId)
  control.dataset.fieldId = fieldId
  control.classList.add('wizard-field-input')
  return control
}

export function labelled<Control extends HTMLElement>(label: string, control: Control): Field<Control> {
  return withFieldClasses(createField(label, control))
}

function withFieldClasses<Control extends HTMLElement>(field: Field<Control>): Field<Control> {
  field.element.classList.add('wizard-field')
  field.element.dataset.fieldId = field.control.dataset.fieldId
  field.label.classList.add('wizard-field-label')
  return field
}
