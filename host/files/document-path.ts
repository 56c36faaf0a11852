import { basename, join } from 'node:path'
import { isSameFolder, relativeToMetadataRoot, withDiskCasing } from '../disk/inside'

/**
 * Returns the path under which the editors open a file, so that it has one document however it is reached: through the
 * metadata root if it belongs to it, also for a package that is linked into it. A file that is already open keeps its
 * path, even if another metadata root has been opened since.
 */
export async function findDocumentPath(
  metadataRoot: string,
  givenPath: string,
  openPaths: readonly string[] = [],
): Promise<string> {
  const path = await withDiskCasing(givenPath)
  const name = basename(path).toLowerCase()
  // Other files aren't looked at, because they may be on a drive that doesn't respond.
  for (const openPath of openPaths)
    if (basename(openPath).toLowerCase() === name && (await isSameFile(openPath, path))) return openPath
  const relPath = await relativeToMetadataRoot(metadataRoot, path)
  return relPath ? join(metadataRoot, relPath) : path
}

const isSameFile = (a: string, b: string) => isSameFolder(a, b).catch(() => false)
