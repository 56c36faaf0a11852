import './fields.css'
import { h } from '../dom/h'
import { rowText } from '../dom/shown-text'

/** A control with its label. Callers add their own classes and data attributes to the three elements. */
export interface Field<Control extends HTMLElement> {
  element: HTMLElement
  label: HTMLLabelElement
  control: Control
}

/** A string is both value and label. `text` is the element's text if that differs from the displayed label. */
export type SelectOption =
  string | { value: string; label: string; text?: string; disabled?: boolean; tooltip?: string }

export type InputProps = Partial<HTMLInputElement>
type SelectProps = Partial<Omit<HTMLSelectElement, 'options'>>

let generatedIds = 0

export function createTextField(label: string, props: InputProps = {}): Field<HTMLInputElement> {
  return createField(label, textInput(props))
}

export function createSelectField(
  label: string,
  options: readonly SelectOption[],
  props: SelectProps = {},
): Field<HTMLSelectElement> {
  return createField(label, selectInput(options, props))
}

/** A checkbox, or with `type: 'radio'` a radio button, left of its label. The tooltip covers the whole row. */
export function createCheckboxField(
  text: string | HTMLElement,
  { title, ...props }: InputProps = {},
): Field<HTMLInputElement> {
  const control = h('input', { type: 'checkbox', ...props })
  const label = h(
    'label',
    { className: 'checkbox-label' },
    control,
    typeof text === 'string' ? h('span', { className: 'row-text' }, text) : text,
  )
  const element = h('div', { className: 'checkbox-field' }, label)
  if (title) element.title = title
  return { element, label, control }
}

/** Puts a label above any control. `companions` are placed right of it: a "Browse…" button, more inputs. */
export function createField<Control extends HTMLElement>(
  text: string,
  control: Control,
  ...companions: HTMLElement[]
): Field<Control> {
  const label = h('label', { className: 'form-field-label', htmlFor: ensureId(control) }, text)
  const content =
    companions.length > 0 ? h('div', { className: 'form-field-row' }, control, ...companions) : control
  return { element: h('div', { className: 'form-field' }, label, content), label, control }
}

/** Lays out short fields in two columns; a field with the class "wide" spans both. */
export function fieldColumns(...fields: HTMLElement[]): HTMLElement {
  return h('div', { className: 'field-columns' }, ...fields)
}

/** A framed group of fields with a title. */
export function fieldGroup(title: string, ...fields: HTMLElement[]): HTMLFieldSetElement {
  return h('fieldset', { className: 'field-group' }, h('legend', {}, title), ...fields)
}

/** A one-line input without a label; spell checking and the browser's autofill are off. */
export function textInput(props: InputProps = {}): HTMLInputElement {
  return h('input', { type: 'text', spellcheck: false, autocomplete: 'off', ...props })
}

/** A drop-down without a label. `value` is treated as in `setOptions`. */
export function selectInput(options: readonly SelectOption[], { value, ...props }: SelectProps = {}) {
  const select = h('select', props)
  setOptions(select, options, value)
  return select
}

/**
 * A drop-down that Escape or a click elsewhere closes without choosing, if the browser supports it (see fields.css). While
 * its list is open, the focus is on an option.
 */
export function cancelableSelect(options: readonly SelectOption[], props?: SelectProps): HTMLSelectElement {
  const select = selectInput(options, props)
  select.classList.add('cancelable-select')
  // After a shortcut such as Ctrl+P, the open list would cover what has the focus now.
  select.addEventListener('focusout', ({ target, relatedTarget }) => {
    const isLeavingList = target instanceof HTMLOptionElement && relatedTarget instanceof Node
    if (isLeavingList && !select.contains(relatedTarget)) closeOpenList()
  })
  return select
}

/** A select has no method for it, but a new popover closes those that are open. */
function closeOpenList() {
  const popover = h('div', { popover: 'auto' })
  document.body.append(popover)
  popover.showPopover()
  popover.remove()
}

/** A drop-down whose change has an effect at once, such as a checkout. Only Enter or a click chooses an option. */
export function actionSelect(options: readonly SelectOption[], props: SelectProps): HTMLSelectElement {
  return cancelableSelect(options, { ...props, onkeydown: openOnChoosingKey })
}

/** While the list is closed, arrow keys and letters would change the value with every press; this opens it instead. */
function openOnChoosingKey(event: KeyboardEvent) {
  const { key, target, currentTarget: select } = event
  if (target !== select || !/^(Arrow.*|Page.*|Home|End|[^ ])$/.test(key)) return
  if (event.ctrlKey || event.altKey || event.metaKey) return
  // A letter goes on to the open list, but the browser's own one would choose with it.
  if (key.length > 1 || !CSS.supports('appearance', 'base-select')) event.preventDefault()
  ;(select as HTMLSelectElement).showPicker()
}

/**
 * Replaces the options and selects `value`, or the first enabled option without one. A value that is not among the
 * options is added to them, so that a stored value is never shown, or saved, as a different one.
 */
export function setOptions(
  select: HTMLSelectElement,
  options: readonly SelectOption[],
  value?: string,
): void {
  const elements = options.map(optionElement)
  if (value !== undefined && !elements.some((option) => option.value === value))
    elements.push(optionElement(value))
  // Replacing the options of an open drop-down would reset its highlight.
  const isUnchanged =
    elements.length === select.length &&
    elements.every((option, index) => option.isEqualNode(select.item(index)))
  if (!isUnchanged) {
    const focused = document.activeElement
    const hadFocus = focused instanceof HTMLOptionElement && select.contains(focused)
    select.replaceChildren(...elements)
    // Without a focused option, the list that `cancelableSelect` shows would ignore the keyboard.
    if (hadFocus) (elements.find((option) => option.value === focused.value) ?? elements[0])?.focus()
  }
  if (value === undefined) select.selectedIndex = elements.findIndex((option) => !option.disabled)
  else if (select.value !== value) select.value = value
}

/** Shows or removes the red border of a control. */
export function setInvalid(control: HTMLElement, isInvalid: boolean): void {
  control.ariaInvalid = isInvalid ? 'true' : null
}

/** Returns the element's id, after giving it a unique one if it has none. */
export function ensureId(element: HTMLElement): string {
  element.id ||= `control-${++generatedIds}`
  return element.id
}

/** Returns the elements inside `container` that the Tab key reaches, in document order. */
export function tabStops(container: HTMLElement): HTMLElement[] {
  return [
    ...container.querySelectorAll<HTMLElement>(
      'button, input, select, textarea, summary, a[href], [tabindex]',
    ),
  ].filter((element) => element.tabIndex >= 0 && !element.matches(':disabled') && element.checkVisibility())
}

function optionElement(option: SelectOption): HTMLOptionElement {
  if (typeof option === 'string') return h('option', { value: option }, rowText(option))
  const { value, label, text = label, disabled = false, tooltip = '' } = option
  const element = h('option', { value, disabled, title: tooltip }, text)
  if (text !== label) element.label = label
  return element
}
