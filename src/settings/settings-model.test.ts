/*
 * Checks `parseNumberSetting` with the bounds 1 to 9: padded text parses, blank text becomes null,
 * and a word or a number just outside the bounds is refused.
 */
import { expect, test } from 'vitest'
import { parseNumberSetting } from './settings-model'

test.each([
  [' 5 ', { ok: true, value: 5 }],
  [' ', { ok: true, value: null }],
  ['five', { ok: false, reason: '"size" expects a finite number, got "five"' }],
  ['0', { ok: false, reason: '"size" must be ≥ 1, got 0' }],
  ['10', { ok: false, reason: '"size" must be ≤ 9, got 10' }],
])('the number text %j is parsed within its bounds', (text, expected) => {
  expect(parseNumberSetting({ key: 'size', min: 1, max: 9 }, text)).toEqual(expected)
})
