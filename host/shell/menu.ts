import type { MenuRole } from '@tarn-forge/common/menus'
import type { MenuRow, MenuRowState } from './desktop-shell'
import type { MenuKey, OverlayMenuRow } from './overlay-messages'
import type { BrowserWindow } from './shell-window'

type Row = Exclude<MenuRow, { separator: true }>

interface ApplicationMenu {
  set(menus: MenuRow[]): void
  row(id: string): MenuRowState | undefined
  /** Brings menu and accelerators into a window. */
  serve(window: BrowserWindow): void
}

/** The standard actions have keys of their own; the first one is shown. */
const ROLE_KEYS: Record<MenuRole, string[]> = {
  quit: [],
  reload: ['Ctrl+R'],
  toggleDevTools: ['Ctrl+Shift+I'],
  resetZoom: ['Ctrl+0'],
  zoomIn: ['Ctrl+=', 'Ctrl++'],
  zoomOut: ['Ctrl+-'],
}

export function createApplicationMenu(
  windows: () => BrowserWindow[],
  act: (role: MenuRole, window: BrowserWindow) => void,
): ApplicationMenu {
  let menus: MenuRow[] = []
  /** Every row that can be chosen, by number. Numbers are never used twice, so a late click finds no other row. */
  let rows = new Map<number, Row>()
  let lastNumber = 0
  let keysAreStale = false

  const keysOf = (row: Row) => (row.accelerator ? [row.accelerator] : row.role ? ROLE_KEYS[row.role] : [])

  function currentKeys(): MenuKey[] {
    return [...rows].flatMap(([number, row]) =>
      row.enabled === false ? [] : keysOf(row).map((chord) => ({ chord, row: number })),
    )
  }

  function view(entries: MenuRow[]): OverlayMenuRow[] {
    const numbers = new Map([...rows].map(([number, row]) => [row, number]))
    const viewRow = (row: MenuRow): OverlayMenuRow =>
      row.separator
        ? { row: 0, label: '', separator: true, enabled: false }
        : {
            row: numbers.get(row) ?? 0,
            label: row.label,
            accelerator: keysOf(row)[0],
            enabled: row.enabled !== false,
            checked: row.checkbox ? row.checked === true : undefined,
            submenu: row.submenu?.map(viewRow),
          }
    return entries.map(viewRow)
  }

  /** Many rows may change in one go; the windows hear of it once. */
  function updateKeys() {
    if (keysAreStale) return
    keysAreStale = true
    queueMicrotask(() => {
      keysAreStale = false
      for (const window of windows())
        if (window.hasMenu) window.tellOverlay({ kind: 'keys', keys: currentKeys() })
    })
  }

  function choose(number: number, window: BrowserWindow) {
    const row = rows.get(number)
    if (!row || row.enabled === false) return
    if (row.checkbox) row.checked = !row.checked
    if (row.role) act(row.role, window)
    else row.click?.(row.checked === true, window)
  }

  return {
    set(newMenus) {
      menus = structuredRows(newMenus)
      rows = new Map()
      const number = (row: MenuRow) => {
        if (row.separator) return
        if (row.submenu) row.submenu.forEach(number)
        else rows.set(++lastNumber, row)
      }
      menus.forEach(number)
      updateKeys()
    },
    row(id) {
      const row = [...rows.values()].find((row) => row.id === id)
      if (!row) return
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
        set checked(checked) {
          row.checked = checked
        },
      }
    },
    serve(window) {
      if (!window.hasMenu) return
      window.onOverlayReady(() => window.tellOverlay({ kind: 'keys', keys: currentKeys() }))
      window.onOverlayMessage((message) => {
        if (message.kind === 'menu-wanted') window.tellOverlay({ kind: 'menu', menus: view(menus) })
        if (message.kind === 'row-chosen') choose(message.row, window)
      })
    },
  }
}

/** A copy whose rows can change their state without touching the caller's. */
const structuredRows = (rows: MenuRow[]): MenuRow[] =>
  rows.map((row) => (row.separator ? row : { ...row, submenu: row.submenu && structuredRows(row.submenu) }))
