/*
 * Runs the two save checks, each on a fixture file under the AOT root. The page does the editing,
 * and this process then reads the file itself, so the verdicts don't rest on the page's word
 * alone.
 */
import { readFile } from 'node:fs/promises'
import { join } from 'node:path'
import { setTimeout as sleep } from 'node:timers/promises'
import type { SelfTestContext } from './context'
import { withFixturePath } from './fixture-path'
import type { SaveProbes } from './records/save'
import { probeRunner } from './run-probe'
import { judgeSave, judgeSaveBeforeBuild } from './save-judges'
import { printRecord, printVerdicts, reportingErrors } from './verdict'

export function runSaveSelfTest({ window, router, aot }: SelfTestContext, relPath: string): Promise<void> {
  return reportingErrors('save', () =>
    withFixturePath(join(aot.getAotRoot(), relPath), async (path) => {
      const probe = probeRunner<SaveProbes>(window)
      // This must run before the save command, since the verdict needs the document to have been
      // dirty first.
      const { dirtyBefore } = await probe('saveTestProbe', relPath)
      router.push(window, 'menu:save')
      // The pushed command returns no completion signal here, so the wait leaves time for the
      // write and for the dirty flag to clear.
      await sleep(2000)
      const { dirtyAfter } = await probe('saveVerifyProbe')
      printVerdicts([judgeSave({ dirtyBefore, dirtyAfter }, { path, text: await readFile(path, 'utf8') })])
    }),
  )
}

/** The build saves every dirty document, so this must run while no other document is dirty. */
export function runSaveBeforeBuildSelfTest({ window, aot }: SelfTestContext, relPath: string): Promise<void> {
  return reportingErrors('save-before-build', () =>
    withFixturePath(join(aot.getAotRoot(), relPath), async (path) => {
      // No menu command is pushed: this one probe returns both the earlier dirty state and the
      // build's output.
      const record = await probeRunner<SaveProbes>(window)('saveBeforeBuildProbe', relPath)
      printRecord('save-before-build', record)
      // An unreadable file fails the on-disk check; the other two checks are still judged.
      const text = await readFile(path, 'utf8').catch(() => null)
      printVerdicts(judgeSaveBeforeBuild(record, { path, text }))
    }),
  )
}
