import { h } from '../dom/h'
import { isLeaving, onEditEnd } from '../dom/is-leaving'
import { rowText } from '../dom/shown-text'
import { cancelableSelect, type SelectOption, setInvalid, setOptions, textInput } from './fields'

/**
 * The value of a property and how it is edited. Typed text is committed by Enter or by leaving the field, and reported to
 * the `onChange` that belongs to the value that the user has replaced. Escape discards it.
 */
export type EditorValue =
  | { kind: 'readonly'; value: string }
  | {
      kind: 'text'
      value: string
      placeholder?: string
      /** Why the value was refused. Enter reports it again. */
      problem?: string
      /** Called by Escape, to show the property's actual value again in place of a refused one. */
      discard?(): void
      onChange(value: string): void
    }
  /** An empty field is `undefined`; text that is not a number is not reported. */
  | { kind: 'number'; value: number | undefined; onChange(value: number | undefined): void }
  | { kind: 'checkbox'; value: boolean; onChange(value: boolean): void }
  | { kind: 'select'; value: string; options: readonly SelectOption[]; onChange(value: string): void }

/** A field with a megabyte of text would block the page at every change. Only the start of it is shown. */
const MAX_EDITABLE_LENGTH = 20_000

export interface PropertyEditor {
  readonly control: HTMLElement
  /** Shows the current value, unless the user has typed text that is not committed yet. */
  refresh(): void
  /** Reports typed text that is not committed yet. */
  commit?(): void
}

/** `current` returns the property's latest value, which is always of the same kind. */
export function createPropertyEditor(current: () => EditorValue): PropertyEditor {
  switch (current().kind) {
    case 'readonly':
      return readonlyEditor(current)
    case 'checkbox':
      return checkboxEditor(current)
    case 'select':
      return selectEditor(current)
    case 'text':
    case 'number':
      return inputEditor(current)
  }
}

/** An input would join the lines. A property that gets or loses its line breaks needs a new editor. */
export function hasSeveralLines(property: EditorValue): boolean {
  return property.kind === 'text' && property.value.includes('\n')
}

function readonlyEditor(current: () => EditorValue): PropertyEditor {
  const control = h('output', { className: 'row-text', ariaLive: 'off' })
  return {
    control,
    refresh() {
      control.title = `${current().value}`
      control.value = rowText(control.title)
    },
  }
}

function checkboxEditor(current: () => EditorValue): PropertyEditor {
  const control = h('input', { type: 'checkbox' })
  control.onchange = () => {
    const property = current()
    if (property.kind === 'checkbox') property.onChange(control.checked)
  }
  return {
    control,
    refresh() {
      control.checked = current().value === true
    },
  }
}

function selectEditor(current: () => EditorValue): PropertyEditor {
  const control = cancelableSelect([])
  control.onchange = () => {
    const property = current()
    if (property.kind === 'select') property.onChange(control.value)
  }
  // Otherwise the arrow keys would only open the list, and Tab would close it without choosing.
  control.onkeydown = (event) => {
    const { key, target, altKey } = event
    const step = { ArrowDown: 1, ArrowUp: -1 }[key]
    if (target instanceof HTMLOptionElement) {
      if (key === 'Tab') choose(target.index)
    } else if (step && !altKey) {
      event.preventDefault()
      choose(control.selectedIndex + step)
    }
  }

  function choose(index: number) {
    if (index === control.selectedIndex || !control.item(index)) return
    control.selectedIndex = index
    for (const type of ['input', 'change']) control.dispatchEvent(new Event(type, { bubbles: true }))
  }

  return {
    control,
    refresh() {
      const property = current()
      if (property.kind === 'select') setOptions(control, property.options, property.value)
    },
  }
}

function inputEditor(current: () => EditorValue): PropertyEditor {
  const control = hasSeveralLines(current())
    ? h('textarea', { rows: 3, spellcheck: false })
    : textInput(current().kind === 'number' ? { type: 'number', step: 'any' } : {})
  // `defaultValue` is the text that was last shown or reported; anything else in the control is an edit in progress.
  /** The property as it was when this edit began. Its value may have changed since. */
  let edited: EditorValue | undefined

  function commit() {
    if (control.value !== control.defaultValue && !control.validity.badInput) report()
  }

  function report() {
    control.defaultValue = control.value
    const property = edited ?? current()
    edited = undefined
    if (property.kind === 'text') {
      // A text area returns every line break as LF.
      const lineBreak = property.value.includes('\r\n') ? '\r\n' : '\n'
      property.onChange(control.value.replaceAll('\n', lineBreak))
    } else if (property.kind === 'number')
      property.onChange(control.value ? Number(control.value) : undefined)
  }

  /** Returns false if there is nothing to discard. */
  function discard() {
    const property = current()
    const discardRefused = property.kind === 'text' ? property.discard : undefined
    const isTyped = control.value !== control.defaultValue || control.validity.badInput
    if (!isTyped && !discardRefused) return false
    control.value = control.defaultValue
    refresh()
    discardRefused?.()
    return true
  }

  function refresh() {
    const property = current()
    const problem = property.kind === 'text' ? property.problem : undefined
    setInvalid(control, problem !== undefined)
    control.title = problem ?? ''
    control.placeholder = (property.kind === 'text' && property.placeholder) || ''
    const isEditing = document.activeElement === control && control.value !== control.defaultValue
    if (isEditing) {
      edited ??= property
      return
    }
    edited = property
    // Assigning the text that is already there does not move the caret.
    const value = `${property.value ?? ''}`
    control.readOnly = value.length > MAX_EDITABLE_LENGTH
    control.value = control.readOnly ? rowText(value) : value
    control.defaultValue = control.value
  }

  // "change" alone misses an edit that restores the text the field had when it was focused.
  onEditEnd(control, commit)
  control.onkeydown = (event) => {
    const { key, isComposing, defaultPrevented } = event
    if (isComposing || defaultPrevented) return
    if (key === 'Escape' && discard()) event.preventDefault()
    if (key !== 'Enter' || control instanceof HTMLTextAreaElement) return
    if (control.ariaInvalid === 'true') report()
    else commit()
  }
  control.onblur = () => {
    if (!isLeaving(control)) return
    if (control.validity.badInput) refresh()
    else commit()
  }
  return { control, refresh, commit }
}
