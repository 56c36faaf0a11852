import { existsSync, readdirSync } from 'node:fs'
import { rmdir } from 'node:fs/promises'
import { join } from 'node:path'
import { removePath } from '@tarn-forge/common/remove-path'
import { reportUnexpected } from '@tarn-forge/common/report-unexpected'
import type { AotService } from '../aot/aot-service'
import type { IndexStats } from '../aot/index-protocol'
import type { SelfTestServices } from './context'
import { check, printLine, printVerdicts, reportingErrors, type Verdict } from './verdict'

interface ScaffoldArtifact extends GeneratedFile {
  folder: string
  /** The files of such names before the run; they belong to the user. */
  existing: string[]
  folderExisted: boolean
}

export interface GeneratedFile {
  type: string
  name: string
  /** Where the user has an element of that name, the generated one gets a number. */
  pattern: RegExp
}

export const TABLE_EXTENSION: GeneratedFile = {
  type: 'AxTableExtension',
  name: 'SalesTable.Extension.xml',
  pattern: /^SalesTable\.Extension\d*\.xml$/,
}
export const CLASS_EXTENSION: GeneratedFile = {
  type: 'AxClass',
  name: 'SalesFormLetter_Extension.xml',
  pattern: /^SalesFormLetter\d*_Extension\.xml$/,
}

/** The files that the scaffold and Projects view checks generate. Later checks need them, so they stay until the end. */
const SCAFFOLD_ARTIFACTS: GeneratedFile[] = [
  TABLE_EXTENSION,
  CLASS_EXTENSION,
  { type: 'AxClass', name: 'PaneHook_Extension.xml', pattern: /^PaneHook_Extension\.xml$/ },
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
  return SCAFFOLD_ARTIFACTS.map((file) => {
    const folder = join(root, 'ApplicationSuite', 'Foundation', file.type)
    return {
      ...file,
      folder,
      existing: listMatching(folder, file.pattern),
      folderExisted: existsSync(folder),
    }
  })
}

/** Removes the artifacts that this run wrote. The last line it prints marks the end of the sequence. */
export async function cleanupScaffoldFiles(
  aot: Pick<AotService, 'reindexAot'>,
  artifacts: ScaffoldArtifact[],
): Promise<void> {
  for (const artifact of artifacts) {
    const path = join(artifact.folder, artifact.name)
    printLine(`on disk: ${path} exists=${existsSync(path)}`)
    await reportingErrors('cleanup', () => removeArtifact(artifact))
  }
  aot.reindexAot().catch(reportUnexpected)
  printLine('scaffold artifacts cleaned up')
}

async function removeArtifact({ folder, pattern, existing, folderExisted }: ScaffoldArtifact) {
  const written = listMatching(folder, pattern).filter((file) => !existing.includes(file))
  for (const file of written) await removePath(join(folder, file))
  if (!folderExisted && existsSync(folder) && readdirSync(folder).length === 0) await rmdir(folder)
}

function listMatching(folder: string, pattern: RegExp): string[] {
  return existsSync(folder) ? readdirSync(folder).filter((file) => pattern.test(file)) : []
}
