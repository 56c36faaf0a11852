/*
 * Drives the window through menu messages and lets a probe record the state after each step. The
 * steps build on each other: the text typed into the new document is what gets saved, closed,
 * reopened and finally queried. Verdicts are printed together at the end, so a step that throws
 * leaves them all unprinted.
 */
import { basename } from 'node:path'
import { setTimeout as sleep } from 'node:timers/promises'
import { readTextIfExists } from '../disk/regular-file'
import { selftestFilePath } from '../files/start'
import type { SelfTestContext } from './context'
import { judgeFileLifecycle } from './file-lifecycle-judges'
import { withFixturePath } from './fixture-path'
import type { FileLifecycleProbes } from './records/file-lifecycle'
import { probeRunner } from './run-probe'
import { printVerdicts, reportingErrors } from './verdict'

/**
 * Also serves as the marker by which the saved file is recognized on disk.
 */
const CLASS_NAME = 'FileLifecycleSelfTest'
/**
 * The hover and definition checks depend on ttsBegin and SalesTable occurring here.
 */
const CLASS_SOURCE = `class ${CLASS_NAME}
{
    void run()
    {
        ttsBegin;
        SalesTable salesTable;
        ttsCommit;
    }
}
`

/** Takes a document through New Text File, Save As, Close Editor and Open File, then asks the language server about it. */
export function runFileLifecycleSelfTest({ window, router, aot }: SelfTestContext): Promise<void> {
  return reportingErrors('file-lifecycle', () =>
    withFixturePath(selftestFilePath(aot.getAotRoot()), async (path) => {
      const probe = probeRunner<FileLifecycleProbes>(window)
      router.push(window, 'menu:file-new-text')
      const created = await probe('fileLifecycleNew', CLASS_SOURCE)

      router.push(window, 'menu:file-save-as')
      // Nothing reports when the menu command is done, so a fixed pause precedes the probe and the
      // disk read.
      await sleep(2000)
      const saved = await probe('fileLifecycleSaved')
      // A file that was never written counts as false, not as an error.
      const onDisk = readTextIfExists(path)?.includes(CLASS_NAME) ?? false

      router.push(window, 'menu:file-close-editor')
      await sleep(500)
      const closed = await probe('fileLifecycleClosed', basename(path, '.xpp'))

      router.push(window, 'menu:file-open')
      await sleep(1000)
      const reopened = await probe('fileLifecycleLsp', CLASS_NAME)

      printVerdicts(judgeFileLifecycle(path, { created, saved, onDisk, closed, reopened }))
    }),
  )
}
