/*
 * Runs the language self-tests against the live page: one for resolving a definition, one for code
 * inside the CDATA of a metadata file. Both follow the same path: a probe runs in the window, its
 * raw record is printed, and a judge turns it into verdicts that are printed too. The CDATA test
 * also needs a fixture on disk, so it seeds the file before the probe and takes it away
 * afterwards.
 */
import { existsSync } from 'node:fs'
import { copyFile, mkdir } from 'node:fs/promises'
import { dirname, join } from 'node:path'
import { setTimeout as sleep } from 'node:timers/promises'
import { defaultAotRoot } from '../environment/default-root'
import type { SelfTestContext } from './context'
import { BROKEN_CDATA_LINES, judgeCdata, judgeDefinition } from './language-judges'
import type { LanguageProbes } from './records/language'
import { probeRunner } from './run-probe'
import { removeQuietly } from './temp-folder'
import { printRecord, printVerdicts, reportingErrors } from './verdict'

/**
 * Relative to a metadata root. It is joined to the current root for the target and to the default
 * root for the source, and the probe receives it unjoined.
 */
const CDATA_FIXTURE = 'ApplicationSuite/Foundation/AxClass/SelfTestCdataClass.xml'

export function runDefinitionSelfTest({ window }: SelfTestContext): Promise<void> {
  return reportingErrors('', async () => {
    // The page is still registering its language providers and opening its documents.
    await sleep(1500)
    const record = await probeRunner<LanguageProbes>(window)('definitionProbe')
    printRecord('definition resolution', record)
    printVerdicts(judgeDefinition(record))
  })
}

export function runCdataSelfTest({ window, aot }: SelfTestContext): Promise<void> {
  return reportingErrors('cdata', async () => {
    const fixturePath = join(aot.getAotRoot(), CDATA_FIXTURE)
    const seeded = await seedCdataFixture(fixturePath)
    try {
      // The probe gets the same line list that judgeCdata uses, so both agree on which markers
      // count.
      const record = await probeRunner<LanguageProbes>(window)(
        'cdataProbe',
        CDATA_FIXTURE,
        BROKEN_CDATA_LINES,
      )
      printRecord('cdata', record)
      printVerdicts(judgeCdata(record))
    } finally {
      // A file that was there before the test is not the test's to delete, hence the flag. The
      // finally block removes a seeded copy even if the probe throws.
      if (seeded) await removeQuietly(fixturePath)
    }
  })
}

/** Copies the fixture from the default metadata root if it is missing. Returns true only if it created the file. */
async function seedCdataFixture(target: string) {
  // Without this test copyFile would overwrite the existing file, and the caller would then delete
  // it.
  if (existsSync(target)) return false
  const source = join(defaultAotRoot(), CDATA_FIXTURE)
  // Also the result when both roots are the same folder, as the source is then the missing target
  // itself. The probe still runs, and the verdicts show what it found.
  if (!existsSync(source)) return false
  await mkdir(dirname(target), { recursive: true })
  await copyFile(source, target)
  return true
}
