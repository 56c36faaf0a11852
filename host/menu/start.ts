import { AUTO_SAVE_ROW, type MenuSpecRow, OPEN_AOT_FOLDER_ROW } from '@tarn-forge/common/menus'
import { reportUnexpected } from '@tarn-forge/common/report-unexpected'
import type { PushPayload } from '../bridge/channels'
import type { AutoSave } from '../files/auto-save'
import type { HostContext } from '../host-context'
import type { ShellWindow } from '../shell/desktop-shell'
import { zoomByStep } from '../shell/zoom'
import type { WorkspaceService } from '../workspace/start'
import { getWorkspace, listRecentItems } from '../workspace/workspace-settings'
import { type MenuRelayResolution, resolveMenuRelay } from './menu-relay'
import { type AppMenu, createAppMenu } from './native-menu'

interface Dependencies {
  workspace: WorkspaceService
  autoSave: AutoSave
  /** Lets the user pick another metadata root and switches to it. */
  chooseAotRoot(over: ShellWindow): Promise<unknown>
  cancelBuild(): void
  openWindow(): Promise<unknown>
}

/**
 * Installs the application menu and runs its rows, as well as those that a page's title bar relays.
 * Either way a row acts on the window where it was chosen.
 */
export function startMenuService(
  { shell, router, settings }: Pick<HostContext, 'shell' | 'router' | 'settings'>,
  { workspace, autoSave, chooseAotRoot, cancelBuild, openWindow }: Dependencies,
): Pick<AppMenu, 'updateRunMenuState' | 'updateDebugMenuState'> {
  const menu = createAppMenu({
    shell,
    workspace() {
      const all = settings.load()
      return { workspace: getWorkspace(all), recents: listRecentItems(all) }
    },
    isAutoSaveEnabled: autoSave.isEnabled,
    click: (row, checked, window) => void clickRow(row, checked, window).catch(reportUnexpected),
  })
  menu.install()
  workspace.onChanged(menu.install)
  router.on('menu:relay', (from, channel, ...args) => {
    runRow(resolveMenuRelay(channel, args), from).catch(reportUnexpected)
  })

  async function clickRow(
    { id, channel, args = [] }: MenuSpecRow,
    checked: boolean,
    window: ShellWindow,
  ): Promise<unknown> {
    if (id === OPEN_AOT_FOLDER_ROW) return chooseAotRoot(window)
    if (id === AUTO_SAVE_ROW) return autoSave.set(checked, window)
    switch (channel) {
      case 'menu:workspace-open':
        return workspace.chooseWorkspaceFolder(window)
      case 'menu:workspace-close':
        return workspace.clearWorkspaceFolder()
      case 'menu:workspace-open-recent':
        return workspace.setWorkspaceFolder(args[0] ?? '')
      case 'menu:workspace-clear-recent':
        return workspace.clearAllRecentItems()
    }
    return runRow(resolveMenuRelay(channel, [...args]), window)
  }

  async function runRow(row: MenuRelayResolution, window: ShellWindow): Promise<unknown> {
    switch (row.kind) {
      case 'native':
        return runNativeRow(row, window)
      case 'cancel-build':
        return cancelBuild()
      case 'resend':
        // The arguments come from this page's own menu row, and go back to it unchanged.
        return router.push(window, row.channel, ...(row.args as PushPayload<typeof row.channel>))
      case 'forward':
        return router.push(window, 'menu:command', row.channel, ...row.args)
      case 'ignore':
        return
    }
  }

  async function runNativeRow(
    row: MenuRelayResolution & { kind: 'native' },
    window: ShellWindow,
  ): Promise<unknown> {
    switch (row.action) {
      case 'quit':
        return shell.quit()
      case 'new-window':
        return openWindow()
      case 'toggle-auto-save':
        return autoSave.toggle(window)
      case 'toggle-devtools':
        return window.toggleDeveloperTools()
      case 'zoom':
        return zoomByStep(window, row.zoomDir)
      case 'about':
        return shell.showMessage({ type: 'info', ...aboutDialogCopy(shell.version) }, window)
    }
  }

  return menu
}

function aboutDialogCopy(version: string) {
  return {
    title: 'About Tarnforge',
    message: 'Tarnforge',
    detail: [
      `Version ${version}`,
      'A standalone IDE for Microsoft D365 F&O X++ development.',
      '',
      'Made by the Tarnforge developers.',
    ].join('\n'),
    buttons: ['OK'],
  }
}
