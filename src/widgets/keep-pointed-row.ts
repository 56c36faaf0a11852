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
  list.addEventListener('pointerleave', () => {
    above.style.height = below.style.height = ''
  })

  return (change) => {
    const pointed = list.querySelector<HTMLElement>(`${rowSelector}:hover`)
    if (!pointed) return change()
    const { top } = pointed.getBoundingClientRect()
    change()
    const row = pointed.isConnected ? pointed : findEqualRow(pointed)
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

  /** A change can replace a row by one with the same text. */
  function findEqualRow({ title, textContent }: HTMLElement) {
    const rows = [...list.querySelectorAll<HTMLElement>(rowSelector)]
    return rows.find((row) => row.title === title && row.textContent === textContent)
  }
}

function grow(space: HTMLElement, pixels: number) {
  if (pixels > 0) space.style.height = `${space.offsetHeight + pixels}px`
}
