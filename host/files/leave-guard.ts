import { messageOf } from '@tarn-forge/common/ipc-result'
import type { DesktopShell, ShellWindow } from '../shell/desktop-shell'
import type { LeaveQuestion } from './channels'

const QUESTION: keyof LeaveQuestion = '__tarnForgeMayLeave'
/** A page that has not moved for so long hangs for good: nobody can reach its text, and only closing ends it. */
const HANGS_MS = 10_000

/** From now on no window closes or reloads before its page has been asked about unsaved text. */
export function guardUnsavedText(shell: Pick<DesktopShell, 'onWindowOpened' | 'showMessage'>): void {
  shell.onWindowOpened((window) => {
    // Whoever clicks again while the question is open gets the same answer.
    let asking: Promise<boolean> | undefined
    window.setLeaveGuard(() => {
      asking ??= mayLeave(window).finally(() => {
        asking = undefined
      })
      return asking
    })
  })

  async function mayLeave(window: ShellWindow): Promise<boolean> {
    try {
      if (!(await moves(window))) return true
      // A page that is still starting, or has no documents, has no such function.
      return (await window.run(`window.${QUESTION}?.()`)) !== false
    } catch (error) {
      // The page is broken. It may still hold text, and its user must still be able to close it.
      const question = {
        type: 'warning' as const,
        title: 'Tarnforge',
        message: 'This window could not say whether it holds unsaved changes.',
        detail: messageOf(error),
        buttons: ['Close Anyway', 'Cancel'],
        defaultButton: 1,
        cancelButton: 1,
      }
      return (await shell.showMessage(question, window)) === 0
    }
  }
}

function moves(window: ShellWindow): Promise<unknown> {
  const hangs = new Promise((resolve) => setTimeout(resolve, HANGS_MS, false).unref())
  return Promise.race([window.run('true'), hangs])
}
