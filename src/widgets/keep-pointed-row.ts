import { h } from '../dom/h'

/**
 * Returns a function that runs a change of the list and keeps the row under the pointer there, so that the next click
 * hits it. In a list that is too short to scroll, empty space makes up for it until the pointer leaves.
 */
export function createPointedRowKeeper(list: HTMLElement, rowSelector: string): (change: () => void) => void {
  const above = h('div')
  const below = h('div')
  list.prepend(above)
  list.append(below)
  /** Has replaced the row under the pointer. The browser notices that only with the next frame. */
  let replacement: HTMLElement | undefined
  list.addEventListener('pointermove', () => {
    replacement = undefined
  })
  list.addEventListener('pointerleave', () => {
    replacement = undefined
    above.style.height = below.style.height = ''
  })

  return (change) => {
    const pointed = list.querySelector<HTMLElement>(`${rowSelector}:hover`) ?? replacement
    if (!pointed) return change()
    const { top } = pointed.getBoundingClientRect()
    change()
    const row = pointed.isConnected ? pointed : findEqualRow(list, pointed)
    replacement = row
    if (!row) return
    const offset = row.getBoundingClientRect().top - top
    if (offset === 0) return
    const scrollTop = list.scrollTop + offset
    if (scrollTop < 0) grow(above, -scrollTop)
    // `scrollHeight` is never less than the list's own height.
    const contentHeight = below.getBoundingClientRect().bottom - above.getBoundingClientRect().top
    grow(below, scrollTop + list.clientHeight - contentHeight)
    list.scrollTop = Math.max(0, scrollTop)
  }
}

/** Finds the row that has replaced another one: of those with the same `data-item`, preferably one with its text. */
export function findEqualRow(
  list: HTMLElement,
  { textContent, dataset }: HTMLElement,
): HTMLElement | undefined {
  const rows = [...list.querySelectorAll<HTMLElement>('[data-item]')].filter(
    (row) => row.dataset.item === dataset.item,
  )
  return rows.find((row) => row.textContent === textContent) ?? rows[0]
}

function grow(space: HTMLElement, pixels: number) {
  if (pixels > 0) space.style.height = `${space.offsetHeight + pixels}px`
}
