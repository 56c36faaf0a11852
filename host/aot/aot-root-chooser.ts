import { messageOf } from '@tarn-forge/common/ipc-result'
import { retargetRootChoice } from '../environment/metadata-root'
import type { HostContext } from '../host-context'
import type { ShellWindow } from '../shell/desktop-shell'

/**
 * Lets the user choose another metadata root, and returns whether a folder was chosen. The switch continues in the
 * background; a failure is written to the "aot" log.
 */
export function createAotRootChooser({
  shell,
  router,
  settings,
  status,
  rootSwitch,
}: HostContext): (over: ShellWindow) => Promise<boolean> {
  async function switchAotRoot(folder: string) {
    try {
      const { carrier, configId } = settings.update((all) => retargetRootChoice(all, folder))
      await rootSwitch.hotSwapRoot(folder, configId)
      console.log(`[aot] root changed to ${folder} (carrier: ${carrier})`)
    } catch (error) {
      status.logLine('aot', `root switch to ${folder} failed: ${messageOf(error)}`)
    }
  }

  async function choose(over: ShellWindow) {
    const title = 'Open AOT metadata folder (e.g. PackagesLocalDirectory)'
    const folder = await shell.chooseFolder({ title }, over)
    if (!folder) return false
    void switchAotRoot(folder)
    return true
  }

  router.handle('aot:chooseRoot', choose)
  return choose
}
