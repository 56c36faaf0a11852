/*
 * Drives relayOutput with a fake terminal and fake timers, so batching and pausing can be checked
 * step by step.
 */
import { createEmitter } from '@tarn-forge/common/emitter'
import { expect, onTestFinished, test, vi } from 'vitest'
import { relayOutput } from './output-relay'

function setUp() {
  vi.useFakeTimers()
  onTestFinished(() => void vi.useRealTimers())
  const output = createEmitter<[string]>()
  const sent: string[] = []
  let paused = false
  const relay = relayOutput(
    {
      onData: (listener) => ({ dispose: output.on(listener) }),
      pause: () => (paused = true),
      resume: () => (paused = false),
      rows: 24,
    },
    (data) => sent.push(data),
  )
  return { relay, sent, print: output.emit, isPaused: () => paused }
}

test('the first chunk is sent at once, and the rest of a burst together', () => {
  const { sent, print } = setUp()
  // "a" goes out at once and starts the interval, so "b" and "c" wait and leave as "bc". Running
  // all timers also ends the quiet interval that follows, so "d" is immediate again.
  for (const chunk of 'abc') print(chunk)
  expect(sent).toEqual(['a'])
  vi.runAllTimers()
  print('d')
  expect(sent).toEqual(['a', 'bc', 'd'])
})

test('output pauses while a page that acknowledges it is behind', () => {
  const { relay, sent, print, isPaused } = setUp()
  const flood = 'line\r\n'.repeat(100_000)
  print(flood)
  expect(isPaused()).toBe(false)
  relay.acknowledge()
  print(flood)
  expect(isPaused()).toBe(true)
  // The second flood's length is recorded when its interval ends. Without this step the
  // acknowledgement would subtract 0 and leave 600,000 characters, above the limit of 400,000.
  vi.runAllTimers()
  relay.acknowledge()
  expect(isPaused()).toBe(false)
  // Only what the terminal can show is sent.
  for (const data of sent) expect(data.length).toBeLessThan(10_000)
})

test('a drained terminal is not paused again by its remaining output', () => {
  const { relay, print, isPaused } = setUp()
  relay.acknowledge()
  print('x'.repeat(1_000_000))
  relay.drain()
  print('x')
  expect(isPaused()).toBe(false)
})
