import { basename, join } from 'node:path'
import { canonicalUriToFsPath } from '@tarn-forge/common/canonical-file-uri'
import { isSameFolder } from '../disk/inside'

/**
 * Returns those of the repository's `paths` that are open with unsaved changes. `documents` are their URIs. The files of
 * a linked package are opened by their paths in the metadata root, which needn't be the one that is open now.
 */
export async function findUnsaved(paths: string[], root: string, documents: string[]): Promise<string[]> {
  const unsaved = documents.flatMap((uri) => canonicalUriToFsPath(uri) ?? [])
  const found: string[] = []
  for (const path of paths) {
    const sameNames = unsaved.filter(
      (other) => basename(other).toLowerCase() === basename(path).toLowerCase(),
    )
    const isOpenAs = (other: string) => isSameFolder(join(root, path), other).catch(() => false)
    const matches = await Promise.all(sameNames.map(isOpenAs))
    if (matches.includes(true)) found.push(path)
  }
  return found
}
