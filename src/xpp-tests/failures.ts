import type { TestCaseResult, TestName } from '../../host/xpp-tests/channels'
import { bridge } from '../bridge'
import type { FileOpener } from '../files/file-opener'
import { reportOpenFailure } from '../toast/report-open-failure'
import type { LogView } from '../widgets/log-view'
import { isSameName } from './describe-test-end'

/** Appends the reason of each failed test, after a link to the test where the index knows it. */
export async function appendFailures(
  output: Pick<LogView, 'append' | 'appendLink'>,
  results: TestCaseResult[],
  opener: Pick<FileOpener, 'openAtLine'>,
): Promise<void> {
  const failures = results.filter(({ outcome }) => outcome === 'failed')
  if (failures.length === 0) return
  const discovery = await bridge.tests.discover({}).catch(() => null)
  const classes = discovery?.tree.models.flatMap((model) => model.classes) ?? []
  for (const { className, method, message } of failures) {
    const testClass = classes.find(({ name }) => isSameName(name, className))
    const line = testClass?.methods.find(({ name }) => isSameName(name, method))?.line ?? undefined
    const name = testNameOf({ className, method })
    if (testClass) {
      const { filePath } = testClass
      output.appendLink(name, () => reportOpenFailure(filePath, opener.openAtLine(filePath, line)))
    } else output.append(name)
    output.append(message ? ` failed:\n  ${message.replaceAll('\n', '\n  ')}\n` : ' failed\n')
  }
}

function testNameOf({ className, method }: TestName): string {
  return className ? `${className}.${method}` : method
}
