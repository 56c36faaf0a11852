import { lstatSync, readlinkSync, realpathSync } from 'node:fs'
import { lstat, readdir, readlink, realpath } from 'node:fs/promises'
import nodePath, { type PlatformPath } from 'node:path'
import { isMissing } from '@tarn-forge/common/is-missing'
import { type FolderEntry, listFolder } from '@tarn-forge/metadata-index/list-folder'

/** The platform's tools, with thousands of files, and folders such as ".git". */
const NO_PACKAGE = /^(bin|\..*)$/i
/** No system follows more links to open one path. */
const MAX_LINKS = 63

// The `pathApi` parameter selects the platform's path rules (separators, drives, case sensitivity) for tests.

/** Returns the path relative to the root: "" for the root itself, null if the path is outside. */
export function relativeInside(root: string, path: string, pathApi: PlatformPath = nodePath): string | null {
  const relative = pathApi.relative(pathApi.resolve(root), pathApi.resolve(path))
  const isOutside =
    relative === '..' || relative.startsWith(`..${pathApi.sep}`) || pathApi.isAbsolute(relative)
  return isOutside ? null : relative
}

/** Returns whether the path is inside the root. The root itself counts only with `includeRoot`. */
export function isInside(root: string, path: string, includeRoot = false, pathApi?: PlatformPath): boolean {
  const relative = relativeInside(root, path, pathApi)
  return relative !== null && (includeRoot || relative !== '')
}

/** Returns whether both are spellings of one path. `isSameFolder` also follows links. */
export function isSamePath(a: string, b: string): boolean {
  return relativeInside(a, b) === ''
}

/**
 * Returns a file's path relative to the metadata root, or null if it is outside or there is no root (""). It also
 * finds packages and models that are kept elsewhere, typically in a repository, and linked into the root.
 */
export async function relativeToMetadataRoot(root: string, path: string): Promise<string | null> {
  if (!root) return null
  return relativeInside(root, path) ?? relativeThroughLink(root, path).catch(() => null)
}

async function relativeThroughLink(root: string, path: string): Promise<string | null> {
  const target = await resolveLinks(path)
  const entries = await listFolder(root)
  const inPackage = await findThroughLinks(root, ['', ...linksIn(entries)], target)
  return inPackage ?? findThroughLinks(root, await listModelLinks(root, entries), target)
}

/** Returns the relative paths of the packages and models that are linked into the metadata root. */
export async function listLinks(root: string): Promise<string[]> {
  const entries = await listFolder(root)
  return [...linksIn(entries), ...(await listModelLinks(root, entries))]
}

const linksIn = (entries: FolderEntry[]) =>
  entries.filter((entry) => entry.isSymbolicLink()).map(({ name }) => name)

async function listModelLinks(root: string, entries: FolderEntry[]): Promise<string[]> {
  const packages = entries.filter((entry) => !entry.isFile() && !NO_PACKAGE.test(entry.name))
  return (await Promise.all(packages.map(({ name }) => linksInPackage(root, name)))).flat()
}

async function linksInPackage(root: string, name: string): Promise<string[]> {
  const entries = await listFolder(nodePath.join(root, name)).catch(() => [])
  return linksIn(entries).map((link) => nodePath.join(name, link))
}

async function findThroughLinks(root: string, links: string[], target: string): Promise<string | null> {
  for (const link of links) {
    const linked = await realpath(nodePath.join(root, link)).catch(() => null)
    const relative = linked && relativeInside(linked, target)
    if (relative) return nodePath.join(link, relative)
  }
  return null
}

/**
 * Returns the absolute path, and throws if it is outside the root. Links are not followed: see `isRealPathInside`.
 */
export function resolveInside(root: string, relPath: string, pathApi: PlatformPath = nodePath): string {
  const path = pathApi.resolve(root, relPath)
  if (!isInside(root, path, true, pathApi)) throw pathEscapeError(relPath)
  return path
}

export function pathEscapeError(relPath: string): Error {
  return new Error(`path escapes the workspace root: ${relPath}`)
}

/** Returns whether the path is inside the root after resolving all symbolic links. */
export async function isRealPathInside(root: string, path: string): Promise<boolean> {
  const [realRoot, realPath] = await Promise.all([resolveLinks(root), resolveLinks(path)])
  return isInside(realRoot, realPath, true)
}

/**
 * Returns whether a link in the place of the path, or of a folder above it up to `folder`, leads out of `folder`. Ask
 * before writing state into a folder that the user may have received: its links can name any file of the user, and also
 * one that doesn't exist yet.
 */
