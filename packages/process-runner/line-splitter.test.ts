/*
 * Feeds chunks, divided by "|", to one splitter: a partial line or a lone CR must survive until
 * the next chunk.
 */
import { expect, test } from 'vitest'
import { createLineSplitter } from './line-splitter'

test.each([
  ['a|b\nc', 'ab'],
  ['a\r|\nb\r\n', 'a,b'],
  ['\n|\na\n', ',,a'],
])('the chunks %j give the lines %j', (chunks, expected) => {
  const lines: string[] = []
  const write = createLineSplitter((line) => lines.push(line))
  for (const chunk of chunks.split('|')) write(chunk)
  expect(lines).toEqual(expected.split(','))
})
