/*
 * Checks that localTime pads single digits with zeros.
 */
import { expect, test } from 'vitest'
import { localTime } from './local-time'

// The date is built from local parts, so the time zone doesn't matter.
test('a timestamp is shown in local time', () =>
  expect(localTime(new Date(2026, 0, 2, 9, 5, 7).toISOString())).toBe('09:05:07'))
