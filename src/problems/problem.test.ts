/*
 * Checks the text builders with tables of inputs and exact strings, mainly where a part is
 * missing, zero or singular.
 */
import { expect, test } from 'vitest'
import { locationText, problemText, summaryText } from './problem'

// An empty source is dropped but code 0 stays, since only undefined and '' are filtered out.
test.each([
  [{ source: 'xpp-bp', code: 'BP12' }, 'late (xpp-bp: BP12)'],
  [{ source: 'xpp' }, 'late (xpp)'],
  [{ source: '', code: 0 }, 'late (0)'],
  [{}, 'late'],
])('a problem found by %o reads "%s"', (origin, text) =>
  expect(problemText({ severity: 1, message: 'late', ...origin })).toBe(text),
)

test.each([
  [[1, 2, 0], 1, '1 error, 2 warnings, 1 task'],
  [[0, 0, 1], 2, '1 other, 2 tasks'],
  [[0, 0, 0], 0, 'No problems detected'],
])('%o and %i tasks are summed up as "%s"', ([errors, warnings, others], tasks, text) =>
  expect(summaryText({ errors: errors!, warnings: warnings!, others: others! }, tasks)).toBe(text),
)

// Without a file the text is empty, even if a line is given.
test.each([
  [{ file: 'a.xpp', line: 3, column: 4 }, '[Ln 3, Col 4]'],
  [{ file: 'a.xpp' }, '[Ln 1, Col 1]'],
  [{ line: 3 }, ''],
])('the location of %o reads "%s"', (place, text) => expect(locationText(place)).toBe(text))
