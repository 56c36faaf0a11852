import { stat as statWithCallback } from 'node:fs'
import { lstat, stat } from 'node:fs/promises'
import { join, sep } from 'node:path'
import { isMissing } from '@tarn-forge/common/is-missing'
import { type FolderEntry, listFolder } from '@tarn-forge/metadata-index/list-folder'
import { resolveLinks } from '../disk/inside'

/** When each source file was last changed. The paths are relative to the package, with "/". */
export type SourceTimes = Map<string, number>

/** Selects source files. `typeFolder` is a name like "AxClass", or "" for a file beside these folders. */
export interface SourceFilter {
  /** Without it, all type folders are visited. */
  includesType?(typeFolder: string): boolean
  includesFile(name: string, typeFolder: string): boolean
}

/** Enough to keep the thread pool busy, and few enough that other file operations don't queue for long. */
const STAT_BATCH_SIZE = 1024

/** Beside the models, a package has descriptors, whose changes need no build, and the output of the platform's tools. */
const NO_MODEL = /^(Descriptor|XppMetadata|Reports|Resources)$/i
const NO_SOURCES = /^(bin|node_modules|\..*)$/i

/** Returns the times of the package's selected sources. Other files are listed, but not looked at. */
export async function readSourceTimes(packageFolder: string, filter: SourceFilter): Promise<SourceTimes> {
  const times: SourceTimes = new Map()
  for await (const { path, names } of walkSources(packageFolder, filter)) {
    await readTimes(join(packageFolder, path), names, (name, time) => times.set(`${path}/${name}`, time))
  }
  return times
}

/** By name, each model's folder behind links. */
export type ModelFolders = Map<string, string>

/** Returns the models that the other package lacks or, behind links, has in another place. */
export function findOtherModels(models: ModelFolders, others: ModelFolders): string[] {
  return [...models.keys()].filter((name) => models.get(name) !== others.get(name))
}

/**
 * Like `findOtherModels`, but models that were added to the former ones don't count. Without a common name, it is another
 * package.
 */
export function findMovedModels(models: ModelFolders, former: ModelFolders): string[] {
  if (former.size === 0) return []
  const isSamePackage = [...models.keys()].some((name) => former.has(name))
  return findOtherModels(models, former).filter((name) => former.has(name) || !isSamePackage)
}

/** Returns no models for a package that doesn't exist. */
export async function readModelFolders(packageFolder: string): Promise<ModelFolders> {
  const folders = new Map<string, string>()
  for (const { name } of await listModels(packageFolder)) {
    const path = join(packageFolder, name)
    // Some Windows drives can't resolve links, and have none.
    folders.set(name, await resolveLinks(path).catch(() => path))
  }
  return folders
}

/** Returns when each linked model was linked to its present place. */
export async function readLinkTimes(packageFolder: string): Promise<Map<string, number>> {
  const times = new Map<string, number>()
  for (const entry of await listModels(packageFolder)) {
    // The time of the link itself, which changes in its folder don't renew.
    if (entry.isSymbolicLink()) times.set(entry.name, (await lstat(join(packageFolder, entry.name))).mtimeMs)
  }
  return times
}

async function listModels(packageFolder: string): Promise<FolderEntry[]> {
  const entries = await listFolder(packageFolder).catch((error: unknown) => {
    if (isMissing(error)) return []
    throw error
  })
  return entries.filter((entry) => !entry.isFile() && isModelFolder(entry.name))
}

export function isModelFolder(name: string): boolean {
  return !NO_SOURCES.test(name) && !NO_MODEL.test(name)
}

export async function hasSources(packageFolder: string): Promise<boolean> {
  for await (const _folder of walkSources(packageFolder, { includesFile: isXml })) return true
  return false
}

/** Whether the filter selects a path of `SourceTimes`. */
export function isSelected(path: string, { includesType, includesFile }: SourceFilter): boolean {
  const segments = path.split('/')
  const name = segments.at(-1) ?? ''
  const typeFolder = segments.length > 2 ? (segments[1] ?? '') : ''
  return includesType?.(typeFolder) !== false && includesFile(name, typeFolder)
}

/** Returns the time of the newest of the selected files below the folder; 0 if there is none. */
export async function newestTime(folder: string, includesFile: (name: string) => boolean): Promise<number> {
  const entries = await listFolder(folder)
  const files = entries.filter((entry) => !entry.isDirectory() && includesFile(entry.name))
  const names = files.map(({ name }) => name)
  let newest = 0
  await readTimes(folder, names, (_name, time) => {
    newest = Math.max(newest, time)
  })
  for (const entry of entries) {
    if (entry.isDirectory())
      newest = Math.max(newest, await newestTime(join(folder, entry.name), includesFile))
  }
  return newest
}

export function isXml(name: string): boolean {
  return /\.xml$/i.test(name)
}

/**
 * Lists the folders that have selected files. A model's folder can be a link, typically into a repository, and the
 * package's own folder, too. The platform doesn't use links below them.
 */
async function* walkSources(
  packageFolder: string,
  filter: SourceFilter,
  path = '',
): AsyncGenerator<{ path: string; names: string[] }> {
  const [model, typeFolder = ''] = path.split('/')
  // Files beside the models are the logs of other build tools.
  const includesFiles = model !== '' && filter.includesType?.(typeFolder) !== false
  const names: string[] = []
  // One folder at a time: parallel listings complete together and would block the thread for their sum.
  for (const entry of await listFolder(join(packageFolder, path))) {
    const { name } = entry
    const isFolder = entry.isDirectory() || (!model && (await isLinkToFolder(packageFolder, entry)))
    if (isFolder) {
      const isModelOrType = !NO_SOURCES.test(name) && (model !== '' || !NO_MODEL.test(name))
      const isExcludedType = model !== '' && !typeFolder && filter.includesType?.(name) === false
      if (isModelOrType && !isExcludedType)
        yield* walkSources(packageFolder, filter, path ? `${path}/${name}` : name)
    } else if (includesFiles && filter.includesFile(name, typeFolder)) names.push(name)
  }
  if (names.length > 0) yield { path, names }
}

async function isLinkToFolder(folder: string, entry: FolderEntry): Promise<boolean> {
  return (
    entry.isSymbolicLink() &&
    ((await stat(join(folder, entry.name)).catch(() => null))?.isDirectory() ?? false)
  )
}

/** Calls `report` with each file and its time, in the order of the names. Promises for each file would take longer. */
async function readTimes(folder: string, names: string[], report: (name: string, time: number) => void) {
  for (let start = 0; start < names.length; start += STAT_BATCH_SIZE) {
    const batch = names.slice(start, start + STAT_BATCH_SIZE)
    const times = await new Promise<number[]>((resolve, reject) => {
      const times: number[] = []
      let pending = batch.length
      for (const [index, name] of batch.entries()) {
        statWithCallback(folder + sep + name, (error, stats) => {
          if (!error) times[index] = stats.mtimeMs
          // A file can be deleted while its folder is read.
          else if (!isMissing(error)) reject(error)
          if (--pending === 0) resolve(times)
        })
      }
    })
    for (const [index, name] of batch.entries()) {
      const time = times[index]
      if (time !== undefined) report(name, time)
    }
  }
}
