import type { HostContext } from '../host-context'

/** Makes the user confirm that quitting ends the operations that were created with `asksBeforeQuit`. */
export function askBeforeQuit({ shell, operations }: Pick<HostContext, 'shell' | 'operations'>): void {
  let pendingQuestion: Promise<boolean> | undefined
  const running = () => operations.list().filter((op) => op.state === 'running' && op.asksBeforeQuit)

  async function ask() {
    const names = running().map(({ label, kind }) => label ?? kind)
    const window = shell.focusedWindow() ?? shell.windows().at(-1)
    // Without a window, such as when the system shuts down, nobody can be asked.
    if (names.length === 0 || !window) return true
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
    mayLeave() {
      // A second request while the question is open shares its result.
      pendingQuestion ??= ask().finally(() => {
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
