import { h } from '../dom/h'
import { rowText } from '../dom/shown-text'
import { iconButton } from './buttons'
import { createIcon, type Icon, setGlyph } from './icon'
import { fitsAnyRow, rowLabel } from './row-label'

/** What a tree row shows after its chevron, from left to right. */
export interface RowContent {
  icon?: Icon
  /** A button before the label that is always shown. Tab reaches it only from its own row. */
  leadingAction?: RowAction
  label: string
  /** A symbol right after the label; compared by identity. */
  marker?: Icon
  /** Dim text after the label; truncated before the label is. */
  detail?: string
  /** Buttons at the right edge, shown on hover, focus and selection. Tab moves from the row to them. */
  actions?: RowAction[]
}

export interface RowAction {
  icon: Icon
  tooltip: string
  className?: string
  disabled?: boolean
  run(): void
}

/** False for a row with only a short label, which is rendered as a bare text node for speed. */
export const isDecorated = ({ label, icon, leadingAction, marker, detail, actions }: RowContent) =>
  Boolean(icon || leadingAction || marker || detail || actions?.length || !fitsAnyRow(label))

/** Appends the content to a row that has none yet. */
export function renderRowContent(row: HTMLElement, content: RowContent): void {
  const { icon, leadingAction, marker, detail, actions } = content
  if (icon) row.append(createIcon(icon))
  if (leadingAction) {
    const button = actionButton(leadingAction)
    button.classList.add('row-leading-action')
    button.tabIndex = row.tabIndex
    row.append(button)
  }
  row.append(isDecorated(content) ? rowLabel(content.label) : content.label)
  if (marker) row.append(createIcon(marker))
  // The space separates label and detail in the row's text; it is not rendered.
  if (detail) row.append(h('span', { className: 'row-detail' }, ` ${rowText(detail)}`))
  if (!actions?.length) return
  row.append(h('span', { className: 'row-actions' }, ...actions.map(actionButton)))
}

/** Replaces the icon of a row that has one. */
export function replaceRowIcon(row: HTMLElement, icon: Icon): void {
  const shown = row.querySelector(':scope > :is(.glyph-icon, .svg-icon)')
  if ('glyph' in icon && shown instanceof HTMLSpanElement) setGlyph(shown, icon)
  else shown?.replaceWith(createIcon(icon))
}

/** Adds the row and its leading action to the Tab order, or removes them from it. */
export function setTabStop(row: HTMLElement, isTabStop: boolean): void {
  row.tabIndex = isTabStop ? 0 : -1
  row.querySelector('.row-leading-action')?.setAttribute('tabindex', `${row.tabIndex}`)
}

/** Replaces everything but the chevron. If an action button had the focus, its successor or the row gets it. */
export function replaceRowContent(row: HTMLElement, content: RowContent): void {
  const focusedIndex = actionIndex(document.activeElement, row)
  if (focusedIndex >= 0) row.focus({ preventScroll: true })
  row.replaceChildren(...row.querySelectorAll('.tree-chevron'))
  renderRowContent(row, content)
  actionButtons(row)[focusedIndex]?.focus({ preventScroll: true })
}

/** Compares what is visible; the actions' callbacks are ignored. */
export function hasSameContent(a: RowContent, b: RowContent): boolean {
  if (a.label !== b.label || a.marker !== b.marker || a.detail !== b.detail) return false
  if (a.icon === b.icon && a.leadingAction === b.leadingAction && a.actions === b.actions) return true
  return (
    JSON.stringify([a.icon, a.leadingAction, a.actions]) ===
    JSON.stringify([b.icon, b.leadingAction, b.actions])
  )
}

/** Returns the action whose button contains `target`. */
export function actionAt(
  target: Element,
  row: HTMLElement,
  { leadingAction, actions = [] }: RowContent,
): RowAction | undefined {
  return (leadingAction ? [leadingAction, ...actions] : actions)[actionIndex(target, row)]
}

const actionButton = ({ icon, tooltip, className, disabled }: RowAction) =>
  iconButton(icon, tooltip, { className, disabled })

const actionButtons = (row: HTMLElement) => [
  ...row.querySelectorAll<HTMLElement>('.row-leading-action, .row-actions > button'),
]

const actionIndex = (target: Element | null, row: HTMLElement) =>
  actionButtons(row).findIndex((button) => button.contains(target))
