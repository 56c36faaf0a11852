/*
 * Checks that `textHash` ignores the kind of line ending, but not the number or order of
 * characters.
 */
import { expect, test } from 'vitest'
import { textHash } from './text-hash'

test('only line ends may differ between texts with the same hash', () => {
  expect(textHash('a\r\nb\rc')).toBe(textHash('a\nb\nc'))
  const texts = ['', 'a', 'b', 'ab', 'ba', 'a\nb', 'a\n\nb', 'a b']
  expect(new Set(texts.map(textHash)).size).toBe(texts.length)
})
