import type { HostContext } from '../host-context'
import { textSetting } from '../settings/envelope'
import type { ShellWindow } from '../shell/desktop-shell'
import type { WorkspaceProbes } from './records/workspace'
import { probeRunner } from './run-probe'
import { withTempFolder } from './temp-folder'
import { printVerdicts, reportingErrors } from './verdict'
import { judgeWorkspaceClear, judgeWorkspaceSet } from './workspace-judges'

const START_DELAY_MS = 2500

/**
 * Runs the workspace checks once in every workbench window, shortly after its page has loaded and alongside the main
 * sequence. Call it once, before the first workbench window opens.
 */
export function scheduleWorkspaceSelfTest(
  { shell, settings }: Pick<HostContext, 'shell' | 'settings'>,
  isSplashWindow: (window: ShellWindow) => boolean,
): void {
  shell.onWindowOpened((window) => {
    const unsubscribe = window.onLoaded(() => {
      unsubscribe()
      if (isSplashWindow(window)) return
      setTimeout(() => void runWorkspaceSelfTest(window, settings), START_DELAY_MS)
    })
  })
}

/** Opens and closes a temporary folder. Leaves no workspace open and the Open Recent list empty. */
function runWorkspaceSelfTest(window: ShellWindow, settings: HostContext['settings']): Promise<void> {
  return reportingErrors('workspace', async () => {
    const probe = probeRunner<WorkspaceProbes>(window)
    const storedRoot = () => textSetting(settings.load(), 'workspaceRoot') ?? null
    await withTempFolder('ws', async (folder) => {
      const opened = await probe('workspaceSet', folder)
      printVerdicts(judgeWorkspaceSet(folder, opened, storedRoot()))
      const cleared = await probe('workspaceClear')
      printVerdicts(judgeWorkspaceClear(folder, cleared, storedRoot(), opened.titleBefore))
    })
  })
}
