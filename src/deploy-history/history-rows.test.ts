/*
 * Checks the duration and start texts around the limits where their unit or form changes.
 */
import { expect, test } from 'vitest'
import { formatDeployDuration, formatStartedText } from './history-rows'

test.each([
  [null, '—'],
  [-1, '—'],
  [999.6, '1000 ms'],
  [1150, '1.2 s'],
  [59_960, '60.0 s'],
  [125_000, '2 m 05 s'],
  [119_700, '2 m 00 s'],
])('a duration of %s ms reads %s', (ms, text) => expect(formatDeployDuration(ms)).toBe(text))

test.each([
  [-5, 'just now'],
  [1, '1 minute ago'],
  [119, '1 hour ago'],
  [167 * 60, '6 days ago'],
  [168 * 60, '2025-03-04 05:06'],
])('a start %s minutes ago reads %s', (minutes, text) => {
  // Built from local time, as the expected text is, so the result is the same in every time zone.
  const started = new Date(2025, 2, 4, 5, 6)
  expect(formatStartedText(started.toISOString(), started.getTime() + minutes * 60_000)).toBe(text)
})
