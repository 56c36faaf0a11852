import { h } from '../dom/h'

/** A list of choices for a text field. The field keeps the focus and announces the active row to screen readers. */
interface OptionList<T> {
  readonly element: HTMLElement
  /**
   * A row without an item can't be chosen. By default the first row with an item becomes active, and then the one under the
   * pointer. With `activateFirst: false` only the arrow keys make a row active, so that Enter can't replace a typed text
   * because the pointer has crossed the list.
   */
  show(rows: { element: HTMLElement; item?: T }[], options?: { activateFirst: boolean }): void
  /** Counts only the rows with an item; -1 leaves no row active. */
  activate(index: number): void
  activeItem(): T | undefined
  /** By default it wraps around at both ends. */
  move(step: 1 | -1, options?: { wrap: boolean }): void
  /** Returns false when no row is active. */
  acceptActive(): boolean
}

export function createOptionList<T>(
  input: HTMLInputElement,
  id: string,
  accept: (item: T) => void,
): OptionList<T> {
  const element = h('div', { id })
  input.role = 'combobox'
  input.ariaExpanded = 'false'
  input.setAttribute('aria-controls', id)
  let options: { element: HTMLElement; item: T }[] = []
  let active = -1

  function activate(index: number) {
    const [previous, next] = [options[active]?.element, options[index]?.element]
    previous?.classList.remove('active')
    previous?.removeAttribute('aria-selected')
    next?.classList.add('active')
    next?.setAttribute('aria-selected', 'true')
    next?.scrollIntoView({ block: 'nearest' })
    input.setAttribute('aria-activedescendant', next?.id ?? '')
    active = index
  }

  return {
    element,
    show(rows, { activateFirst } = { activateFirst: true }) {
      options = rows.flatMap(({ element, item }) => (item === undefined ? [] : { element, item }))
      for (const [index, { element: row, item }] of options.entries()) {
        row.id = `${id}-${index}`
        row.role = 'option'
        if (activateFirst) row.onmousemove = () => index !== active && activate(index)
        row.onclick = () => accept(item)
      }
      active = -1
      // A list box must have options. A message such as "no results" is announced instead.
      element.role = options.length > 0 ? 'listbox' : 'status'
      input.ariaExpanded = `${options.length > 0}`
      element.replaceChildren(...rows.map(({ element }) => element))
      activate(activateFirst && options.length > 0 ? 0 : -1)
    },
    activate,
    activeItem: () => options[active]?.item,
    move(step, { wrap } = { wrap: true }) {
      if (!wrap && !options[active + step]) return
      const from = active < 0 && step < 0 ? 0 : active
      if (options.length > 0) activate((from + step + options.length) % options.length)
    },
    acceptActive() {
      const option = options[active]
      if (option) accept(option.item)
      return option !== undefined
    },
  }
}
