/*
 * Checks that `parseJson` refuses deep nesting only, with texts long enough for the depth count to
 * run at all.
 */
import { expect, test } from 'vitest'
import { parseJson } from './parse-json'

test('only brackets outside texts count as nesting', () => {
  const brackets = '["\\'.repeat(50_000)
  expect(parseJson(JSON.stringify([brackets, {}]))).toEqual([brackets, {}])
  // Siblings close before the next one opens, so the depth never exceeds 2.
  expect(parseJson(JSON.stringify(Array(100_000).fill([])))).toHaveLength(100_000)
  expect(parseJson('['.repeat(100_000) + ']'.repeat(100_000))).toBeUndefined()
})
