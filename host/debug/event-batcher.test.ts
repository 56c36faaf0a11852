/*
 * Feeds a batcher output in two categories with another event in between, under fake timers, and
 * compares everything it sent with the expected list.
 */
import { expect, test, vi } from 'vitest'
import { createEventBatcher } from './event-batcher'

test('joins the output of one category, and keeps the order of all events', () => {
  vi.useFakeTimers()
  const sent: unknown[] = []
  const events = createEventBatcher(({ event, body }) => sent.push([event, body]))
  const print = (category: string, output: string) =>
    events.push({ event: 'output', body: { category, output } })
  print('stdout', 'a')
  print('stdout', 'b\n')
  print('stderr', 'c')
  events.push({ event: 'stopped', body: { threadId: 2 } })
  print('stderr', 'd')
  // No event follows 'd' to flush it, so the timers must run before the comparison.
  vi.runAllTimers()
  vi.useRealTimers()
  expect(sent).toEqual([
    ['output', { category: 'stdout', output: 'ab\n' }],
    ['output', { category: 'stderr', output: 'c' }],
    ['stopped', { threadId: 2 }],
    ['output', { category: 'stderr', output: 'd' }],
  ])
})
