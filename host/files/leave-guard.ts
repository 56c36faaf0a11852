import { messageOf } from '@tarn-forge/common/ipc-result'
import type { DesktopShell, LeaveGuard, ShellWindow } from '../shell/desktop-shell'
import type { LeaveQuestion } from './channels'

const MAY_LEAVE: keyof LeaveQuestion = '__tarnForgeMayLeave'
const UNSAVED_STATE: keyof LeaveQuestion = '__tarnForgeUnsavedState'
/** A page that doesn't respond for this long counts as hung. Its text is out of reach, so it may close. */
const HANG_TIMEOUT_MS = 10_000

type Shell = Pick<DesktopShell, 'onWindowOpened' | 'showMessage'>

/** Makes every window opened from now on ask about unsaved text before it closes or reloads. */
export function guardUnsavedText(shell: Shell): void {
  shell.onWindowOpened((window) => window.setLeaveGuard(createLeaveGuard(shell, window)))
}

function createLeaveGuard(shell: Shell, window: ShellWindow): LeaveGuard {
  let pendingQuestion: Promise<boolean> | undefined
  let pendingPing: Promise<unknown> | undefined

  /** Shares an unanswered ping, so that a hung page costs one timeout however often it is checked. */
  function isResponsive() {
    pendingPing ??= Promise.race([
      window.run('true').finally(() => {
        pendingPing = undefined
      }),
      new Promise((resolve) => setTimeout(resolve, HANG_TIMEOUT_MS, false).unref()),
    ])
    return pendingPing
  }

  /** Returns undefined when the page hangs, or is still starting and hasn't defined the function yet. */
  async function callPage(name: keyof LeaveQuestion) {
    return (await isResponsive()) ? window.run(`window.${name}?.()`) : undefined
  }

  async function ask(): Promise<boolean> {
    try {
      return (await callPage(MAY_LEAVE)) !== false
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

  return {
    mayLeave() {
      // A second request while the question is open shares its result.
      pendingQuestion ??= ask().finally(() => {
        pendingQuestion = undefined
      })
      return pendingQuestion
    },
    // A broken page is reported to the user by `mayLeave`.
    unsavedState: () => callPage(UNSAVED_STATE).then(String, () => 'unknown'),
  }
}
