const CLOSED = 'details:not([open]) > :not(summary)'
const ROWS = `:is(.row:is(button, summary, [tabindex]), .row > button):not(${CLOSED}, ${CLOSED} *)`

/**
 * Makes a scrolling list one stop of the Tab key; inside it the arrow, page, Home and End keys move the focus.
 * It stops at the elements of class "row" that can have the focus, and at the buttons in the other rows; all of
 * them have the tab index -1.
 */
export function addRowKeys(list: HTMLElement): void {
  let last: HTMLElement | undefined
  list.tabIndex = 0

  // The list is the stop while the focus is elsewhere, the row itself while it has the focus.
  list.addEventListener('focusin', ({ target }) => {
    const rows = rowsOf(list)
    const row = rows.find((row) => row === target)
    if (row) {
      last = row
      row.tabIndex = 0
      list.tabIndex = -1
      return
    }
    list.tabIndex = 0
    // A press on the empty part of the list gives it the focus too, but must not scroll to a row.
    if (target === list && list.matches(':focus-visible')) {
      const row = rows.find((row) => row === last) ?? rows.find((row) => row.matches('.row'))
      row?.focus()
    }
  })
  list.addEventListener('focusout', ({ target }) => {
    if (target !== last) return
    last.tabIndex = -1
    list.tabIndex = 0
  })

  list.addEventListener('keydown', (event) => {
    if (event.ctrlKey || event.altKey || event.metaKey) return
    const rows = rowsOf(list)
    const goal = rowIndexForKey(event.key, rows.indexOf(event.target as HTMLElement), rows.length, list)
    if (goal === undefined) return
    event.preventDefault()
    rows[goal]?.focus()
  })
}

/** The index of the row to which a key leads from the one at `at`; undefined for a key that leads nowhere. */
export function rowIndexForKey(
  key: string,
  at: number,
  count: number,
  list: HTMLElement,
): number | undefined {
  const height = list.querySelector<HTMLElement>('.row')?.offsetHeight || 1
  const page = Math.max(1, Math.floor(list.clientHeight / height) - 1)
  const goals: Record<string, number> = {
    ArrowDown: at + 1,
    ArrowUp: at - 1,
    PageDown: at + page,
    PageUp: at - page,
    Home: 0,
    End: count - 1,
  }
  const goal = goals[key]
  return goal === undefined ? undefined : Math.max(0, Math.min(goal, count - 1))
}

/** Runs a change that may replace rows; the focus then stays at its place in the list. */
export function keepRowFocus(list: HTMLElement, change: () => void): void {
  const focused = document.activeElement
  const at = list.contains(focused) ? rowsOf(list).indexOf(focused as HTMLElement) : -1
  change()
  if (at < 0 || focused?.isConnected) return
  const rows = rowsOf(list)
  const next = rows[Math.min(at, rows.length - 1)] ?? list
  next.focus({ preventScroll: true })
}

const rowsOf = (list: HTMLElement) => [...list.querySelectorAll<HTMLElement>(ROWS)]
