import {
  AUTO_SAVE_ROW,
  buildAppMenuSpecs,
  CANCEL_BUILD_ROW,
  type MenuSpecEntry,
  type MenuSpecRow,
  RESTART_BUILD_ROW,
  STEP_ROWS,
  type WorkspaceMenuState,
} from '@tarn-forge/common/menus'
import type { BuildState } from '../build/channels'
import type { DebugStateSnapshot } from '../debug/channels'
import type { DesktopShell, MenuRow, ShellWindow } from '../shell/desktop-shell'

export interface AppMenu {
  /** Puts a new menu in the place of the old one: the workspace rows and the Auto Save mark are read afresh. */
  install(): void
  /** To be called with every build state. */
  updateRunMenuState(build: BuildState): void
  /** To be called with every debug state. */
  updateDebugMenuState(debug: DebugStateSnapshot): void
}

interface Dependencies {
  shell: Pick<DesktopShell, 'setMenu' | 'menuRow'>
  workspace(): WorkspaceMenuState
  isAutoSaveEnabled(): boolean
  click(row: MenuSpecRow, checked: boolean, window: ShellWindow): void
}

export function createAppMenu({ shell, workspace, isAutoSaveEnabled, click }: Dependencies): AppMenu {
  /** What the build and the debugger last said of their rows, by id: it survives a new menu. */
  const enabledRows = new Map<string, boolean>()

  function enable(id: string, enabled: boolean) {
    enabledRows.set(id, enabled)
    const row = shell.menuRow(id)
    if (row) row.enabled = enabled
  }

  function nativeRow(entry: MenuSpecEntry): MenuRow {
    if (entry.separator) return entry
    const { label, role, accelerator, id, checkbox, submenu, enabled = true } = entry
    if (role) return { label, role }
    if (submenu) return { label, submenu: submenu.map(nativeRow) }
    return {
      label,
      accelerator,
      id,
      enabled: (id ? enabledRows.get(id) : undefined) ?? enabled,
      checkbox,
      checked: id === AUTO_SAVE_ROW && isAutoSaveEnabled(),
      click: (checked, window) => click(entry, checked, window),
    }
  }

  return {
    install() {
      const menus = buildAppMenuSpecs(workspace())
      shell.setMenu(menus.map(({ label, entries }) => ({ label, submenu: entries.map(nativeRow) })))
    },
    updateRunMenuState({ building, module, lastResult }) {
      enable(CANCEL_BUILD_ROW, building)
      enable(RESTART_BUILD_ROW, !building && Boolean(lastResult || module))
    },
    updateDebugMenuState({ phase }) {
      for (const id of STEP_ROWS) enable(id, phase === 'paused')
    },
  }
}
