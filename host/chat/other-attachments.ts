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
    others = others.filter((other) => other !== path && !(relPath && isNamesake(other, relPath, true)))
    if (relPath === null) others.push(path)
  }
  return others
}

/**
 * Returns whether the file has this path in a metadata folder of its own. With `inAnyModel`, its element only has to be
 * of the same type and name, since another customer can keep it in another model.
 */
export function isNamesake(path: string, relPath: string, inAnyModel: boolean): boolean {
  const segments = (text: string) => text.replaceAll('\\', '/').toLowerCase().split('/')
  const expected = segments(relPath).slice(inAnyModel ? -2 : 0)
  return segments(path).slice(-expected.length).join('/') === expected.join('/')
}
