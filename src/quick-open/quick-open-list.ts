import { h } from '../dom/h'
import type { QuickOpenItem } from './quick-open-items'

export type Choice = Exclude<QuickOpenItem, { kind: 'section' | 'message' }>

export interface QuickOpenList {
  readonly element: HTMLElement
  /** The first row that can be chosen becomes the active one. */
  show(items: QuickOpenItem[]): void
  /** Goes round at both ends. */
  move(step: 1 | -1): void
  acceptActive(): void
}

/** The rows below the input, which keeps the focus and tells screen readers of the active row. */
export function createQuickOpenList(input: HTMLInputElement, accept: (item: Choice) => void): QuickOpenList {
  const element = h('div', { id: 'quick-open-list', className: 'quick-open-list', role: 'listbox' })
  input.setAttribute('aria-controls', element.id)
  let choices: { item: Choice; row: HTMLElement }[] = []
  let active = -1

  function activate(index: number) {
    const [before, now] = [choices[active]?.row, choices[index]?.row]
    before?.classList.remove('active')
    before?.removeAttribute('aria-selected')
    now?.classList.add('active')
    now?.setAttribute('aria-selected', 'true')
    now?.scrollIntoView({ block: 'nearest' })
    input.setAttribute('aria-activedescendant', now?.id ?? '')
    active = index
  }

  function buildRow(item: QuickOpenItem) {
    if (item.kind === 'section') return h('div', { className: 'quick-open-section' }, item.label)
    if (item.kind === 'message') {
      return h('div', { className: 'quick-open-item quick-open-message' }, item.label)
    }
    const index = choices.length
    const row = h(
      'div',
      {
        id: `quick-open-row-${index}`,
        className: 'quick-open-item',
        role: 'option',
        onmousemove: () => index !== active && activate(index),
        onclick: () => accept(item),
      },
      h('span', { className: 'quick-open-label' }, item.label),
      ...(item.kind === 'command' ? commandDetails(item.command) : [fileDetail(item.detail)]),
    )
    if (item.kind !== 'file') row.classList.add(item.kind)
    if (item.kind === 'command' && !item.enabled) {
      row.classList.add('disabled')
      row.ariaDisabled = 'true'
    }
    row.title = item.kind === 'command' ? item.label : `${item.label}\n${item.detail}`
    choices.push({ item, row })
    return row
  }

  return {
    element,
    show(items) {
      choices = []
      active = -1
      element.replaceChildren(...items.map(buildRow))
      activate(choices.length > 0 ? 0 : -1)
    },
    move(step) {
      if (choices.length > 0) activate((active + step + choices.length) % choices.length)
    },
    acceptActive() {
      const choice = choices[active]
      if (choice) accept(choice.item)
    },
  }
}

const fileDetail = (detail: string) => h('span', { className: 'quick-open-detail' }, detail)

function commandDetails({ category, keybinding }: { category?: string; keybinding?: string }) {
  return [
    ...(category ? [h('span', { className: 'quick-open-badge' }, category)] : []),
    ...(keybinding ? [h('span', { className: 'quick-open-keybinding' }, keybinding)] : []),
  ]
}
