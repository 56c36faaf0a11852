import { readFile } from 'node:fs/promises'
import { join } from 'node:path'
import { listFolder } from '@tarn-forge/metadata-index/list-folder'
import { isMicrosoftModel } from '@tarn-forge/metadata-index/models'
import { appFolder } from '../app-folder'
import { loadDescriptorFormat } from '../models/descriptors'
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
  const ofWorkspace = await findRepo(workspace ?? '')
  if (ofWorkspace) return { root: ofWorkspace, origin: 'workspace' }
  const ofMetadata = await findRepo(metadataRoot)
  // The samples of a checkout are in the application's own repository.
  if (ofMetadata && ofMetadata !== appFolder) return { root: ofMetadata, origin: 'metadata' }
  const ofPackages = await findLinkedRepo(metadataRoot)
  return ofPackages ? { root: ofPackages, origin: 'packages' } : null
}

async function findLinkedRepo(metadataRoot: string): Promise<string | undefined> {
  if (!metadataRoot) return undefined
  const entries = await listFolder(metadataRoot).catch(() => [])
  const links = entries.filter((entry) => entry.isSymbolicLink()).map(({ name }) => join(metadataRoot, name))
  const tops = await Promise.all(
    links.map(async (link) => {
      const top = await findRepo(link)
      return top && (await hasOwnModel(link)) ? [top] : []
    }),
  )
  const packageCounts = new Map<string, number>()
  for (const top of tops.flat()) packageCounts.set(top, (packageCounts.get(top) ?? 0) + 1)
  return [...packageCounts].sort(([, a], [, b]) => b - a)[0]?.[0]
}

async function hasOwnModel(packageFolder: string): Promise<boolean> {
  const { parseModelDescriptor } = await loadDescriptorFormat()
  const descriptors = join(packageFolder, 'Descriptor')
  for (const { name } of await listFolder(descriptors).catch(() => [])) {
    const model = /^(.+)\.xml$/i.exec(name)?.[1]
    if (model === undefined) continue
    const text = await readFile(join(descriptors, name), 'utf8').catch(() => '')
    const descriptor = parseModelDescriptor(text, name)
    if (descriptor && !isMicrosoftModel(model, descriptor.publisher ?? null)) return true
  }
  return false
}
