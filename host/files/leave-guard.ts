import { messageOf } from '@tarn-forge/common/ipc-result'
import type { DesktopShell, ShellWindow } from '../shell/desktop-shell'
import type { LeaveQuestion } from './channels'

const PAGE_FUNCTION: keyof LeaveQuestion = '__tarnForgeMayLeave'
/** A page that doesn't respond for this long is treated as hung, and may be closed without a prompt. */
const UNRESPONSIVE_TIMEOUT_MS = 10_000

/** Makes every window that opens from now on prompt about unsaved changes before it closes or reloads. */
export function guardUnsavedText(shell: Pick<DesktopShell, 'onWindowOpened' | 'showMessage'>): void {
  shell.onWindowOpened((window) => {
    // Further close requests share the prompt that is already open.
    let pendingPrompt: Promise<boolean> | undefined
    window.setLeaveGuard(() => {
      pendingPrompt ??= mayLeave(window).finally(() => {
        pendingPrompt = undefined
      })
      return pendingPrompt
    })
  })

  async function mayLeave(window: ShellWindow): Promise<boolean> {
    try {
      if (!(await isResponsive(window))) return true
      // The function doesn't exist while the page is starting or if it has no documents.
      return (await window.run(`window.${PAGE_FUNCTION}?.()`)) !== false
    } catch (error) {
      // The check failed, so there may be unsaved changes. Let the user decide whether to close.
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

function isResponsive(window: ShellWindow): Promise<unknown> {
  const timeout = new Promise((resolve) => setTimeout(resolve, UNRESPONSIVE_TIMEOUT_MS, false).unref())
  return Promise.race([window.run('true'), timeout])
}
