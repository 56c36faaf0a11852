/*
 * Checks that an unanswered quit question can't keep a window open once its page hangs: the real
 * guard runs against a fake host, window and clock.
 */
import { expect, onTestFinished, test, vi } from 'vitest'
import type { QuitGuard } from '../shell/desktop-shell'
import { testHost } from '../testing/test-host'
import { askBeforeQuit } from './ask-before-quit'
import { createLongRunningOperation } from './long-running-operation'

test('a window that hangs during a deploy can be closed, even while the question is open', async () => {
  vi.useFakeTimers()
  onTestFinished(() => void vi.useRealTimers())
  let guard: QuitGuard | undefined
  const showMessage = vi.fn(() => new Promise<number>(() => {}))
  const host = testHost({}, { showMessage, setQuitGuard: (given) => (guard = given) })
  const run = vi.fn(async (): Promise<unknown> => true)
  host.window.run = run
  askBeforeQuit(host)
  const { log, operations: registry } = host
  createLongRunningOperation({ channel: 'aos', kind: 'deploy', log, registry, asksBeforeQuit: true }).begin()

  void guard?.mayLeave()
  // The guard probes the page before it asks, so the question appears only some ticks after the
  // call. Hanging the page earlier would skip the question.
  await vi.waitFor(() => expect(showMessage).toHaveBeenCalledOnce())
  run.mockReturnValue(new Promise(() => {}))
  const mayLeave = guard?.mayLeave()
  await vi.advanceTimersByTimeAsync(10_000)
  expect(await mayLeave).toBe(true)
})
