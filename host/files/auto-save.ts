import { messageOf } from '@tarn-forge/common/ipc-result'
import { AUTO_SAVE_ROW } from '@tarn-forge/common/menus'
import { reportUnexpected } from '@tarn-forge/common/report-unexpected'
import type { HostContext } from '../host-context'
import { flagSetting } from '../settings/envelope'
import type { ShellWindow } from '../shell/desktop-shell'

/** The Auto Save setting, kept in sync with the menu and all pages. */
export interface AutoSave {
  isEnabled(): boolean
  /** A failure is shown in a message box owned by the `owner` window. */
  toggle(owner: ShellWindow): void
}

export function createAutoSave({
  shell,
  router,
  settings,
  status,
}: Pick<HostContext, 'shell' | 'router' | 'settings' | 'status'>): AutoSave {
  const isEnabled = () => flagSetting(settings.load(), 'autoSave')
  let lastPublished = isEnabled()

  function publish(enabled: boolean) {
    lastPublished = enabled
    const row = shell.menuRow(AUTO_SAVE_ROW)
    if (row) row.checked = enabled
    router.broadcast('files:auto-save-changed', enabled)
    status.logLine('aot', `auto save ${enabled ? 'enabled' : 'disabled'}`)
  }

  function toggle(owner: ShellWindow) {
    const enabled = !isEnabled()
    try {
      settings.update((all) => {
        all.autoSave = enabled
      })
    } catch (error) {
      const message = 'Auto Save could not be switched'
      const options = {
        type: 'error' as const,
        title: 'Auto Save',
        message,
        detail: messageOf(error),
        buttons: ['OK'],
      }
      shell.showMessage(options, owner).catch(reportUnexpected)
      return
    }
    publish(enabled)
  }

  // The setting can also be changed in the settings editor or by editing the file.
  settings.onChanged(() => {
    if (isEnabled() !== lastPublished) publish(!lastPublished)
  })

  return { isEnabled, toggle }
}
