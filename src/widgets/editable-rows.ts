import './editable-rows.css'
import { classNames } from '../dom/class-names'
import { h } from '../dom/h'
import { iconButton, toolButton } from './buttons'
import { tabStops } from './fields'
import { closeIcon } from './icon'

/** The caller owns the data; the list only draws it. */
interface EditableRowsOptions {
  addLabel: string
  rowCount(): number
  addRow(): void
  removeRow(index: number): void
  /** Appends the row's controls, which share its width equally. */
  renderRow(row: HTMLElement, index: number): void
  classes?: Partial<Record<'root' | 'rows' | 'row' | 'add' | 'remove', string>>
}

/** Rows of controls, each with a remove button, and an add button below. A new row takes the focus. */
export function createEditableRows(options: EditableRowsOptions): HTMLElement {
  const { classes = {} } = options
  const rows = h('div', { className: classNames('editable-rows-body', classes.rows) })
  const addButton = toolButton(options.addLabel, { className: classes.add, onclick: add })
  let removeButtons: HTMLElement[] = []
  render()
  return h('div', { className: classNames('editable-rows', classes.root) }, rows, addButton)

  function render() {
    removeButtons = Array.from({ length: options.rowCount() }, (_, index) =>
      iconButton(closeIcon, `Remove row ${index + 1}`, {
        className: classes.remove,
        onclick: () => remove(index),
      }),
    )
    rows.replaceChildren(
      ...removeButtons.map((removeButton, index) => {
        const row = h('div', { className: classNames('editable-row', classes.row) })
        options.renderRow(row, index)
        row.append(removeButton)
        return row
      }),
    )
  }

  function add() {
    options.addRow()
    render()
    const row = rows.lastElementChild
    if (row instanceof HTMLElement) tabStops(row)[0]?.focus()
  }

  function remove(index: number) {
    options.removeRow(index)
    render()
    const next = removeButtons[index] ?? removeButtons.at(-1) ?? addButton
    next.focus()
  }
}
