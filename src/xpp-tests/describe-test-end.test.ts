/*
 * Checks the text and the kind of message for the end of a single test's run, for each outcome and
 * for problems of the run itself.
 */
import { expect, test } from 'vitest'
import type { TestOutcome, TestRunSummary } from '../../host/xpp-tests/channels'
import { describeTestEnd } from './describe-test-end'

// A problem of the run outranks a passed result, and a cancelled run is no error.
test.each<[TestOutcome | null, string | null, string, string]>([
  ['passed', null, 'info', 'testA passed'],
  ['failed', null, 'error', 'testA failed: (2): 2 > 1\n(3): 3 > 1'],
  ['passed', 'runner exit code 3', 'error', 'testA: runner exit code 3'],
  [null, 'cancelled', 'info', 'testA: cancelled'],
  [null, null, 'error', 'testA has no result'],
])('a test that has %s, with the problem %s', (outcome, problem, kind, text) => {
  // Two rows of a data-driven test: the call stack is cut from the first, and the empty line
  // becomes a single break.
  const message = outcome === 'failed' ? '(2): 2 > 1 Call stack: testA\n\n(3): 3 > 1' : null
  // The method's case differs from the requested `testA` on purpose, as names are matched
  // regardless of case.
  const results = outcome ? [{ className: 'A', method: 'testa', outcome, durationMs: 1, message }] : []
  const summary = { problem } as TestRunSummary
  expect(describeTestEnd({ results, summary, error: null }, 'testA')).toEqual({ kind, text })
})

test('a test whose folder is no longer open', () => {
  const summary = { passed: 0, failed: 1, problem: null } as TestRunSummary
  expect(describeTestEnd({ results: [], summary, error: null, testedFolder: 'K:\\A' }, 'testA')).toEqual({
    kind: 'error',
    text: 'testA: 0 passed, 1 failed in K:\\A',
  })
})
