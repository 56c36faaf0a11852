/*
 * Draws the rows of Quick Open on top of the shared option list. Items given to `show` become rows
 * in `buildRow`, and a picked row hands its item back through `accept`. Section headings and
 * messages carry no item, so there is no `Choice` in them to accept.
 */
import { h } from '../dom/h'
import { createIcon } from '../widgets/icon'
import { createOptionList } from '../widgets/option-list'
import { rowLabel } from '../widgets/row-label'
import type { QuickOpenItem } from './quick-open-items'

export type Choice = Exclude<QuickOpenItem, { kind: 'section' | 'message' }>

export function createQuickOpenList(input: HTMLInputElement, accept: (item: Choice) => void) {
  const list = createOptionList(input, 'quick-open-list', accept)
  list.element.className = 'quick-open-list'
  return { ...list, show: (items: QuickOpenItem[]) => list.show(items.map(buildRow)) }
}

function buildRow(item: QuickOpenItem): { element: HTMLElement; item?: Choice } {
  if (item.kind === 'section') {
    return { element: h('div', { className: 'quick-open-section' }, item.label) }
  }
  if (item.kind === 'message') {
    return { element: h('div', { className: 'quick-open-item quick-open-message' }, item.label) }
  }
  const element = h(
    'div',
    { className: 'quick-open-item' },
    ...('icon' in item ? [createIcon(item.icon)] : []),
    rowLabel(item.label, 'quick-open-label'),
    ...(item.kind === 'command' ? commandDetails(item.command) : []),
    ...('detail' in item ? [fileDetail(item.detail)] : []),
  )
  if (item.kind !== 'file') element.classList.add(item.kind)
  // A disabled command keeps its item and can still be picked, so the code behind `accept` has to
  // check `enabled` itself.
  if (item.kind === 'command' && !item.enabled) {
    element.classList.add('disabled')
    element.ariaDisabled = 'true'
  }
  // An item with a path gets a tooltip of three lines: label, detail and full path. The others
  // repeat the label.
  element.title = 'path' in item ? `${item.label}\n${item.detail}\n${item.path}` : item.label
  return { element, item }
}

const fileDetail = (detail: string) => h('span', { className: 'quick-open-detail' }, detail)

function commandDetails({ category, keybinding }: { category?: string; keybinding?: string }) {
  return [
    ...(category ? [h('span', { className: 'quick-open-badge' }, category)] : []),
    ...(keybinding ? [h('span', { className: 'quick-open-keybinding' }, keybinding)] : []),
  ]
}
