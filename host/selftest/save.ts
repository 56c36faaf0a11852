import { readFile, rm } from 'node:fs/promises'
import { join } from 'node:path'
import { setTimeout as sleep } from 'node:timers/promises'
import type { SelfTestContext } from './context'
import type { SaveProbes } from './records/save'
import { probeRunner } from './run-probe'
import { judgeSave, judgeSaveBeforeBuild } from './save-judges'
import { printRecord, printVerdicts, reportingErrors } from './verdict'

export function runSaveSelfTest({ window, router, aot }: SelfTestContext, relPath: string): Promise<void> {
  return reportingErrors('save', () =>
    withFixtureFile(join(aot.getAotRoot(), relPath), async (path) => {
      const probe = probeRunner<SaveProbes>(window)
      const { dirtyBefore } = await probe('saveTestProbe', relPath)
      router.push(window, 'menu:save')
      await sleep(2000)
      const { dirtyAfter } = await probe('saveVerifyProbe')
      printVerdicts([judgeSave({ dirtyBefore, dirtyAfter }, { path, text: await readFile(path, 'utf8') })])
    }),
  )
}

/** The build saves every dirty document, so this must run while no other document is dirty. */
export function runSaveBeforeBuildSelfTest({ window, aot }: SelfTestContext, relPath: string): Promise<void> {
  return reportingErrors('save-before-build', () =>
    withFixtureFile(join(aot.getAotRoot(), relPath), async (path) => {
      const record = await probeRunner<SaveProbes>(window)('saveBeforeBuildProbe', relPath)
      printRecord('save-before-build', record)
      // An unreadable file fails the on-disk check; the other two checks are still judged.
      const text = await readFile(path, 'utf8').catch(() => null)
      printVerdicts(judgeSaveBeforeBuild(record, { path, text }))
    }),
  )
}

/** Removes the file before the check too: one left by an interrupted run would look like a successful save. */
async function withFixtureFile(path: string, run: (path: string) => Promise<void>) {
  await rm(path, { force: true })
  try {
    await run(path)
  } finally {
    await rm(path, { force: true })
  }
}
