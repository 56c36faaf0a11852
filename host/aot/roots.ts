import { createHash } from 'node:crypto'
import { stat } from 'node:fs/promises'
import { join, resolve } from 'node:path'
import { messageOf } from '@tarn-forge/common/ipc-result'
import { isToolFolder } from '@tarn-forge/common/model-rules'
import { listFolder } from '@tarn-forge/metadata-index/list-folder'
import type { ModelFolderEntry } from './channels'
import type { MetadataRoot } from './root-switch'

const NON_MODEL_DIRS = ['bin', 'node_modules']
/** Besides the descriptors, these are what the platform's tools write. */
const NON_MODULE_DIRS = ['bin', 'descriptor', 'xppmetadata', 'reports', 'resources', 'node_modules']

/** A named metadata configuration keeps its index when its folder moves; otherwise the index belongs to the folder. */
export function indexDbPath(localDataFolder: string, { root, configId }: MetadataRoot): string {
  const identity = configId?.trim() ? `config:${configId.trim()}` : resolve(root)
  const name = createHash('sha1').update(identity).digest('hex').slice(0, 12)
  return join(localDataFolder, 'aot-index', `${name}.db`)
}

/**
 * Lists the package folders below the root with their model folders. It reads the disk, so it works without an
 * index. A folder that can't be read is logged and counts as empty.
 */
export async function listModelFolders(
  root: string,
  log: (line: string) => void,
): Promise<ModelFolderEntry[]> {
  const packages = await foldersIn(root, NON_MODEL_DIRS, log)
  return Promise.all(
    packages.map(async (name) => ({
      name,
      modules: await foldersIn(join(root, name), NON_MODULE_DIRS, log),
    })),
  )
}

async function foldersIn(folder: string, except: string[], log: (line: string) => void): Promise<string[]> {
  const entries = await listFolder(folder).catch((error: unknown) => {
    log(`cannot list ${folder}: ${messageOf(error)}`)
    return []
  })
  const isListed = await Promise.all(
    entries.map(async (entry) => {
      const { name } = entry
      if (isToolFolder(name) || except.includes(name.toLowerCase())) return false
      return entry.isSymbolicLink() ? isFolder(join(folder, name)) : entry.isDirectory()
    }),
  )
  return entries.filter((_, index) => isListed[index]).map(({ name }) => name)
}

/** Where a link leads; a dead one leads nowhere. */
async function isFolder(path: string): Promise<boolean> {
  return (await stat(path).catch(() => null))?.isDirectory() ?? false
}
