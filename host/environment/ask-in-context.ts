import type { DesktopShell } from '../shell/desktop-shell'
import type { OpenContextStore } from './open-context'

/**
 * Returns the shell with dialogs that reject once the user has confirmed something that is no longer open: another
 * window can switch the environment or the folder while a question waits.
 */
export function askInContext(shell: DesktopShell, { requireOpen }: OpenContextStore): DesktopShell {
  const checked = <T extends string | null>(answer: T) => {
    if (answer !== null) requireOpen()
    return answer
  }
  return {
    ...shell,
    async showMessage(options, over) {
      const answer = await shell.showMessage(options, over)
      if (answer !== (options.cancelButton ?? options.buttons.length - 1)) requireOpen()
      return answer
    },
    chooseFile: async (options, over) => checked(await shell.chooseFile(options, over)),
    chooseFolder: async (options, over) => checked(await shell.chooseFolder(options, over)),
    chooseSavePath: async (options, over) => checked(await shell.chooseSavePath(options, over)),
  }
}
