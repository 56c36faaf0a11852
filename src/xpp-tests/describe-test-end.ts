import { sameName } from '@tarn-forge/common/model-rules'
import type { TestRunState, TestRunSummary } from '../../host/xpp-tests/channels'
import type { ToastKind } from '../toast/toast'

const MESSAGE_LENGTH = 300

/** Describes the end of a run that the user started for one method. */
export function describeTestEnd(
  {
    results,
    summary,
    error,
    testedFolder,
  }: Pick<TestRunState, 'results' | 'summary' | 'error' | 'testedFolder'>,
  method: string,
): { text: string; kind: ToastKind } {
  const note = summary?.untested ? ` — ${summary.untested}` : ''
  const result = results.find((other) => sameName(other.method, method))
  if (result?.outcome === 'failed')
    return {
      text: `${method} failed${result.message ? `: ${shortMessage(result.message)}` : ''}${note}`,
      kind: 'error',
    }
  const problem = summary?.problem ?? error
  if (problem) return { text: `${method}: ${problem}`, kind: problem === 'cancelled' ? 'info' : 'error' }
  if (testedFolder && summary)
    return {
      text: `${method}: ${describeOutcomes({ summary, testedFolder })}`,
      kind: summary.failed > 0 ? 'error' : 'info',
    }
  if (!result) return { text: `${method} has no result`, kind: 'error' }
  return { text: `${method} ${result.outcome}${note}`, kind: 'info' }
}

/** Counts the tests of a run by outcome, and names their folder if it isn't open any longer. */
export function describeOutcomes({
  summary,
  testedFolder,
}: {
  summary: TestRunSummary
  testedFolder?: string
}): string {
  const counts = [`${summary.passed} passed`, `${summary.failed} failed`]
  if (summary.skipped > 0) counts.push(`${summary.skipped} skipped`)
  if (summary.unknown > 0) counts.push(`${summary.unknown} unknown`)
  return `${counts.join(', ')}${testedFolder ? ` in ${testedFolder}` : ''}`
}

/** Leaves out the call stacks, which can be kilobytes long. An empty line separates the rows of a data-driven test. */
export function shortMessage(message: string): string {
  const reasons = message.split('\n\n').map((row) => row.split(/Call stack:/i)[0]?.trim())
  const text = reasons.filter(Boolean).join('\n') || message
  return text.length > MESSAGE_LENGTH ? `${text.slice(0, MESSAGE_LENGTH)}…` : text
}
