import { existsSync, stat } from 'node:fs'
import { join } from 'node:path'
import { promisify } from 'node:util'
import { messageOf, refuse } from '@tarn-forge/common/ipc-result'
import { validateName } from '@tarn-forge/common/validate-name'
import type { PackageFolders } from '@tarn-forge/compile-bridge/types'
import { listFolder } from '@tarn-forge/metadata-index/list-folder'

/** Enough to keep the thread pool busy, and few enough that other file operations don't queue for long. */
const STAT_BATCH_SIZE = 256
// The callback API costs about half as much per file as the one in node:fs/promises.
const statFile = promisify(stat)

type Folders = Pick<PackageFolders, 'sources' | 'compiled'>

/**
 * Returns the package's `bin` folder, or throws if it is missing, empty or older than a source file.
 * A sync or a deploy of stale binaries would report success without having any effect.
 */
export async function assertFreshModelBin({ sources, compiled }: Folders, model: string): Promise<string> {
  if (validateName(model)) throw new Error(`invalid package name: ${model}`)
  const modelDir = join(sources, model)
  const binDir = join(compiled, model, 'bin')
  if (!existsSync(binDir)) {
    throw new Error(
      `model ${model}: no model-level bin at ${binDir} — build the model first (payload must come from the model-level bin, never <Model>/<Module>/bin)`,
    )
  }
  const newestBinary = await newestMtime(binDir, () => true)
  if (newestBinary === 0)
    throw new Error(`model ${model}: bin folder ${binDir} is empty — build the model first`)

  const newestSource = await newestMtime(modelDir, (name) => /\.xml$/i.test(name), holdsNoSources)
  if (newestSource > newestBinary) {
    throw new Error(
      `model ${model}: bin payload at ${binDir} is stale — source XML under ${modelDir} is newer than the newest compiled artifact; rebuild the model first`,
    )
  }
  return binDir
}

/** As `assertFreshModelBin`, but returns every failure as a refusal. */
export function checkFreshModelBin(folders: Folders, model: string) {
  return assertFreshModelBin(folders, model).then(
    (binDir) => ({ ok: true as const, binDir }),
    (error: unknown) => refuse(messageOf(error)),
  )
}

/** The compiler writes a copy of every element into XppMetadata, possibly after its last file in bin. */
function holdsNoSources(folderName: string): boolean {
  return folderName === 'bin' || /^(Descriptor|XppMetadata)$/i.test(folderName)
}

/** Returns 0 if no file below the folder is included. `skipsSubfolder` applies to its direct subfolders only. */
async function newestMtime(
  folder: string,
  includesFile: (name: string) => boolean,
  skipsSubfolder?: (name: string) => boolean,
): Promise<number> {
  const files: string[] = []
  let newest = 0
  for (const entry of await listFolder(folder)) {
    if (!entry.isDirectory()) {
      if (includesFile(entry.name)) files.push(entry.name)
    } else if (!skipsSubfolder?.(entry.name)) {
      newest = Math.max(newest, await newestMtime(join(folder, entry.name), includesFile))
    }
  }
  for (let start = 0; start < files.length; start += STAT_BATCH_SIZE) {
    const batch = files.slice(start, start + STAT_BATCH_SIZE)
    const stats = await Promise.all(batch.map((name) => statFile(join(folder, name))))
    newest = Math.max(newest, ...stats.map(({ mtimeMs }) => mtimeMs))
  }
  return newest
}
