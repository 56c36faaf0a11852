import { sameName } from '@tarn-forge/common/model-rules'
import type { TestCaseResult, TestName } from '../../host/xpp-tests/channels'
import { bridge } from '../bridge'
import type { FileOpener } from '../files/file-opener'
import { reportOpenFailure } from '../toast/report-open-failure'
import type { LogView } from '../widgets/log-view'
import { shortMessage } from './describe-test-end'

/**
 * Appends the reason of each failed test, after a link to the test where the index knows it. Messages with a call stack
 * come first and in full, so that the end of the log, which is what the user sees, has only the reasons.
 */
export async function appendFailures(
  output: Pick<LogView, 'append' | 'appendLink'>,
  results: TestCaseResult[],
  opener: Pick<FileOpener, 'openAtLine'>,
): Promise<void> {
  const failures = results
    .filter(({ outcome }) => outcome === 'failed')
    .map((result) => ({ ...result, reason: result.message && shortMessage(result.message) }))
  if (failures.length === 0) return
  const discovery = await bridge.tests.discover({}).catch(() => null)
  const classes = discovery?.tree.models.flatMap((model) => model.classes) ?? []
  for (const failure of failures)
    if (wordsOf(failure.message) !== wordsOf(failure.reason))
      output.append(`${testNameOf(failure)}:${indented(failure.message)}\n\n`)
  for (const { className, method, reason } of failures) {
    const testClass = classes.find(({ name }) => sameName(name, className))
    const testMethod = testClass?.methods.find(({ name }) => sameName(name, method))
    const name = testNameOf({ className, method })
    if (testClass) {
      const filePath = testMethod?.filePath ?? testClass.filePath
      const line = testMethod?.line ?? undefined
      output.appendLink(name, () =>
        reportOpenFailure(filePath, opener.openAtLine(filePath, line, true, method)),
      )
    } else output.append(name)
    output.append(reason ? ` failed:${indented(reason)}\n` : ' failed\n')
  }
}

/** For comparing texts whose line breaks differ. */
function wordsOf(text: string | null) {
  return text?.trim().replaceAll(/\s+/g, ' ')
}

/** Starts with a line feed. */
function indented(message: string | null): string {
  return `\n${message}`.replaceAll('\n', '\n  ')
}

function testNameOf({ className, method }: TestName): string {
  return className ? `${className}.${method}` : method
}
