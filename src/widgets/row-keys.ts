import { buildDeferredRows } from './row-groups'

const COLLAPSED = 'details:not([open]) > :not(summary)'
const ROWS = `:is(.row:is(button, summary, [tabindex]), .row > :is(button, input:enabled)):not(${COLLAPSED}, ${COLLAPSED} *)`

/**
 * Makes a scrolling list a single Tab stop; within it the arrow, page, Home and End keys move the focus. They visit
 * the focusable elements of class "row", and the buttons and checkboxes in other rows. Give all of these tabIndex -1.
 */
export function addRowKeys(list: HTMLElement): void {
  let lastFocused: HTMLElement | undefined
  list.tabIndex = 0

  // The Tab stop is the focused row, or the list itself while the focus is elsewhere.
  list.addEventListener('focusin', ({ target }) => {
    const rows = rowsOf(list)
    const row = rows.find((row) => row === target)
    if (row) {
      lastFocused = row
      row.tabIndex = 0
      list.tabIndex = -1
      return
    }
    list.tabIndex = 0
    // Clicking the empty area also focuses the list, but must not scroll to a row.
    if (target === list && list.matches(':focus-visible')) {
      const row = rows.find((row) => row === lastFocused) ?? rows.find((row) => row.matches('.row, input'))
      row?.focus()
    }
  })
  list.addEventListener('focusout', ({ target }) => {
    if (target !== lastFocused) return
    lastFocused.tabIndex = -1
    list.tabIndex = 0
  })

  list.addEventListener('keydown', (event) => {
    if (event.ctrlKey || event.altKey || event.metaKey) return
    const rows = rowsOf(list)
    const target = rowIndexForKey(event.key, rows.indexOf(event.target as HTMLElement), rows.length, list)
    if (target === undefined) return
    event.preventDefault()
    rows[target]?.focus()
  })
}

/** Returns the index of the row that a navigation key moves to from `index`; undefined for any other key. */
export function rowIndexForKey(
  key: string,
  index: number,
  count: number,
  list: HTMLElement,
): number | undefined {
  const height = list.querySelector<HTMLElement>('.row')?.offsetHeight || 1
  const page = Math.max(1, Math.floor(list.clientHeight / height) - 1)
  const targets: Record<string, number> = {
    ArrowDown: index + 1,
    ArrowUp: index - 1,
    PageDown: index + page,
    PageUp: index - page,
    Home: 0,
    End: count - 1,
  }
  const target = targets[key]
  return target === undefined ? undefined : Math.max(0, Math.min(target, count - 1))
}

/**
 * Runs a change that may replace rows. If the focused row is removed, the one that `findAgain` returns for it is focused,
 * or else the row at its index.
 */
export function keepRowFocus(
  list: HTMLElement,
  change: () => void,
  findAgain: (row: HTMLElement) => HTMLElement | undefined = () => undefined,
): void {
  const focused = document.activeElement
  const index = list.contains(focused) ? rowsOf(list).indexOf(focused as HTMLElement) : -1
  change()
  if (index < 0 || document.activeElement === focused) return
  const rows = rowsOf(list)
  // A row that was moved is still there, but without the focus.
  const next =
    rows.find((row) => row === focused) ??
    findAgain(focused as HTMLElement) ??
    rows[Math.min(index, rows.length - 1)] ??
    list
  next.focus({ preventScroll: true })
}

function rowsOf(list: HTMLElement) {
  buildDeferredRows(list)
  return [...list.querySelectorAll<HTMLElement>(ROWS)]
}
