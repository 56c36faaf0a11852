import { realpath } from 'node:fs/promises'
import { dirname, join, relative, sep } from 'node:path'
import { sameName } from '@tarn-forge/common/model-rules'
import { listFolder } from '@tarn-forge/metadata-index/list-folder'
import { isIndexedFolderName } from '@tarn-forge/metadata-index/metadata-tree'
import { isInside } from '../disk/inside'
import { findRepo } from '../git/find-repo'
import { readModel } from '../models/descriptors'
import type { ProjectServiceDeps } from './project-deps'

export interface OtherModelCopy {
  /** The folder of the copy that the project belongs to, with links resolved. */
  own: string
  /** That of the open copy, or the metadata folder itself if the model isn't there. */
  open: string
}

/** Returns null if the project's model is the one in the open metadata folder. */
export type FindOtherModelCopy = (projectPath: string, model: string) => Promise<OtherModelCopy | null>

interface Package {
  path: string
  models: string[]
}

interface ModelCopy {
  /** The package's folder. */
  path: string
  model: string
}

/** Packages are expected up to this many folders below the repository's own. */
const MAX_DEPTH = 5
/** Bounds the search in a workspace that isn't a repository of metadata. */
const MAX_FOLDERS = 5000
/** Few enough that other file operations don't queue for long on a slow drive. */
const BATCH_SIZE = 16
/** An older list is still used, but renewed for the next time. */
const MAX_AGE_MS = 30_000

/**
 * Decides whether a project belongs to the open metadata folder. Customers have models of equal names, and the workspace
 * can be the repository of one while the metadata folder of another is open. A project belongs to the nearest copy of
 * its model in the repository, or in the workspace if that isn't in one. Without any copy there, it belongs to the open
 * folder.
 */
export function createModelCopyFinder({
  workspaceRoot,
  aotRoot,
  modelGraph,
}: Pick<ProjectServiceDeps, 'workspaceRoot' | 'aotRoot' | 'modelGraph'>): FindOtherModelCopy {
  let known: { workspace: string; packages: Promise<Package[]>; expires: number } | undefined

  return async (projectPath, givenModel) => {
    const root = aotRoot()
    const model = givenModel.trim()
    const packages = root && model ? await listKnownPackages() : []
    const copies = await Promise.all(nearestCopies(packages, projectPath, model).map(realModelFolder))
    const [own] = copies
    if (own === undefined) return null
    const open = await findOpenCopy(root, model)
    return copies.some((copy) => open !== null && relative(copy, open) === '')
      ? null
      : { own, open: open ?? root }
  }

  async function findOpenCopy(root: string, model: string): Promise<string | null> {
    const { ready, models } = await modelGraph()
    const row = models.find(({ name }) => sameName(name, model))
    const found = ready
      ? row && { name: row.name, packageFolder: dirname(dirname(row.descriptor_path)) }
      : await readModel(root, model)
    return found ? realModelFolder({ path: join(root, found.packageFolder), model: found.name }) : null
  }

  async function listKnownPackages(): Promise<Package[]> {
    const workspace = workspaceRoot()
    if (workspace === null) return []
    const list = async () => listPackages((await findRepo(workspace)) ?? workspace)
    if (known?.workspace !== workspace) {
      known = { workspace, packages: list(), expires: Date.now() + MAX_AGE_MS }
    } else if (Date.now() > known.expires) {
      const current = known
      current.expires = Infinity
      void list().then((packages) => {
        current.packages = Promise.resolve(packages)
        current.expires = Date.now() + MAX_AGE_MS
      })
    }
    return known.packages
  }
}

/** Returns the copies of the model that share the most outer folders with the project: a repository can have branches. */
function nearestCopies(packages: readonly Package[], projectPath: string, model: string): ModelCopy[] {
  const copies = packages.flatMap(({ path, models }) => {
    const name = models.find((name) => sameName(name, model))
    return name === undefined ? [] : [{ path, model: name, stepsUp: stepsUp(dirname(projectPath), path) }]
  })
  const fewest = Math.min(...copies.map((copy) => copy.stepsUp))
  return copies.filter((copy) => copy.stepsUp === fewest)
}

function stepsUp(from: string, to: string): number {
  return relative(from, to)
    .split(sep)
    .filter((part) => part === '..').length
}

/** Developers link whole packages, or single models, from their repository into the metadata folder. */
async function realModelFolder({ path, model }: ModelCopy): Promise<string> {
  return realpath(join(path, model)).catch(() => realpath(path).catch(() => path))
}

/** Lists the folders with a `Descriptor` folder, level by level. */
export async function listPackages(scope: string): Promise<Package[]> {
  const packages: Package[] = []
  let level = [scope]
  let visited = 0
  for (let depth = 0; level.length > 0 && depth <= MAX_DEPTH && visited < MAX_FOLDERS; depth++) {
    const next: string[] = []
    for (let start = 0; start < level.length && visited < MAX_FOLDERS; start += BATCH_SIZE) {
      const batch = level.slice(start, start + BATCH_SIZE)
      visited += batch.length
      for (const found of await Promise.all(batch.map((folder) => readFolder(scope, folder)))) {
        if (Array.isArray(found)) next.push(...found)
        else packages.push(found)
      }
    }
    level = next
  }
  return packages
}

/** Returns the folder's subfolders, unless it is a package. Folders that can't be listed count as empty. */
async function readFolder(scope: string, path: string): Promise<Package | string[]> {
  const entries = await listFolder(path).catch(() => [])
  const descriptors = entries.find(({ name }) => sameName(name, 'Descriptor'))
  if (descriptors) {
    const files = await listFolder(join(path, descriptors.name)).catch(() => [])
    return { path, models: files.flatMap(({ name }) => /^(.+)\.xml$/i.exec(name)?.[1] ?? []) }
  }
  const folders = entries.filter((entry) => !entry.isFile() && isIndexedFolderName(entry.name))
  const followed = await Promise.all(
    folders.map((entry) => !entry.isSymbolicLink() || leadsOutside(scope, join(path, entry.name))),
  )
  return folders.filter((_entry, index) => followed[index]).map(({ name }) => join(path, name))
}

/** False for a link to a folder that the search reaches anyway, or that contains the scope. */
async function leadsOutside(scope: string, link: string): Promise<boolean> {
  const [target, root] = await Promise.all([
    realpath(link).catch(() => null),
    realpath(scope).catch(() => scope),
  ])
  return target !== null && !isInside(root, target, true) && !isInside(target, root)
}