export function leadsOutside(folder: string, path: string): boolean {
  let current = folder
  for (const name of ['', ...nodePath.relative(folder, path).split(nodePath.sep)]) {
    current = nodePath.join(current, name)
    const stats = lstatSync(current, { throwIfNoEntry: false })
    if (stats?.isSymbolicLink()) {
      const own = nodePath.join(realpathSync(nodePath.dirname(folder)), nodePath.basename(folder))
      const target = targetOf(current)
      if (target === null || !isInside(own, target, true)) return true
    } else if (!stats?.isDirectory()) return false
  }
  return false
}

/**
 * Returns the paths relative to `folder` of everything inside it that `path` leads through, with "" for the folder
 * itself. Whoever can replace one of these decides what is found at `path`.
 */
export function stepsInside(folder: string, path: string): string[] {
  const top = stepsTo(folder).at(-1)!
  return stepsTo(path).flatMap((step) => relativeInside(top, step) ?? [])
}

/** Returns each folder, link and file that the system opens on the way to the absolute path, and its target. */
export function stepsTo(path: string): string[] {
  const namesOf = (text: string) => text.replaceAll('/', nodePath.sep).split(nodePath.sep)
  const steps: string[] = []
  // Only Windows removes ".." before it follows the links.
  const start = nodePath.sep === '/' ? path : nodePath.resolve(path)
  let folder = nodePath.parse(start).root
  const names = namesOf(start.slice(folder.length))
  for (let links = 0; names.length > 0 && links <= MAX_LINKS; ) {
    const step = nodePath.join(folder, names.shift()!)
    const target = orNull(() => readlinkSync(step))
    if (target === null) {
      // Windows also accepts short names.
      folder = orNull(() => realpathSync.native(step)) ?? step
      steps.push(folder)
    } else {
      steps.push(step)
      const { root } = nodePath.parse(target)
      folder = root || folder
      names.unshift(...namesOf(target.slice(root.length)))
      links++
    }
  }
  return steps
}

/** Returns null for a link without a target. */
const targetOf = (link: string) => orNull(() => realpathSync(link))

function orNull<T>(read: () => T): T | null {
  try {
    return read()
  } catch {
    return null
  }
}

/** Returns whether both paths lead to the same folder or file after resolving all symbolic links. */
export async function isSameFolder(a: string, b: string): Promise<boolean> {
  // The links of some RAM disks can't be resolved.
  if (isSamePath(a, b)) return true
  const [realA, realB] = await Promise.all([resolveLinks(a), resolveLinks(b)])
  return isSamePath(realA, realB)
}

/**
 * Returns the path with the names that it has on disk, without following its links. Windows accepts any letter case
 * and short names, but documents and the index need one spelling per file. Names that don't exist yet are kept.
 */
export async function withDiskCasing(path: string): Promise<string> {
  const real = await realpath(path).catch(() => null)
  if (real !== null && nodePath.relative(real, path) === '') return real
  const folder = nodePath.dirname(path)
  if (folder === path) return path
  const [diskFolder, name] = await Promise.all([withDiskCasing(folder), nameOnDisk(path, real)])
  return nodePath.join(diskFolder, name)
}

async function nameOnDisk(path: string, real: string | null): Promise<string> {
  const name = nodePath.basename(path)
  if (real === null) return name
  const isLink = await lstat(path).then(
    (stats) => stats.isSymbolicLink(),
    () => false,
  )
  if (!isLink) return nodePath.basename(real) || name
  // The target can have another name than the link.
  const names = await readdir(nodePath.dirname(path)).catch((): string[] => [])
  if (names.includes(name)) return name
  return names.find((other) => other.toLowerCase() === name.toLowerCase()) ?? name
}

/** Like `realpath`, but the last segments of the path need not exist, nor what a link leads to. */
export async function resolveLinks(path: string): Promise<string> {
  try {
    return await realpath(path)
  } catch (error) {
    const folder = nodePath.dirname(path)
    if (!isMissing(error) || folder === path) throw error
    const realFolder = await resolveLinks(folder)
    const target = await readlink(path).catch(() => null)
    if (target === null) return nodePath.join(realFolder, nodePath.basename(path))
    // Without a recursive call, since the links of a received folder could lead in circles.
    const { dir, base } = nodePath.parse(nodePath.resolve(realFolder, target))
    return nodePath.join(await realpath(dir).catch(() => dir), base)
  }
}
