/*
 * Drives both kinds of debounce with fake timers, so that delays pass without waiting.
 */
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { createDebounce, createKeyedDebounce } from './debounce'

beforeEach(() => void vi.useFakeTimers())
afterEach(() => void vi.useRealTimers())

test('scheduling again restarts the delay of that key only', () => {
  const ran: string[] = []
  const debounce = createKeyedDebounce((key: string) => ran.push(key), 100)
  debounce.schedule('a')
  debounce.schedule('b')
  // "b" is due at 100 ms. "a" is scheduled again at 60 ms and so moves to 160 ms, which leaves "b"
  // alone at 120 ms.
  vi.advanceTimersByTime(60)
  debounce.schedule('a')
  vi.advanceTimersByTime(60)
  expect(ran).toEqual(['b'])
  vi.runAllTimers()
  expect(ran).toEqual(['b', 'a'])
})

test('flush runs a pending call once, and nothing after a cancel', () => {
  const run = vi.fn()
  const debounce = createDebounce(run, 100)
  debounce.schedule()
  debounce.flush()
  expect(run).toHaveBeenCalledOnce()
  debounce.schedule()
  debounce.cancel()
  // With nothing pending, flushing must not call `run`.
  debounce.flush()
  vi.runAllTimers()
  expect(run).toHaveBeenCalledOnce()
})
