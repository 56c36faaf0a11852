import './checklist.css'
import { classNames } from '../dom/class-names'
import { h } from '../dom/h'
import { createCheckboxField, createTextField, type InputProps } from './fields'
import { addRowKeys, keepRowFocus } from './row-keys'
import { rowLabel } from './row-label'

export interface ChecklistItem {
  /** The checkbox's value. */
  value: string
  /** Defaults to the value. The filter searches both. */
  label?: string
  checked?: boolean
  disabled?: boolean
  badge?: string
  className?: string
}

interface ChecklistOptions {
  /** The id of the scrolling list. */
  id: string
  /** The accessible name of the list, and the visible label of its filter. */
  label: string
  /** Adds a filter field with these properties above the list. */
  filter?: InputProps
  /** Shown when there is no row to show. */
  emptyText?: string
  onChange?: (value: string, checked: boolean) => void
  /** Called when the user has changed the filter, with the values that it shows and its text in lower case. */
  onFilter?: (shown: string[], query: string) => void
}

export interface Checklist {
  readonly element: HTMLElement
  /** Replaces all items and their check states; the filter text stays. */
  setItems(items: readonly ChecklistItem[]): void
  /** Checks exactly the items with these values, without rebuilding the rows or calling `onChange`. */
  setChecked(values: ReadonlySet<string>): void
  /** In list order, including the items that the filter hides. */
  checkedValues(): string[]
  /** Scrolls the first checked item into view. */
  revealChecked(): void
}

/** A scrolling list of checkboxes. It is one Tab stop; the arrow keys move within it. */
export function createChecklist({
  id,
  label,
  filter,
  emptyText,
  onChange,
  onFilter,
}: ChecklistOptions): Checklist {
  const list = h('div', { id, className: 'checklist-rows field-box', role: 'group', ariaLabel: label })
  const filterField = filter && createTextField(label, filter)
  const element = h('div', { className: 'checklist' }, ...(filterField ? [filterField.element] : []), list)
  let rows: { element: HTMLElement; control: HTMLInputElement; searchText: string }[] = []

  if (filterField) filterField.control.dataset.filter = ''
  addRowKeys(list)
  filterField?.control.addEventListener('input', () => {
    const shown = showMatchingRows()
    list.scrollTop = 0
    const values = shown.map(({ control }) => control.value)
    onFilter?.(values, queryText())
  })

  filterField?.control.addEventListener('keydown', (event) => {
    if (event.key !== 'ArrowDown' || event.isComposing) return
    event.preventDefault()
    list.focus()
  })

  const queryText = () => filterField?.control.value.trim().toLowerCase() ?? ''

  function showMatchingRows() {
    const query = queryText()
    const matching = rows.filter(({ searchText }) => searchText.includes(query))
    list.replaceChildren(...matching.map((row) => row.element))
    if (matching.length === 0 && emptyText) list.append(h('p', { className: 'empty-message' }, emptyText))
    return matching
  }

  function createRow({ value, label = value, checked, disabled, badge, className }: ChecklistItem) {
    const field = createCheckboxField(rowLabel(label), {
      value,
      checked,
      disabled,
      tabIndex: -1,
      title: label,
    })
    field.control.onchange = () => onChange?.(value, field.control.checked)
    field.label.className = classNames(field.label.className, 'row', className)
    if (badge) field.label.append(h('span', { className: 'badge' }, badge))
    return { ...field, searchText: `${value}\n${label}`.toLowerCase() }
  }

  return {
    element,
    setItems(items) {
      rows = items.map(createRow)
      list.style.setProperty('--rows', `${Math.max(rows.length, 1)}`)
      keepRowFocus(list, showMatchingRows)
    },
    setChecked(values) {
      for (const { control } of rows) control.checked = values.has(control.value)
    },
    revealChecked: () =>
      rows.find(({ control }) => control.checked)?.element.scrollIntoView({ block: 'center' }),
    checkedValues: () => rows.filter(({ control }) => control.checked).map(({ control }) => control.value),
  }
}
