/*
 * Holds the application menu and connects it to the overlay of each attached window. Installing
 * menus copies and numbers their rows; the overlay receives those numbers and the accelerators of
 * enabled rows, and answers with a number or a chord, which leads back to a row's click handler.
 * All windows share one set of rows, so a state change through a row's handle counts for all of
 * them.
 */
import type { MenuRow, MenuRowState } from './desktop-shell'
import type { OverlayMenuRow } from './overlay-messages'
import type { BrowserWindow } from './shell-window'

type Row = Exclude<MenuRow, { separator: true }>

interface ApplicationMenu {
  set(menus: MenuRow[]): void
  installed(): readonly MenuRow[]
  row(id: string): MenuRowState | undefined
  /** Enables the menu and its accelerators in a window. */
  attach(window: BrowserWindow): void
}

export function createApplicationMenu(windows: () => BrowserWindow[]): ApplicationMenu {
  let menus: MenuRow[] = []
  /** The selectable rows by number. Numbers are never reused, so a click in an outdated menu can't hit another row. */
  let rows = new Map<number, Row>()
  let lastNumber = 0
  let keysAreStale = false

  const keysOf = ({ accelerator, alternateAccelerator }: Row) =>
    [accelerator, alternateAccelerator].filter((keys) => keys !== undefined)

  const enabledRows = () => [...rows.values()].filter(({ enabled }) => enabled !== false)
  const currentKeys = () => [...new Set(enabledRows().flatMap(keysOf))]

  function view(entries: MenuRow[]): OverlayMenuRow[] {
    // Rows are looked up by object identity, so the entries must be the copies that `rows` holds.
    // A row with a submenu has no number and gets 0, which matches nothing because numbering
    // starts at 1.
    const numbers = new Map([...rows].map(([number, row]) => [row, number]))
    const viewRow = (row: MenuRow): OverlayMenuRow =>
      row.separator
        ? { row: 0, label: '', separator: true, enabled: false }
        : {
            row: numbers.get(row) ?? 0,
            label: row.label,
            accelerator: row.accelerator,
            enabled: row.enabled !== false,
            checked: row.checkbox ? row.checked === true : undefined,
            submenu: row.submenu?.map(viewRow),
          }
    return entries.map(viewRow)
  }

  /** Sends the accelerators to the windows, batching the changes of one tick. */
  function updateKeys() {
    if (keysAreStale) return
    keysAreStale = true
    queueMicrotask(() => {
      // Reset before sending, so that a later change schedules a new update. The keys are computed
      // here, after all changes of the tick.
      keysAreStale = false
      for (const window of windows())
        if (window.hasMenu) window.sendToOverlay({ kind: 'keys', keys: currentKeys() })
    })
  }

  function choose(row: Row | undefined, window: BrowserWindow) {
    // Checks again because the row may have been disabled or replaced since the window drew its
    // menu.
    if (row && row.enabled !== false) row.click?.(window)
  }

  return {
    installed: () => menus,
    set(newMenus) {
      menus = cloneRows(newMenus)
      rows = new Map()
      const number = (row: MenuRow) => {
        if (row.separator) return
        // Only rows without a submenu get a number. Two such rows in the first menu get 1 and 2;
        // the next call to `set` starts at 3.
        if (row.submenu) row.submenu.forEach(number)
        else rows.set(++lastNumber, row)
      }
      menus.forEach(number)
      updateKeys()
    },
    row(id) {
      const row = [...rows.values()].find((row) => row.id === id)
      if (!row) return
      // The handle is bound to this row object, so it must be fetched again after `set` installs
      // new copies.
      return {
        get enabled() {
          return row.enabled !== false
        },
        set enabled(enabled) {
          row.enabled = enabled
          updateKeys()
        },
        get checked() {
          return row.checked === true
        },
        // Needs no key update, since the accelerators depend only on `enabled`.
        set checked(checked) {
          row.checked = checked
        },
      }
    },
    attach(window) {
      if (!window.hasMenu) return
      window.onOverlayReady(() => window.sendToOverlay({ kind: 'keys', keys: currentKeys() }))
      window.onOverlayMessage((message) => {
        if (message.kind === 'menu-requested') window.sendToOverlay({ kind: 'menu', menus: view(menus) })
        if (message.kind === 'row-chosen') choose(rows.get(message.row), window)
        // Searches only enabled rows, so a disabled row doesn't block an enabled one with the same
        // chord.
        if (message.kind === 'accelerator-pressed')
          choose(
            enabledRows().find((row) => keysOf(row).includes(message.chord)),
            window,
          )
      })
    },
  }
}

/** Deep-copies the rows, so that changing their state doesn't mutate the caller's objects. */
const cloneRows = (rows: MenuRow[]): MenuRow[] =>
  rows.map((row) => (row.separator ? row : { ...row, submenu: row.submenu && cloneRows(row.submenu) }))
