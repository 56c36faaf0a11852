import { messageOf } from '@tarn-forge/common/ipc-result'
import { AUTO_SAVE_ROW } from '@tarn-forge/common/menus'
import { reportUnexpected } from '@tarn-forge/common/report-unexpected'
import type { HostContext } from '../host-context'
import { flagSetting } from '../settings/envelope'
import type { ShellWindow } from '../shell/desktop-shell'

/** The Auto Save switch: a setting that the menu and every page show. */
export interface AutoSave {
  isEnabled(): boolean
  /** A failure is shown over the window. */
  set(enabled: boolean, over: ShellWindow): void
  toggle(over: ShellWindow): void
}

export function createAutoSave({
  shell,
  router,
  settings,
  status,
}: Pick<HostContext, 'shell' | 'router' | 'settings' | 'status'>): AutoSave {
  const isEnabled = () => flagSetting(settings.load(), 'autoSave')
  let announced = isEnabled()

  function showInMenu(enabled: boolean) {
    const row = shell.menuRow(AUTO_SAVE_ROW)
    if (row) row.checked = enabled
  }

  function announce(enabled: boolean) {
    announced = enabled
    showInMenu(enabled)
    router.broadcast('files:auto-save-changed', enabled)
    status.logLine('aot', `auto save ${enabled ? 'enabled' : 'disabled'}`)
  }

  function set(enabled: boolean, over: ShellWindow) {
    try {
      settings.update((all) => {
        all.autoSave = enabled
      })
    } catch (error) {
      showInMenu(announced) // the click has already turned the row's mark
      const message = 'Auto Save could not be switched'
      const options = {
        type: 'error' as const,
        title: 'Auto Save',
        message,
        detail: messageOf(error),
        buttons: ['OK'],
      }
      shell.showMessage(options, over).catch(reportUnexpected)
      return
    }
    announce(enabled)
  }

  // The settings editor and a hand edit turn the same switch.
  settings.onChanged(() => {
    if (isEnabled() !== announced) announce(!announced)
  })

  return { isEnabled, set, toggle: (over) => set(!isEnabled(), over) }
}
