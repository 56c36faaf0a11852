import { setTimeout as sleep } from 'node:timers/promises'
import { messageOf } from '@tarn-forge/common/ipc-result'
import type { DesktopShell, LeaveGuard, ShellWindow } from '../shell/desktop-shell'
import { isResponsive } from '../shell/is-responsive'
import type { LeaveQuestion } from './channels'
import type { UnsavedTexts } from './unsaved-texts'

const MAY_LEAVE: keyof LeaveQuestion = '__tarnForgeMayLeave'
const UNSAVED_STATE: keyof LeaveQuestion = '__tarnForgeUnsavedState'
const KEEP_UNSAVED: keyof LeaveQuestion = '__tarnForgeKeepUnsaved'
const WAIT_FOR_SAVES: keyof LeaveQuestion = '__tarnForgeWaitForSaves'
/** The system may end the application soon after it has asked it to quit. */
const KEEP_TIMEOUT_MS = 2_000

/** Has the page send the unsaved text that it still holds back. Never rejects, but waits for a page that hangs. */
async function requestUnsavedText(window: ShellWindow): Promise<void> {
  await window.run(`window.${KEEP_UNSAVED}?.()`).catch(() => {
    // The page is broken or gone. The host has what it sent before.
  })
}

/**
 * Returns the URIs of the documents that have unsaved text at this moment, also if it was typed just before. A save that
 * has begun is given a second to finish.
 */
export async function listUnsavedDocuments(
  windows: ShellWindow[],
  unsavedTexts: Pick<UnsavedTexts<ShellWindow>, 'documents'>,
): Promise<string[]> {
  const request = async (window: ShellWindow) => {
    await window.run(`window.${WAIT_FOR_SAVES}?.()`).catch(() => {
      // As in `requestUnsavedText`.
    })
    await requestUnsavedText(window)
  }
  await Promise.race([Promise.all(windows.map(request)), sleep(KEEP_TIMEOUT_MS)])
  return unsavedTexts.documents()
}

type Shell = Pick<DesktopShell, 'onWindowOpened' | 'showMessage'>
type Texts = Pick<UnsavedTexts<ShellWindow>, 'discard' | 'settled'>

/** Makes every window opened from now on ask about unsaved text before it closes or reloads. */
export function guardUnsavedText(shell: Shell, unsavedTexts: Texts): void {
  shell.onWindowOpened((window) => window.setLeaveGuard(createLeaveGuard(shell, window, unsavedTexts)))
}

function createLeaveGuard(shell: Shell, window: ShellWindow, unsavedTexts: Texts): LeaveGuard {
  let hasAgreed = false
  let pendingQuestion: Promise<boolean> | undefined

  /** Returns undefined when the page hangs, or is still starting and hasn't defined the function yet. */
  async function callPage(name: keyof LeaveQuestion) {
    return (await isResponsive(window)) ? window.run(`window.${name}?.()`) : undefined
  }

  async function ask(): Promise<boolean> {
    hasAgreed = false
    try {
      const answer = await callPage(MAY_LEAVE)
      hasAgreed = answer === true
      return answer !== false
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
    async keepUnsaved() {
      const kept = requestUnsavedText(window)
      await Promise.race([kept.then(unsavedTexts.settled), sleep(KEEP_TIMEOUT_MS)])
    },
    discardUnsaved() {
      // A page that hung or failed was closed without a question about its text.
      if (hasAgreed) unsavedTexts.discard(window)
    },
  }
}
