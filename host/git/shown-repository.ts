import { join } from 'node:path'
import { isMicrosoftModel } from '@tarn-forge/metadata-index/models'
import { appFolder } from '../app-folder'
import { listDescriptors, listOrEmpty, loadDescriptorFormat, readOrEmpty } from '../models/descriptors'
import type { ShownRepository } from './channels'
import { findRepo } from './find-repo'

/**
 * Decides which repository source control shows: that of the workspace folder, else that of the metadata root, else the
 * one in which most of the user's own packages are that are linked into the metadata root.
 */
export async function findShownRepository(
  workspace: string | null,
  metadataRoot: string,
): Promise<ShownRepository | null> {
  const ofWorkspace = findRepo(workspace ?? '')
  if (ofWorkspace) return { root: ofWorkspace, origin: 'workspace' }
  const ofMetadata = findRepo(metadataRoot)
  // The samples of a checkout are in the application's own repository.
  if (ofMetadata && ofMetadata !== appFolder) return { root: ofMetadata, origin: 'metadata' }
  const ofPackages = await findLinkedRepo(metadataRoot)
  return ofPackages ? { root: ofPackages, origin: 'packages' } : null
}

async function findLinkedRepo(metadataRoot: string): Promise<string | undefined> {
  if (!metadataRoot) return undefined
  const packageCounts = new Map<string, number>()
  for (const { name } of listOrEmpty(metadataRoot).filter((entry) => entry.isSymbolicLink())) {
    const top = findRepo(join(metadataRoot, name))
    if (top && (await hasOwnModel(metadataRoot, name)))
      packageCounts.set(top, (packageCounts.get(top) ?? 0) + 1)
  }
  return [...packageCounts].sort(([, a], [, b]) => b - a)[0]?.[0]
}

async function hasOwnModel(metadataRoot: string, packageFolder: string): Promise<boolean> {
  const { parseModelDescriptor } = await loadDescriptorFormat()
  return listDescriptors(metadataRoot, packageFolder).some(({ name, descriptorPath }) => {
    const descriptor = parseModelDescriptor(readOrEmpty(join(metadataRoot, descriptorPath)), descriptorPath)
    return descriptor && !isMicrosoftModel(name, descriptor.publisher ?? null)
  })
}
