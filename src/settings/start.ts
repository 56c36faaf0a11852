import { reportUnexpected } from '@tarn-forge/common/report-unexpected'
import { activities } from '../activity-bar/activities'
import { bridge } from '../bridge'
import { menuKey } from '../commands/menu-rows'
import { claimForDialog } from '../dom/focus-claim'
import { pathToFileUri } from '../editor/file-uri'
import { showToast } from '../toast/toast'
import type { Dialog } from '../widgets/dialog-frame'
import { openModalDialog } from '../widgets/modal-dialog'
import type { Workbench } from '../workbench/workbench'

/** Adds the settings dialog to the menu and the activity bar, and reports a settings file that can't be read. */
export function startSettings({
  menus,
  sideBar,
  opener,
  settings,
}: Pick<Workbench, 'menus' | 'sideBar' | 'opener' | 'settings'>): void {
  let dialog: Dialog | undefined
  const toggle = () => {
    if (dialog?.isOpen()) dialog.requestClose()
    else claimForDialog(openDialog).catch(reportUnexpected)
  }
  menus.handle('menu:file-preferences', toggle)
  sideBar.addAction(activities.settings, toggle)
  bridge.settings.onChanged(({ loadIssue }) => {
    if (loadIssue) showToast(loadIssue, 'error')
  })

  async function openDialog() {
    const { createSettingsView } = await import('./settings-view')
    if (dialog?.isOpen()) return
    const view = createSettingsView({ ...bridge.settings, set: settings.write, openFile, notify: showToast })
    dialog = openModalDialog({
      id: 'ux6-settings-overlay',
      title: 'Settings',
      content: [view.element],
      hasCloseButton: true,
      toggleKeys: menuKey('menu:file-preferences'),
      hasStatusLine: false,
      classes: { box: 'settings-dialog' },
      canClose: view.mayClose,
      onClose: view.destroy,
    })
    // A click beside the dialog leaves the field, like one on the "×", and so stores its text. Only Escape restores it.
    const { overlay } = dialog.parts
    const leaveField = ({ target }: MouseEvent) =>
      target === overlay && document.activeElement instanceof HTMLElement && document.activeElement.blur()
    overlay.addEventListener('mousedown', leaveField, { capture: true })
  }

  function openFile(path: string) {
    // The dialog would cover the editor.
    dialog?.close()
    opener.openLocation(pathToFileUri(path), 1, 1).catch(reportUnexpected)
  }
}
