import { messageOf } from '@tarn-forge/common/ipc-result'
import { reportUnexpected } from '@tarn-forge/common/report-unexpected'
import type { ApplyRootSettings } from '../environment/follow-settings'
import { retargetRootChoice } from '../environment/metadata-root'
import type { HostContext } from '../host-context'
import type { ShellWindow } from '../shell/desktop-shell'

/**
 * Lets the user choose another metadata root, and returns whether it was stored. The switch continues in the
 * background; a failure is written to the "aot" log.
 */
export function createAotRootChooser(
  { shell, router, settings, status }: Pick<HostContext, 'shell' | 'router' | 'settings' | 'status'>,
  applyRootSettings: ApplyRootSettings,
): (over: ShellWindow) => Promise<boolean> {
  async function switchAotRoot(folder: string, carrier: string) {
    try {
      await applyRootSettings()
      console.log(`[aot] root changed to ${folder} (carrier: ${carrier})`)
    } catch (error) {
      status.logLine('aot', `root switch to ${folder} failed: ${messageOf(error)}`)
    }
  }

  async function choose(over: ShellWindow) {
    const title = 'Open AOT metadata folder (e.g. PackagesLocalDirectory)'
    const folder = await shell.chooseFolder({ title }, over)
    if (!folder) return false
    try {
      const { carrier } = settings.update((all) => retargetRootChoice(all, folder))
      // The variable takes precedence over the settings, so it follows the user's choice.
      if (process.env.XPP_AOT_ROOT) process.env.XPP_AOT_ROOT = folder
      void switchAotRoot(folder, carrier)
      return true
    } catch (error) {
      const message = `${folder} could not be opened`
      const detail = messageOf(error)
      const options = { type: 'error' as const, title: 'Open AOT Folder', message, detail, buttons: ['OK'] }
      shell.showMessage(options, over).catch(reportUnexpected)
      return false
    }
  }

  router.handle('aot:chooseRoot', choose)
  return choose
}
