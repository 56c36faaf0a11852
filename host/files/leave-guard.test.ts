/*
 * Checks how the leave guard turns a page's answer, a failed check or a page that hangs into the
 * decision to close. Each test supplies the function that evaluates scripts, and the fake shell
 * announces its window at once, so `guardUnsavedText` has installed the guard by the time
 * `createGuard` returns.
 */
import { expect, onTestFinished, test, vi } from 'vitest'
import type { ShellWindow } from '../shell/desktop-shell'
import { guardUnsavedText } from './leave-guard'

/** Returns the leave guard of a window whose page evaluates scripts with `run`. */
function createGuard(run: (script: string) => Promise<unknown>, pressed = 1) {
  let guard = async () => true
  const window: Partial<ShellWindow> = {
    run,
    setLeaveGuard: (given) => {
      guard = given.mayLeave
    },
  }
  const shell: Parameters<typeof guardUnsavedText>[0] = {
    showMessage: async () => pressed,
    onWindowOpened(listener) {
      listener(window as ShellWindow)
      return () => {}
    },
  }
  guardUnsavedText(shell, { discard() {}, settled: async () => {} })
  return () => guard()
}

/**
 * Answers the bare script `true` at once, so that only the page's own question reaches `answer`.
 * The call counts below depend on it.
 */
const page = (answer: () => Promise<unknown>) => (script: string) =>
  script === 'true' ? Promise.resolve(true) : answer()

test.each([
  ['is still starting', undefined, true],
  ['allows closing', true, true],
  ['vetoes closing', false, false],
])('a page that %s', async (_what, answer, mayLeave) =>
  expect(await createGuard(page(async () => answer))()).toBe(mayLeave),
)

test('two clicks on the close button ask once', async () => {
  const ask = vi.fn(async () => false)
  const mayLeave = createGuard(page(ask))
  expect(await Promise.all([mayLeave(), mayLeave()])).toEqual([false, false])
  expect(ask).toHaveBeenCalledTimes(1)
  // The first question is settled and its shared promise forgotten, so this request asks the page
  // again.
  await mayLeave()
  expect(ask).toHaveBeenCalledTimes(2)
})

test.each([
  [0, true],
  [1, false],
])('when the check throws, the user decides: button %i', async (pressed, leaves) => {
  const mayLeave = createGuard(
    page(() => Promise.reject(new Error('x is not a function'))),
    pressed,
  )
  expect(await mayLeave()).toBe(leaves)
})

test('a page that hangs can be closed', async () => {
  vi.useFakeTimers()
  onTestFinished(() => void vi.useRealTimers())
  // No script gets an answer from this page, so only a timer can end the wait.
  const leaves = createGuard(() => new Promise(() => {}))()
  await vi.advanceTimersByTimeAsync(10_000)
  expect(await leaves).toBe(true)
})
