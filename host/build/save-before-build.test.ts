/*
 * Checks how a save before a build gathers the answers of two windows that share a router. Every
 * test starts with the first window settled, so the result depends on what the second one does:
 * respond, go away or stay silent.
 */
import { createEmitter } from '@tarn-forge/common/emitter'
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { testPage } from '../testing/test-page'
import { SAVE_DIRTY_TIMEOUT_MS, startSaveBeforeBuild } from './save-before-build'

// The timeout must be created on the fake clock, so that a test can skip its 30 seconds and count
// the timers left.
beforeEach(() => void vi.useFakeTimers())
afterEach(() => void vi.useRealTimers())

/** Requests a save from two windows, of which the first has already responded with 1, twice. */
async function setUp() {
  const first = testPage()
  const second = testPage(first.router)
  const events = { closed: createEmitter<[]>(), unloaded: createEmitter<[]>() }
  first.window.onUnloaded = () => () => {}
  Object.assign(second.window, { onClosed: events.closed.on, onUnloaded: events.unloaded.on })
  const logLine = vi.fn()
  const saving = startSaveBeforeBuild(first.router, () => [first.window, second.window], logLine)()
  await first.request('build:save-dirty-done', 1, 1)
  // The repeated answer must not count: the window is already settled, so the sum stays 1.
  await first.request('build:save-dirty-done', 1, 1)
  return { saving, second, events, logLine }
}

test('the build waits for every window and adds up their counts', async () => {
  const { saving, second } = await setUp()
  expect(second.pushes).toEqual([['build:save-dirty', { token: 1 }]])
  // No save has the token 99, so its 5 is ignored, though the request still succeeds.
  expect(await second.request('build:save-dirty-done', 99, 5)).toBe(true)
  await second.request('build:save-dirty-done', 1, 2, ['A.xml'])
  // 1 + 2 = 3, and no timer is left running.
  expect([await saving, vi.getTimerCount()]).toEqual([{ saved: 3, unsaved: ['A.xml'] }, 0])
})

test.each(['closed', 'unloaded'] as const)('a window that has %s is not waited for', async (event) => {
  const { saving, events } = await setUp()
  events[event].emit()
  expect(await saving).toMatchObject({ saved: 1 })
})

test('a window that never responds costs the timeout and a log line', async () => {
  const { saving, logLine } = await setUp()
  vi.advanceTimersByTime(SAVE_DIRTY_TIMEOUT_MS)
  expect(await saving).toMatchObject({ saved: 1 })
  expect(logLine).toHaveBeenCalledWith('save-before-build: page did not answer in time — continuing')
})
