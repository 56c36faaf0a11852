/*
 * Feeds hand-made events with fixed times into a trace and checks the label, summary and rows
 * derived from it.
 */
import { expect, test } from 'vitest'
import {
  activityLabel,
  applyToolEvent,
  finishTrace,
  formatDuration,
  newTurnTrace,
  type ToolEvent,
  traceRows,
  traceSummary,
} from './turn-trace'

test('follows the calls of a turn, and fails those still running when it is cancelled', () => {
  const trace = newTurnTrace(0)
  const name = 'metadata_write'
  applyToolEvent(trace, { name, status: 'start', toolCallId: 'a', at: 10 })
  applyToolEvent(trace, { name, status: 'start', toolCallId: 'b', at: 20 })
  // Without a tool name this is an approval. It renames the latest running call of that tool,
  // which is "b", not "a".
  applyToolEvent(trace, {
    name: '',
    status: 'ok',
    detail: 'Change A.xml — auto-approved',
    autoApproved: name,
    at: 20,
  })
  applyToolEvent(trace, { name, status: 'ok', toolCallId: 'b', at: 50 })
  expect(activityLabel(trace)).toBe('Writing file (2)…')
  // The notice becomes the last entry and ends the run of equal calls, so the count disappears
  // from the label.
  applyToolEvent(trace, { name: '', status: 'error', detail: 'limit', at: 60 })
  expect(activityLabel(trace)).toBe('Writing file…')
  // Call "a" ran from 10 to 4000, and its 3990 ms round to 4s.
  finishTrace(trace, 4000, true)
  // The 9000 is ignored because the trace ended at 4000.
  expect(traceSummary(trace, 9000)).toEqual({ failed: true, text: '1 tool failed · 4s' })
  expect(traceRows(trace)).toEqual([
    { icon: '✗', text: 'Writing file — 4s' },
    { icon: '✓', text: 'Change A.xml — auto-approved — 30 ms' },
    { icon: 'ℹ', text: 'limit' },
  ])
})

// A call with status "error" counts as a failed tool unless its change was declined.
test.each<[ToolEvent['change'][], string]>([
  [['made', 'declined'], '1 change made, 1 declined'],
  [['declined'], '1 declined'],
  [['made', undefined, 'made'], '2 changes made, 1 tool failed'],
  [['made', 'made'], 'Used 2 tools'],
])('calls with the changes %j are summed up as "%s"', (changes, text) => {
  const trace = newTurnTrace(0)
  for (const change of changes)
    applyToolEvent(trace, {
      name: 'metadata_write',
      status: change === 'made' ? 'ok' : 'error',
      change,
      at: 0,
    })
  expect(traceSummary(trace, 0).text).toBe(`${text} · 0 ms`)
})

// The turn itself didn't fail, yet the finish reason alone marks the summary as failed.
test('an unfinished reply does not look finished', () => {
  const trace = newTurnTrace(0)
  finishTrace(trace, 4000, false, 'length')
  expect(traceSummary(trace, 4000)).toEqual({
    failed: true,
    text: 'Cut off: the reply reached the length limit · 4s',
  })
})

// Rounding comes before the choice of unit, so 999.6 never reads "1000 ms".
test.each([
  [-5, '0 ms'],
  [999.6, '1s'],
  [59_500, '1m 0s'],
])('%d ms reads %s', (ms, text) => expect(formatDuration(ms)).toBe(text))
