import { copyFile, mkdir, stat } from 'node:fs/promises'
import { basename, dirname, join } from 'node:path'
import { messageOf } from '@tarn-forge/common/ipc-result'
import { listFolder } from '@tarn-forge/metadata-index/list-folder'
import { TRANSIENT_BASENAME, TRANSIENT_FILE } from './package-layout'

export interface TreeEntry {
  /** Relative to the tree's root, with "/" as separator. */
  name: string
  isEmptyFolder: boolean
}

/**
 * Lists the files and the empty folders below `root`, depth first. Links are followed, unless `checkLink` rejects one,
 * which ends the walk.
 */
export async function* walkTree(
  root: string,
  folder = '',
  checkLink?: (path: string) => Promise<void>,
): AsyncGenerator<TreeEntry> {
  const children = await listFolder(join(root, folder))
  if (children.length === 0 && folder) yield { name: folder, isEmptyFolder: true }
  for (const child of children) {
    const name = folder ? `${folder}/${child.name}` : child.name
    if (child.isSymbolicLink()) await checkLink?.(join(root, name))
    const target = child.isSymbolicLink() ? await stat(join(root, name)) : child
    if (target.isDirectory()) yield* walkTree(root, name, checkLink)
    else yield { name, isEmptyFolder: false }
  }
}

/** Copies compiled output without transient files and empty folders. Returns the number of files copied. */
export function copyPayload(source: string, target: string, signal?: AbortSignal): Promise<number> {
  return copyTree(source, target, ({ name, isEmptyFolder }) => {
    signal?.throwIfAborted()
    return !isEmptyFolder && !TRANSIENT_FILE.test(name) && !TRANSIENT_BASENAME.test(basename(name))
  })
}

/** Returns the number of files copied. */
export async function copyTree(
  source: string,
  target: string,
  includes: (entry: TreeEntry) => boolean = () => true,
): Promise<number> {
  let files = 0
  let lastFolder = ''
  for await (const entry of walkTree(source)) {
    if (!includes(entry)) continue
    const path = join(target, entry.name)
    const folder = entry.isEmptyFolder ? path : dirname(path)
    if (folder !== lastFolder) await mkdir(folder, { recursive: true })
    lastFolder = folder
    if (entry.isEmptyFolder) continue
    await copyFile(join(source, entry.name), path).catch((error) => {
      throw new Error(`could not copy ${entry.name}: ${messageOf(error)}`, { cause: error })
    })
    files++
  }
  return files
}
