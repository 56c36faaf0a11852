import { basename, dirname, join } from 'node:path'
import { sameName } from '@tarn-forge/common/model-rules'
import { isMicrosoftModel, readDescriptor } from '@tarn-forge/metadata-index/models'
import { findRepo } from '../git/find-repo'
import { listDescriptors, readOrEmpty } from '../models/descriptors'

/** The files of a package's labels are this many folders below it. */
const MAX_DEPTH = 5

/**
 * Returns the publisher whose updates overwrite the file without a trace: it belongs to a Microsoft model, and no
 * repository holds it. Returns null for all other files. The metadata folder that is open doesn't matter, because files
 * of another one can still be open in the editors.
 */
export async function findOverwritingOwner(path: string): Promise<string | null> {
  let folder = basename(path)
  let packageFolder = dirname(path)
  for (let depth = 0; depth < MAX_DEPTH; depth++) {
    const descriptors = listDescriptors(packageFolder, '').flatMap(
      ({ name, descriptorPath }) =>
        readDescriptor(readOrEmpty(join(packageFolder, descriptorPath)), `${name}.xml`) ?? [],
    )
    if (descriptors.length > 0) {
      // Files outside the models' folders belong to the package.
      const own = descriptors.filter(({ name }) => sameName(name, folder))
      const owner = (own.length > 0 ? own : descriptors).find(({ name, publisher }) =>
        isMicrosoftModel(name, publisher),
      )
      if (!owner || (await findRepo(dirname(path))) !== null) return null
      return owner.publisher?.trim() || 'Microsoft'
    }
    folder = basename(packageFolder)
    packageFolder = dirname(packageFolder)
  }
  return null
}
