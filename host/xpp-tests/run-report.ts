import { methodKey } from '@tarn-forge/common/test-node-key'
import type { TestCaseResult, TestName, TestOutcome, TestRunRequest, TestRunSummary } from './channels'
import type { TestRunnerResult } from './run-sys-test-console'

const SEVERITY: Record<TestOutcome, number> = { skipped: 0, passed: 1, failed: 2 }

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
  const results = new Map<string, TestCaseResult>()
  for (const row of reconciled) results.set(caselessKey(row), worstResult(results.get(caselessKey(row)), row))
  return [...new Map([...kept.map((row) => [caselessKey(row), row] as const), ...results]).values()]
}

/** A data-driven test has a row for each set of data. It has passed only if none of them failed. */
export function worstResult(earlier: TestCaseResult | undefined, row: TestCaseResult): TestCaseResult {
  if (!earlier) return row
  if (earlier.outcome !== row.outcome)
    return SEVERITY[row.outcome] > SEVERITY[earlier.outcome] ? row : earlier
  const messages = new Set([earlier.message, row.message].filter(Boolean))
  return { ...earlier, message: [...messages].join('\n\n') || null }
}

export function summarize(
  results: TestCaseResult[],
  expected: TestName[],
  runner: TestRunnerResult,
  cancelled: boolean,
): Omit<TestRunSummary, 'untested'> {
  const { durationMs, exitCode, timedOut } = runner
  const count = (outcome: TestOutcome) => results.filter((result) => result.outcome === outcome).length
  const reported = new Set(results.map(caselessKey))
  const failed = count('failed')
  const hasCompleted = exitCode === 0 || (exitCode === 2 && failed > 0)
  const interruption = (cancelled && 'cancelled') || (timedOut && 'timed out')
  return {
    total: results.length,
    passed: count('passed'),
    failed,
    skipped: count('skipped'),
    unknown: expected.filter((test) => !reported.has(caselessKey(test))).length,
    durationMs,
    exitCode,
    problem: hasCompleted ? null : interruption || `runner exit code ${exitCode}`,
  }
}

export function describeRun(
  { passed, failed, skipped, unknown, durationMs, untested }: TestRunSummary,
  run: { label: string; cancelled: boolean; timedOut: boolean; hasFileRows: boolean },
): string {
  const counts = `${passed} passed, ${failed} failed`
  const duration = `${Math.round(durationMs / 1000)}s`
  if (run.cancelled) return `Test run cancelled — ${counts} before cancellation (${run.label})`
  if (run.timedOut) return `Test run TIMED OUT after ${duration} — ${counts}, ${unknown} unknown`
  const missing = unknown > 0 ? `, ${unknown} without a parsed outcome` : ''
  const source = run.hasFileRows ? '' : ', console-parsed results'
  const build = untested ? ` — ${untested}` : ''
  return `Test run finished: ${counts}, ${skipped} skipped${missing} (${duration}${source})${build}`
}

export function describeRunnerFailure({ exitCode, stderrTail }: TestRunnerResult): string {
  const errorText = stderrTail.trim()
  return `runner exit code ${exitCode}${errorText && ` — ${errorText}`}`
}

/** X++ names are case-insensitive. */
function caselessKey(test: TestName): string {
  return methodKey(test).toLowerCase()
}
