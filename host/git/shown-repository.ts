import { readFile } from 'node:fs/promises'
import { join } from 'node:path'
import { listFolder } from '@tarn-forge/metadata-index/list-folder'
import { isMicrosoftModel } from '@tarn-forge/metadata-index/models'
import { appFolder } from '../app-folder'
import { isSameFolder } from '../disk/inside'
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
  const [ofWorkspace, ofMetadata, ofPackages] = await Promise.all([
    findRepo(workspace ?? ''),
    findRepo(metadataRoot),
    findLinkedRepos(metadataRoot),
  ])
  const show = async (root: string, origin: ShownRepository['origin']) => {
    // The workspace folder can be a link to the same repository.
    const areSame = await Promise.all(ofPackages.map((other) => isSameFolder(other, root)))
    return { root, origin, hasOthers: areSame.includes(false) }
  }
  if (ofWorkspace) return show(ofWorkspace, 'workspace')
  // The samples of a checkout are in the application's own repository.
  if (ofMetadata && ofMetadata !== appFolder) return show(ofMetadata, 'metadata')
  return ofPackages[0] ? show(ofPackages[0], 'packages') : null
}

/** Returns the repositories of the developer's own linked packages, that with the most packages first. */
async function findLinkedRepos(metadataRoot: string): Promise<string[]> {
  if (!metadataRoot) return []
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
  return [...packageCounts].sort(([, a], [, b]) => b - a).map(([top]) => top)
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
