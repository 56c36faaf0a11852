import { h } from '../dom/h'

/** Rows below a text field, which keeps the focus and tells screen readers of the active row. */
interface OptionList<T> {
  readonly element: HTMLElement
  /** A row without an item can't be chosen. The first one that can becomes the active one. */
  show(rows: { element: HTMLElement; item?: T }[]): void
  /** Goes round at both ends. */
  move(step: 1 | -1): void
  acceptActive(): void
}

export function createOptionList<T>(
  input: HTMLInputElement,
  id: string,
  accept: (item: T) => void,
): OptionList<T> {
  const element = h('div', { id, role: 'listbox' })
  input.role = 'combobox'
  input.ariaExpanded = 'true'
  input.setAttribute('aria-controls', id)
  let options: { element: HTMLElement; item: T }[] = []
  let active = -1

  function activate(index: number) {
    const [before, now] = [options[active]?.element, options[index]?.element]
    before?.classList.remove('active')
    before?.removeAttribute('aria-selected')
    now?.classList.add('active')
    now?.setAttribute('aria-selected', 'true')
    now?.scrollIntoView({ block: 'nearest' })
    input.setAttribute('aria-activedescendant', now?.id ?? '')
    active = index
  }

  return {
    element,
    show(rows) {
      options = rows.flatMap(({ element, item }) => (item === undefined ? [] : { element, item }))
      for (const [index, { element: row, item }] of options.entries()) {
        row.id = `${id}-${index}`
        row.role = 'option'
        row.onmousemove = () => index !== active && activate(index)
        row.onclick = () => accept(item)
      }
      active = -1
      element.replaceChildren(...rows.map(({ element }) => element))
      activate(options.length > 0 ? 0 : -1)
    },
    move(step) {
      if (options.length > 0) activate((active + step + options.length) % options.length)
    },
    acceptActive() {
      const option = options[active]
      if (option) accept(option.item)
    },
  }
}
