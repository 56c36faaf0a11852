const CLOSED = 'details:not([open]) > :not(summary)'
const ROWS = `.row:is(button, summary, [tabindex]):not(${CLOSED}, ${CLOSED} *)`

/**
 * Makes a scrolling list one stop of the Tab key; inside it the arrow, page, Home and End keys move the focus.
 * Its rows are the elements of class "row" that can have the focus; they get the tab index -1.
 */
export function addRowKeys(list: HTMLElement): void {
  let last: EventTarget | null = null
  list.tabIndex = 0

  list.addEventListener('focusin', ({ target }) => {
    if (target !== list) last = target
    // A press on the empty part of the list gives it the focus too, but must not scroll to a row.
    else if (list.matches(':focus-visible')) {
      const rows = rowsOf(list)
      const row = rows.find((row) => row === last) ?? rows[0]
      row?.focus()
    }
  })

  list.addEventListener('keydown', (event) => {
    if (event.ctrlKey || event.altKey || event.metaKey) return
    if (event.key === 'Tab' && event.shiftKey && event.target !== list) {
      // Else the list itself would be the next stop, and hand the focus back to the row.
      list.tabIndex = -1
      setTimeout(() => {
        list.tabIndex = 0
      })
      return
    }
    const rows = rowsOf(list)
    const at = rows.indexOf(event.target as HTMLElement)
    const page = Math.max(1, Math.floor(list.clientHeight / (rows[0]?.offsetHeight || 1)) - 1)
    const goals: Record<string, number> = {
      ArrowDown: at + 1,
      ArrowUp: at - 1,
      PageDown: at + page,
      PageUp: at - page,
      Home: 0,
      End: rows.length - 1,
    }
    const goal = goals[event.key]
    if (goal === undefined) return
    event.preventDefault()
    rows[Math.max(0, Math.min(goal, rows.length - 1))]?.focus()
  })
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
