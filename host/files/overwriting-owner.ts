import { dirname, join, sep } from 'node:path'
import { sameName } from '@tarn-forge/common/model-rules'
import { isMicrosoftModel, readDescriptor } from '@tarn-forge/metadata-index/models'
import { relativeToMetadataRoot } from '../disk/inside'
import { findRepo } from '../git/find-repo'
import { listDescriptors, readOrEmpty } from '../models/descriptors'

/**
 * Returns the publisher whose updates overwrite the file without a trace: it belongs to a Microsoft model, and no
 * repository holds it. Returns null for all other files.
 */
export async function findOverwritingOwner(metadataRoot: string, path: string): Promise<string | null> {
  const relPath = await relativeToMetadataRoot(metadataRoot, path)
  const [packageFolder, folder] = relPath?.split(sep) ?? []
  if (!packageFolder || !folder) return null
  const descriptors = listDescriptors(metadataRoot, packageFolder).flatMap(
    ({ name, descriptorPath }) =>
      readDescriptor(readOrEmpty(join(metadataRoot, descriptorPath)), `${name}.xml`) ?? [],
  )
  // Files outside the models' folders belong to the package.
  const own = descriptors.filter(({ name }) => sameName(name, folder))
  const owner = (own.length > 0 ? own : descriptors).find(({ name, publisher }) =>
    isMicrosoftModel(name, publisher),
  )
  if (!owner || (await findRepo(dirname(path))) !== null) return null
  return owner.publisher?.trim() || 'Microsoft'
}
