import type { HostContext } from '../host-context'
import type { ShellWindow } from '../shell/desktop-shell'
import { isResponsive } from '../shell/is-responsive'

/** Makes the user confirm that quitting ends the operations that were created with `asksBeforeQuit`. */
export function askBeforeQuit({ shell, operations }: Pick<HostContext, 'shell' | 'operations'>): void {
  let pendingQuestion: Promise<boolean> | undefined
  const running = () => operations.list().filter((op) => op.state === 'running' && op.asksBeforeQuit)

  async function ask(window: ShellWindow) {
    const names = running().map(({ label, kind }) => label ?? kind)
    const question = {
      type: 'warning' as const,
      title: 'Tarnforge',
      message: `Still running:\n${names.join('\n')}`,
      detail:
        'Closing Tarnforge stops this midway. What a cloud environment has already received continues there.',
      buttons: ['Close Anyway', 'Cancel'],
      defaultButton: 1,
      cancelButton: 1,
    }
    return (await shell.showMessage(question, window)) === 0
  }

  shell.setQuitGuard({
    async mayLeave() {
      const window = shell.focusedWindow() ?? shell.windows().at(-1)
      // Without a window, such as when the system shuts down, nobody can be asked.
      if (running().length === 0 || !window) return true
      // A page that hangs shows no question, not even one that is open already.
      if (!(await isResponsive(window).catch(() => true))) return true
      // A second request while the question is open shares its result.
      pendingQuestion ??= ask(window).finally(() => {
        pendingQuestion = undefined
      })
      return pendingQuestion
    },
    unsavedState: async () =>
      running()
        .map(({ opId }) => opId)
        .join(),
  })
}
