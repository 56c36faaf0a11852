import { dirname } from 'node:path'
import { isWholePath, needsWholePath } from '@tarn-forge/common/typed-path'
import { listDescriptors, listOrEmpty, mayBePackage } from '../models/descriptors'
import { listPackages } from '../projects/model-copies'

/**
 * Returns the folders that hold packages, if the given one isn't one of them although packages are near: it is a
 * repository's root, say, or the folder above the package store, or a package. Those with the most packages come first.
 */
export async function findPackagesFolders(folder: string): Promise<string[]> {
  // The folder can also be that of a model, or of a type of elements in it.
  for (const path of [folder, dirname(folder), dirname(dirname(folder))])
    if (listDescriptors(path, '').length > 0) return [dirname(path)]
  const holdsPackages = listOrEmpty(folder)
    .filter(mayBePackage)
    .some(({ name }) => listDescriptors(folder, name).length > 0)
  if (holdsPackages) return []
  const counts = new Map<string, number>()
  for (const { path, models } of await listPackages(folder)) {
    if (models.length > 0) counts.set(dirname(path), (counts.get(dirname(path)) ?? 0) + 1)
  }
  return [...counts].sort(([, a], [, b]) => b - a).map(([path]) => path)
}

/** Throws for a relative path, and with the right folder for one that `findPackagesFolders` doesn't accept. */
export async function requirePackagesFolder(folder: string): Promise<void> {
  if (!isWholePath(folder)) throw new Error(needsWholePath(folder))
  const [found] = await findPackagesFolders(folder)
  if (found) throw new Error(`${folder} isn't the folder that holds the packages — use ${found}`)
}
