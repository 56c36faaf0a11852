import { methodKey } from '@tarn-forge/common/test-node-key'
import type { TestCaseResult, TestName, TestOutcome, TestRunRequest, TestRunSummary } from './channels'
import type { TestRunnerResult } from './run-sys-test-console'

/**
 * Combines the rows of the result file with the outcomes read from the console. The file wins. A console outcome
 * that it doesn't name is kept only for an expected test, because a log line can look like an outcome.
 */
export function mergeResults(
  consoleRows: TestCaseResult[],
  fileRows: TestCaseResult[],
  { classes, tests = [] }: TestRunRequest,
): TestCaseResult[] {
  if (fileRows.length === 0) return consoleRows
  // TRX often names bare methods. The list is reversed so that the first expected test of a name wins.
  const classOfMethod = new Map(tests.map(({ method, className }) => [method, className] as const).reverse())
  const onlyClass = classes.length === 1 ? classes[0] : undefined
  const reconciled = fileRows.map((row) =>
    row.className ? row : { ...row, className: classOfMethod.get(row.method) ?? onlyClass ?? '' },
  )
  const expected = new Set(tests.map(caselessKey))
  const kept = consoleRows.filter((row) => expected.has(caselessKey(row)))
  return [...new Map([...kept, ...reconciled].map((row) => [caselessKey(row), row])).values()]
}

export function summarize(
  results: TestCaseResult[],
  expected: TestName[],
  { durationMs, exitCode }: TestRunnerResult,
): TestRunSummary {
  const count = (outcome: TestOutcome) => results.filter((result) => result.outcome === outcome).length
  const reported = new Set(results.map(caselessKey))
  return {
    total: results.length,
    passed: count('passed'),
    failed: count('failed'),
    skipped: count('skipped'),
    unknown: expected.filter((test) => !reported.has(caselessKey(test))).length,
    durationMs,
    exitCode,
  }
}

export function describeRun(
  { passed, failed, skipped, unknown, durationMs }: TestRunSummary,
  run: { label: string; cancelled: boolean; timedOut: boolean; hasFileRows: boolean },
): string {
  const counts = `${passed} passed, ${failed} failed`
  const duration = `${Math.round(durationMs / 1000)}s`
  if (run.cancelled) return `Test run cancelled — ${counts} before cancellation (${run.label})`
  if (run.timedOut) return `Test run TIMED OUT after ${duration} — ${counts}, ${unknown} unknown`
  const missing = unknown > 0 ? `, ${unknown} without a parsed outcome` : ''
  const source = run.hasFileRows ? '' : ', console-parsed results'
  return `Test run finished: ${counts}, ${skipped} skipped${missing} (${duration}${source})`
}

/** Returns null for the exit codes of a run that completed: 0, or 2 when a test failed. */
export function describeRunnerFailure({ exitCode, stderrTail }: TestRunnerResult): string | null {
  if (exitCode === 0 || exitCode === 2) return null
  const errorText = stderrTail.trim()
  return `runner exit code ${exitCode}${errorText && ` — ${errorText}`}`
}

/** X++ names are case-insensitive. */
function caselessKey(test: TestName): string {
  return methodKey(test).toLowerCase()
}
