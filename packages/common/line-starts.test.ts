/*
 * Converts offsets to positions and back over one short text with mixed line ends.
 */
import { expect, test } from 'vitest'
import { LineStarts } from './line-starts'

/**
 * The lines start at offsets 0, 4 and 5, and the length is 7.
 */
const text = 'ab\r\n\ncd'

test.each([
  [0, 0, 0],
  [2, 0, 2],
  [3, 0, 3],
  [4, 1, 0],
  [5, 2, 0],
  [7, 2, 2],
])('offset %i is line %i, character %i, and back', (offset, line, character) => {
  const lines = new LineStarts(text)
  expect(lines.positionAt(offset)).toEqual({ line, character })
  expect(lines.offsetAt(line, character)).toBe(offset)
})

test('a line beyond the last one is the end of the text', () => {
  expect(new LineStarts(text).offsetAt(9, 4)).toBe(text.length)
})
