import { realpathSync } from 'node:fs'
import { readdir, realpath } from 'node:fs/promises'
import nodePath, { type PlatformPath } from 'node:path'
import { isMissing } from '@tarn-forge/common/is-missing'

// The last argument is the system whose rules hold: separators, drives, and whether letter case counts.

/** The way from the root to the path, "" for the root itself; null when the path lies outside. */
export function relativeInside(root: string, path: string, rules: PlatformPath = nodePath): string | null {
  const way = rules.relative(rules.resolve(root), rules.resolve(path))
  const leaves = way === '..' || way.startsWith(`..${rules.sep}`) || rules.isAbsolute(way)
  return leaves ? null : way
}

/** Whether the path lies inside the root; the root itself counts only when asked. */
export function isInside(root: string, path: string, rootCounts = false, rules?: PlatformPath): boolean {
  const way = relativeInside(root, path, rules)
  return way !== null && (rootCounts || way !== '')
}

/**
 * The way from the metadata root to a file, also when its package is only linked there: many keep their packages in a
 * repository and open them from it. Null when there is none, or no metadata root ("").
 */
export async function relativeToMetadataRoot(root: string, path: string): Promise<string | null> {
  if (!root) return null
  return relativeInside(root, path) ?? wayOverLink(root, path).catch(() => null)
}

async function wayOverLink(root: string, path: string): Promise<string | null> {
  const target = await whereItLeads(path)
  const entries = await readdir(root, { withFileTypes: true })
  const links = entries.filter((entry) => entry.isSymbolicLink()).map(({ name }) => name)
  for (const link of ['', ...links]) {
    const linked = await realpath(nodePath.join(root, link)).catch(() => null)
    const below = linked && relativeInside(linked, target)
    if (below) return nodePath.join(link, below)
  }
  return null
}

/** The absolute path; fails when it leaves the root. Links are not followed: see `isRealPathInside`. */
export function resolveInside(root: string, relPath: string, rules: PlatformPath = nodePath): string {
  const path = rules.resolve(root, relPath)
  if (!isInside(root, path, true, rules)) throw pathEscapeError(relPath)
  return path
}

export function pathEscapeError(relPath: string): Error {
  return new Error(`path escapes the workspace root: ${relPath}`)
}

/** Whether the path still lies inside the root when every link on the way has been followed. */
export async function isRealPathInside(root: string, path: string): Promise<boolean> {
  const [realRoot, realPath] = await Promise.all([whereItLeads(root), whereItLeads(path)])
  return isInside(realRoot, realPath, true)
}

/**
 * The path in the letter case that the disk has, as long as no link is on the way. Windows opens a file under any
 * spelling, but a document, an index and a list know it by one.
 */
export function withDiskCasing(path: string): string {
  try {
    const real = realpathSync.native(path)
    return nodePath.relative(real, path) === '' ? real : path
  } catch {
    // What isn't there yet may have a folder that is.
    const folder = nodePath.dirname(path)
    return folder === path ? path : nodePath.join(withDiskCasing(folder), nodePath.basename(path))
  }
}

/** What isn't there yet leads to where it would be made. */
async function whereItLeads(path: string): Promise<string> {
  try {
    return await realpath(path)
  } catch (error) {
    const folder = nodePath.dirname(path)
    if (!isMissing(error) || folder === path) throw error
    return nodePath.join(await whereItLeads(folder), nodePath.basename(path))
  }
}
