import { existsSync } from 'node:fs'
import { readdir, rmdir } from 'node:fs/promises'
import { dirname, join } from 'node:path'
import { removePath } from '@tarn-forge/common/remove-path'
import { reportUnexpected } from '@tarn-forge/common/report-unexpected'
import type { AotService } from '../aot/aot-service'
import type { IndexStats } from '../aot/index-protocol'
import type { SelfTestServices } from './context'
import { check, printLine, printVerdicts, reportingErrors, type Verdict } from './verdict'

interface ScaffoldArtifact {
  path: string
  /** A file that was there before the run belongs to the user. */
  existedBefore: boolean
  folderExistedBefore: boolean
}

/** The files that the scaffold and Projects view checks generate. Later checks need them, so they stay until the end. */
const SCAFFOLD_ARTIFACTS = [
  'AxTableExtension/SalesTable.Extension.xml',
  'AxClass/SalesFormLetter_Extension.xml',
  'AxClass/PaneHook_Extension.xml',
]

/** Opens the index of the start-up root again, as a second launch would. */
export function runRelaunchSelfTest({ aot, bootRoot }: SelfTestServices): Promise<void> {
  return reportingErrors('relaunch', async () => {
    printVerdicts([judgeRelaunch(await aot.setAotRoot({ ...bootRoot }))])
  })
}

export function judgeRelaunch({ cached, elements, durationMs }: Partial<IndexStats>): Verdict {
  return check(
    cached,
    `relaunch loaded ${elements} elements from cache in ${durationMs}ms`,
    'relaunch triggered a full re-index (B5 regression)',
  )
}

/** Call this before the first check that generates a file. */
export function noteScaffoldArtifacts(root: string): ScaffoldArtifact[] {
  return SCAFFOLD_ARTIFACTS.map((relPath) => {
    const path = join(root, 'ApplicationSuite', 'Foundation', relPath)
    return { path, existedBefore: existsSync(path), folderExistedBefore: existsSync(dirname(path)) }
  })
}

/** Removes the artifacts that this run wrote. The last line it prints marks the end of the sequence. */
export async function cleanupScaffoldFiles(
  aot: Pick<AotService, 'reindexAot'>,
  artifacts: ScaffoldArtifact[],
): Promise<void> {
  for (const artifact of artifacts) {
    printLine(`on disk: ${artifact.path} exists=${existsSync(artifact.path)}`)
    if (!artifact.existedBefore) await reportingErrors('cleanup', () => removeArtifact(artifact))
  }
  aot.reindexAot().catch(reportUnexpected)
  printLine('scaffold artifacts cleaned up')
}

async function removeArtifact({ path, folderExistedBefore }: ScaffoldArtifact) {
  await removePath(path)
  const folder = dirname(path)
  if (!folderExistedBefore && existsSync(folder) && (await readdir(folder)).length === 0) await rmdir(folder)
}
