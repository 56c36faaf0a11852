import { canonicalUriToFsPath } from '@tarn-forge/common/canonical-file-uri'
import { relativeToMetadataRoot } from '../disk/inside'

/**
 * Returns the paths of the attached files that don't belong to the metadata folder. One whose namesake in that folder
 * was attached later is left out, because the user then means the namesake.
 */
export async function findOtherAttachments(root: string, uris: readonly string[]): Promise<string[]> {
  let others: string[] = []
  for (const path of uris.flatMap((uri) => canonicalUriToFsPath(uri) ?? [])) {
    const relPath = await relativeToMetadataRoot(root, path)
    others = others.filter((other) => other !== path && !(relPath && isNamesake(other, relPath)))
    if (relPath === null) others.push(path)
  }
  return others
}

/** Returns whether the file has this path in a metadata folder of its own. */
export function isNamesake(path: string, relPath: string): boolean {
  const comparable = (text: string) => `/${text.replaceAll('\\', '/').toLowerCase()}`
  return comparable(path).endsWith(comparable(relPath))
}
