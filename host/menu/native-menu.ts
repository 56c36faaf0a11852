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
  /** Rebuilds the menu with the current workspace rows and Auto Save check mark. */
  install(): void
  /** Call this whenever the build state changes. */
  updateRunMenuState(build: Pick<BuildState, 'building' | 'module'> & { lastResult: object | null }): void
  /** Call this whenever the debug state changes. */
  updateDebugMenuState(debug: Pick<DebugStateSnapshot, 'phase'>): void
}

interface Dependencies {
  shell: Pick<DesktopShell, 'setMenu' | 'menuRow'>
  workspace(): WorkspaceMenuState
  isAutoSaveEnabled(): boolean
  click(row: MenuSpecRow, window: ShellWindow): void
}

export function createAppMenu({ shell, workspace, isAutoSaveEnabled, click }: Dependencies): AppMenu {
  /** The enabled state of the build and debug rows, by id, kept so that it survives a rebuild of the menu. */
  const enabledRows = new Map<string, boolean>()

  function enable(id: string, enabled: boolean) {
    enabledRows.set(id, enabled)
    const row = shell.menuRow(id)
    if (row) row.enabled = enabled
  }

  function nativeRow(entry: MenuSpecEntry): MenuRow {
    if (entry.separator) return entry
    const { label, accelerator, alternateAccelerator, id, checkbox, submenu, enabled = true } = entry
    if (submenu) return { label, submenu: submenu.map(nativeRow) }
    return {
      label,
      accelerator,
      alternateAccelerator,
      id,
      enabled: (id ? enabledRows.get(id) : undefined) ?? enabled,
      checkbox,
      checked: id === AUTO_SAVE_ROW && isAutoSaveEnabled(),
      click: (window) => click(entry, window),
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
