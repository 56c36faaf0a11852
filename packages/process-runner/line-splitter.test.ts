import { expect, test } from 'vitest'
import { createLineSplitter } from './line-splitter'

test.each([
  ['a|b\nc', 'ab,c'],
  ['a\r|\nb\r\n', 'a,b'],
  ['\n|\na\n', ',,a'],
])('the chunks %j give the lines %j', (chunks, expected) => {
  const lines: string[] = []
  const splitter = createLineSplitter((line) => lines.push(line))
  chunks.split('|').forEach(splitter.write)
  splitter.end()
  expect(lines).toEqual(expected.split(','))
})
