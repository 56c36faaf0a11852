import { h } from '../dom/h'
import { iconButton } from './buttons'
import { createIcon, type Icon } from './icon'

/** What a tree row shows after its chevron, from left to right. */
export interface RowContent {
  icon?: Icon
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

/** False for a row with only a label, which is rendered as a bare text node for speed. */
export const isDecorated = ({ icon, marker, detail, actions }: RowContent) =>
  Boolean(icon || marker || detail || actions?.length)

/** Appends the content to a row that has none yet. */
export function renderRowContent(row: HTMLElement, content: RowContent): void {
  const { icon, label, marker, detail, actions } = content
  if (icon) row.append(createIcon(icon))
  row.append(isDecorated(content) ? h('span', { className: 'row-text' }, label) : label)
  if (marker) row.append(createIcon(marker))
  // The space separates label and detail in the row's text; it is not rendered.
  if (detail) row.append(h('span', { className: 'row-detail' }, ` ${detail}`))
  if (!actions?.length) return
  const buttons = actions.map(({ icon, tooltip, className, disabled }) =>
    iconButton(icon, tooltip, { className, disabled }),
  )
  row.append(h('span', { className: 'row-actions' }, ...buttons))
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
  if (a.icon === b.icon && a.actions === b.actions) return true
  return JSON.stringify([a.icon, a.actions]) === JSON.stringify([b.icon, b.actions])
}

/** Returns the action whose button contains `target`. */
export function actionAt(target: Element, row: HTMLElement, { actions }: RowContent): RowAction | undefined {
  return actions?.[actionIndex(target, row)]
}

const actionButtons = (row: HTMLElement) => [...row.querySelectorAll<HTMLElement>('.row-actions > button')]

const actionIndex = (target: Element | null, row: HTMLElement) =>
  actionButtons(row).findIndex((button) => button.contains(target))
