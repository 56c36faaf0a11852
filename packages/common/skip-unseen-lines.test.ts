/*
 * Checks `skipUnseenLines` on short outputs in which "|" stands for a line break.
 */
import { expect, test } from 'vitest'
import { skipUnseenLines } from './skip-unseen-lines'

// Control characters split the output into runs, so `5|6|7|8` loses only the 6.
test.each([
  ['no break', 'no break'],
  ['1|2|3', '1|2|3'],
  ['1|2|3|4|5', '1|4|5'],
  ['||||', '||'],
  ['1|2|3|4\x1b[31m5|6|7|8', '1|3|4\x1b[31m5|7|8'],
  ['1|2\x07|3\x07|4|5', '1|2\x07|3\x07|4|5'],
])('keeping two lines of %j leaves %j', (output, expected) => {
  const withBreaks = (text: string) => text.replaceAll('|', '\r\n')
  expect(skipUnseenLines(withBreaks(output), 2)).toBe(withBreaks(expected))
})
