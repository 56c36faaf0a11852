/*
 * Checks that a stamp ignores the kind of line end but tells apart letters, their order, spaces
 * and blank lines.
 */
import { expect, test } from 'vitest'
import { textStamp } from './text-stamp'

test('only line ends may differ between texts with the same stamp', () => {
  expect(textStamp('a\r\nb\rc')).toBe(textStamp('a\nb\nc'))
  const texts = ['', 'a', 'b', 'ab', 'ba', 'a\nb', 'a\n\nb', 'a b']
  expect(new Set(texts.map(textStamp)).size).toBe(texts.length)
})
