import { reportUnexpected } from '@tarn-forge/common/report-unexpected'
import type { HostContext } from '../host-context'
import { type AppMenu, createAppMenu } from './native-menu'
import { type MenuServices, runMenuRow } from './run-menu-row'

/**
 * Installs the application menu and runs its rows, as well as those that a page relays from its title bar or palette.
 * Either way a row acts on the window where it was chosen.
 */
export function startMenuService(
  { shell, router }: Pick<HostContext, 'shell' | 'router'>,
  dependencies: Omit<MenuServices, 'shell' | 'router'>,
): Pick<AppMenu, 'updateRunMenuState' | 'updateDebugMenuState'> {
  const services: MenuServices = { shell, router, ...dependencies }
  const menu = createAppMenu({
    shell,
    workspace: () => ({
      workspace: services.workspace.getCurrentWorkspace(),
      recents: services.workspace.listRecentItems(),
    }),
    isAutoSaveEnabled: services.autoSave.isEnabled,
    click({ channel, args }, window) {
      runMenuRow(services, window, channel, args).catch(reportUnexpected)
    },
  })
  menu.install()
  services.workspace.onChanged(menu.install)
  router.on('menu:relay', (from, channel, ...args) => {
    runMenuRow(services, from, channel, args).catch(reportUnexpected)
  })
  return menu
}
