/*
 * Runs the dialogs that generate extensions and the one that creates a package. Each record is
 * printed raw before it is judged, which keeps fields that the verdict texts omit, such as
 * `status`.
 */
import type { SelfTestContext } from './context'
import type { ScaffoldProbes } from './records/scaffold'
import { probeRunner } from './run-probe'
import { judgeClassExtension, judgePackage, judgeTableExtension } from './scaffold-judges'
import { printRecord, printVerdicts, reportingErrors } from './verdict'

/** Later checks need the two generated files, so they are only removed at the end of the sequence. */
export function runScaffoldSelfTest({ window, router }: SelfTestContext): Promise<void> {
  return reportingErrors('scaffold', async () => {
    const probe = probeRunner<ScaffoldProbes>(window)
    const tableRecord = await probe('scaffoldTableExtensionProbe')
    printRecord('scaffold table extension', tableRecord)
    // Judged before the class extension is opened, since the record describes what the editor
    // shows at this point.
    printVerdicts([judgeTableExtension(tableRecord)])

    // No pause follows the push, so any waiting for the dialog is left to the probe.
    router.push(window, 'menu:new-object', 'classExtension')
    const classRecord = await probe('scaffoldClassExtensionProbe')
    printRecord('scaffold class extension', classRecord)
    printVerdicts([judgeClassExtension(classRecord)])
  })
}

export function runPackageSelfTest({ window, router }: SelfTestContext): Promise<void> {
  return reportingErrors('package', async () => {
    router.push(window, 'menu:create-package')
    const record = await probeRunner<ScaffoldProbes>(window)('packageProbe')
    printRecord('package flow', record)
    printVerdicts(judgePackage(record))
  })
}
