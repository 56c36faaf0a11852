/*
 * Puts the project confirmations and file pickers on top of the desktop shell. Both confirmations
 * come from one factory that fixes the icon and the label of the agreeing button, while the
 * pickers are told by their caller which window to appear over.
 */
import type { HostContext } from '../host-context'
import type { MessageOptions, ShellWindow } from '../shell/desktop-shell'

/** In self-test mode nothing is shown: the choosers return null and the confirmations return true. */
export function createProjectDialogs(
  { shell, selfTest }: Pick<HostContext, 'shell' | 'selfTest'>,
  workspaceRoot: () => string | null,
) {
  const confirmation =
    (type: MessageOptions['type'], button: string) => async (message: string, detail: string) => {
      if (selfTest) return true
      // Without a focused window the first one is used. With no window at all the result is false,
      // so a deletion can't go ahead unasked.
      const over = shell.focusedWindow() ?? shell.windows()[0]
      const options = { type, title: 'Tarnforge', message, detail, buttons: [button, 'Cancel'] }
      // The answer is a button index: 0 is the agreeing button, so it must stay first in
      // `buttons`.
      return over !== undefined && (await shell.showMessage(options, over)) === 0
    }

  return {
    confirmDelete: confirmation('warning', 'Delete'),
    confirmAdopt: confirmation('question', 'Open Workspace'),
    async chooseProjectFile(over: ShellWindow): Promise<string | null> {
      const title = 'Open F&O Project (.rnrproj)'
      const filters = [{ name: 'F&O Projects', extensions: ['rnrproj'] }]
      const defaultPath = workspaceRoot() ?? undefined
      return selfTest ? null : shell.chooseFile({ title, defaultPath, filters }, over)
    },
    async chooseLocation(defaultPath: string, over: ShellWindow): Promise<string | null> {
      return selfTest ? null : shell.chooseFolder({ title: 'Choose the project location', defaultPath }, over)
    },
  }
}
