import './property-grid.css'
import { h } from '../dom/h'
import { putInOrder } from '../dom/put-in-order'
import { iconButton } from './buttons'
import { ensureId, type Field } from './fields'
import { createIcon, type Icon, resetIcon } from './icon'
import { createPropertyEditor, type EditorValue, hasSeveralLines } from './property-editors'
import { rowLabel } from './row-label'

export type PropertyRow = EditorValue & {
  /** Identifies the row within its section. Set as `data-key`. */
  key: string
  label: string
  tooltip?: string
  /** Explains the value. Shown in an empty field, and as the editor's tooltip. */
  hint?: string
  /** Dims the label, for a property without a value of its own. */
  dimmed?: boolean
  disabled?: boolean
  /** Shown after the label. */
  badge?: Icon
  /** Called once with the field of a text property, to suggest values in it. */
  addSuggestions?(field: Field<HTMLInputElement>): void
  /** Adds a reset button after the editor. */
  reset?: { tooltip: string; run(): void }
}

export interface PropertySection {
  key: string
  /** A section with a title is collapsible. */
  title?: string
  rows: PropertyRow[]
}

export interface PropertyGrid {
  readonly element: HTMLElement
  /**
   * Shows the properties of `subject`. While the subject stays the same, rows are updated in place and keep focus,
   * caret and text being typed. Collapsed sections stay collapsed for every subject.
   */
  show(subject: string, sections: PropertySection[]): void
  /** Commits text that is still being typed; call it before saving. */
  commit(): void
}

/** The elements that show one row or section. */
interface View<Data> {
  element: HTMLElement
  update(data: Data): void
  commit(): void
}

/** Labels on the left, editors on the right. */
export function createPropertyGrid(label: string): PropertyGrid {
  const element = h('div', { className: 'property-grid', role: 'group', ariaLabel: label })
  const collapsedKeys = new Set<string>()
  const sections = createViewList<PropertySection>(
    element,
    ({ key, title }) => `${key}\n${title}`,
    (section) => createSectionView(section, collapsedKeys),
  )
  let shownSubject: string | undefined

  return {
    element,
    show(subject, data) {
      if (subject !== shownSubject) {
        // Text being typed belongs to the previous subject.
        sections.commit()
        sections.update([])
        shownSubject = subject
      }
      sections.update(data)
    },
    commit: sections.commit,
  }
}

/** Keeps the children of `element` in step with a list, reusing the view of each item whose identity is unchanged. */
function createViewList<Data>(
  element: HTMLElement,
  identify: (data: Data) => string,
  createView: (data: Data) => View<Data>,
): View<Data[]> {
  let shown: { identity: string; view: View<Data> }[] = []
  return {
    element,
    update(items) {
      const unused = [...shown]
      shown = items.map((data) => {
        const identity = identify(data)
        const known = unused.find((entry) => entry.identity === identity)
        if (known) unused.splice(unused.indexOf(known), 1)
        const entry = known ?? { identity, view: createView(data) }
        entry.view.update(data)
        return entry
      })
      for (const { view } of unused) view.element.remove()
      const children = shown.map(({ view }) => view.element)
      putInOrder(element, children)
    },
    commit() {
      for (const { view } of shown) view.commit()
    },
  }
}

function createSectionView(
  { key, title }: PropertySection,
  collapsedKeys: Set<string>,
): View<PropertySection> {
  const rows = createViewList<PropertyRow>(
    h('div', { className: 'property-rows' }),
    (row) => `${row.key}\n${row.kind}\n${hasSeveralLines(row)}`,
    createRowView,
  )
  let element = rows.element
  if (title !== undefined) {
    const heading = h(
      'summary',
      { className: 'row section-heading' },
      h('span', { className: 'chevron' }),
      title,
    )
    const details = h('details', { open: !collapsedKeys.has(key) }, heading, rows.element)
    details.ontoggle = () => (details.open ? collapsedKeys.delete(key) : collapsedKeys.add(key))
    element = details
  }
  return { element, update: (section) => rows.update(section.rows), commit: rows.commit }
}

function createRowView(initial: PropertyRow): View<PropertyRow> {
  let row = initial
  const editor = createPropertyEditor(() => row)
  const label = h('label', { htmlFor: ensureId(editor.control) })
  const resetButton = iconButton(resetIcon, '', { onclick: () => row.reset?.run() })
  const element = h('div', { className: 'property-row' }, label, editor.control)
  element.dataset.key = row.key
  const { control } = editor
  if (control instanceof HTMLInputElement) row.addSuggestions?.({ element, label, control })
  // After an edit, Tab moves to the next property, not to the button that would undo the edit.
  control.addEventListener('input', () => {
    resetButton.tabIndex = -1
  })
  control.addEventListener('blur', () => {
    resetButton.tabIndex = 0
  })

  function update(next: PropertyRow) {
    row = next
    label.replaceChildren(rowLabel(row.label))
    if (row.badge) label.append(createIcon(row.badge))
    label.title = row.tooltip ?? row.label
    label.classList.toggle('text-dim', row.dimmed === true)
    editor.control.toggleAttribute('disabled', row.disabled === true)
    editor.refresh()
    if (row.hint) {
      editor.control.title = row.hint
      if (editor.control instanceof HTMLInputElement) editor.control.placeholder ||= row.hint
    }
    if (row.reset && !row.disabled) {
      resetButton.title = resetButton.ariaLabel = row.reset.tooltip
      if (!resetButton.parentElement) element.append(resetButton)
    } else {
      if (document.activeElement === resetButton) editor.control.focus()
      resetButton.remove()
    }
  }

  return { element, update, commit: () => editor.commit?.() }
}
