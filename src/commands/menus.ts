import { createEmitter } from '@tarn-forge/common/emitter'
import { MENU_KEY_EVENT, type MenuSpecRow } from '@tarn-forge/common/menus'
import { bridge } from '../bridge'
import { menuRow, menuRows } from './menu-rows'

interface RowState {
  enabled: boolean
  disabledReason?: string
}

/** The page's side of the application menu. Rows are identified by their channel; an unknown channel throws. */
export interface Menus {
  /** Sets the one handler of a row that the host forwards as "menu:command". */
  handle(channel: string, run: () => void): void
  /** Runs a row that was chosen in the page, as if it had been chosen in the native menu. */
  run(row: MenuSpecRow): void
  /** Enables or disables the row in the title bar and its command in the palette. */
  setEnabled(channel: string, enabled: boolean): void
  isEnabled(channel: string): boolean
  /** The row's current state: the one last set, or else the one in its definition. */
  stateOf(row: MenuSpecRow): RowState
  onDidChangeEnabled(listener: (row: MenuSpecRow) => void): () => void
}

export function createMenus(): Menus {
  const handlers = new Map<string, () => void>()
  const enabledByChannel = new Map<string | undefined, boolean>()
  const enabledChanged = createEmitter<[row: MenuSpecRow]>()

  bridge.onMenuCommand((channel) => handlers.get(channel)?.())

  const menus: Menus = {
    handle(channel, run) {
      const { label } = menuRow(channel)
      if (handlers.has(channel)) throw new Error(`menus: "${label}" already has a handler`)
      handlers.set(channel, run)
    },
    run({ channel, args = [] }) {
      if (!channel) return
      const handler = handlers.get(channel)
      // After the menu or the palette has returned the focus, but before the next key.
      if (handler) queueMicrotask(handler)
      else bridge.menuRelay(channel, ...args)
    },
    setEnabled(channel, enabled) {
      const row = menuRow(channel)
      enabledByChannel.set(channel, enabled)
      enabledChanged.emit(row)
    },
    isEnabled: (channel) => menus.stateOf(menuRow(channel)).enabled,
    stateOf(row) {
      const enabled = enabledByChannel.get(row.channel) ?? row.enabled ?? true
      return { enabled, disabledReason: enabled ? undefined : row.disabledReason }
    },
    onDidChangeEnabled: enabledChanged.on,
  }
  window.addEventListener(MENU_KEY_EVENT, (event) => {
    const { detail: keys } = event as CustomEvent<string>
    const row = menuRows.find(
      (row) => [row.accelerator, row.alternateAccelerator].includes(keys) && menus.stateOf(row).enabled,
    )
    if (!row) return
    event.preventDefault()
    menus.run(row)
  })
  return menus
}
