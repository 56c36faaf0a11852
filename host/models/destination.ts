// Decides which folders new elements may be written into.
import { join } from 'node:path'
import { CodedError } from '@tarn-forge/common/coded-error'
import { modelFolder, sameName } from '@tarn-forge/common/model-rules'
import { type OmitPrebuilt, refusePrebuilt } from '../build/prebuilt-packages'
import { withLineEndsOf } from '../files/save-text'
import { listDescriptors, listOrEmpty, loadDescriptorFormat, mayBePackage, readOrEmpty } from './descriptors'

export type UnknownFolderCode = 'unknown-package' | 'unknown-model'

/** Returns the package folder as spelled on disk, or throws if there is none. */
export function findPackageFolder(root: string, name: string): string {
  const found = findSpelled(foldersIn(root), name)
  if (found) return found
  throw unknownFolder(
    `there is no package folder "${name}" in ${root}; choose another model, or create this one first`,
    'unknown-package',
  )
}

/** Returns both folders as spelled on disk, or throws if no model has them or if the package came compiled. */
export async function findModelFolder(
  root: string,
  packageName: string,
  name: string,
  omitPrebuilt: OmitPrebuilt,
) {
  const packageFolder = findPackageFolder(root, packageName)
  const known = await modelFoldersOf(root, packageFolder)
  const found = findSpelled(known, name)
  if (found) {
    await refusePrebuilt(packageFolder, omitPrebuilt)
    return { packageFolder, modelFolder: found }
  }
  const alternatives = known.length > 0 ? `; it has ${known.join(', ')}` : ''
  throw unknownFolder(
    `package folder "${packageFolder}" has no model folder "${name}"${alternatives}`,
    'unknown-model',
  )
}

/**
 * Returns the text of a new element file with the line ends of its model's descriptor. Visual Studio writes all of a
 * model's files with the same ones, so its first save would otherwise change every line.
 */
export async function withModelLineEnds(root: string, relPath: string, text: string): Promise<string> {
  const [packageFolder = '', folder = ''] = relPath.split(/[\\/]/)
  const model = (await declaredModels(root, packageFolder)).find((declared) =>
    sameName(declared.folder, folder),
  )
  return model ? withLineEndsOf(model.descriptorText, text) : text
}

/** The folders of the models that the package's descriptors declare. Without descriptors, every folder of elements. */
async function modelFoldersOf(root: string, packageFolder: string): Promise<string[]> {
  const existing = foldersIn(join(root, packageFolder))
  const models = await declaredModels(root, packageFolder)
  if (models.length === 0) {
    return existing.filter((name) =>
      foldersIn(join(root, packageFolder, name)).some((folder) => /^Ax[A-Z]/.test(folder)),
    )
  }
  return models.map(({ folder }) => findSpelled(existing, folder) ?? folder)
}

async function declaredModels(root: string, packageFolder: string) {
  const { parseModelDescriptor } = await loadDescriptorFormat()
  return listDescriptors(root, packageFolder).map(({ name, descriptorPath }) => {
    const descriptorText = readOrEmpty(join(root, descriptorPath))
    const module = parseModelDescriptor(descriptorText, descriptorPath)?.module ?? null
    return { folder: modelFolder({ name, module }, packageFolder) ?? name, descriptorText }
  })
}

/** Returns a folder of the package as spelled on disk, or undefined if there is none. */
export function findSubfolder(root: string, packageFolder: string, name: string): string | undefined {
  return findSpelled(foldersIn(join(root, packageFolder)), name)
}

function foldersIn(path: string): string[] {
  return listOrEmpty(path)
    .filter(mayBePackage)
    .map(({ name }) => name)
}

function findSpelled(names: readonly string[], wanted: string): string | undefined {
  return names.includes(wanted) ? wanted : names.find((name) => sameName(name, wanted))
}

function unknownFolder(message: string, code: UnknownFolderCode): CodedError {
  return new CodedError(message, code)
}
