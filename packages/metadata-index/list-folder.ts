import { type Dirent, lstatSync, readdirSync, type Stats } from 'node:fs'
import { lstat, readdir } from 'node:fs/promises'
import { join } from 'node:path'

/** Like a `Dirent`, but `isSymbolicLink` is true only for what has a target: symbolic links and junctions. */
export type FolderEntry = Pick<Dirent, 'name' | 'isDirectory' | 'isFile' | 'isSymbolicLink'>

/** Enough to keep the thread pool busy, and few enough that other file operations don't queue for long. */
const BATCH_SIZE = 256

/**
 * Lists a folder. On Windows, `readdir` reports everything with a reparse point as a link, which includes all that
 * OneDrive or data deduplication manages. `lstat` knows the difference.
 */
export async function listFolder(folder: string): Promise<FolderEntry[]> {
  const entries: FolderEntry[] = await readdir(listablePath(folder), { withFileTypes: true })
  const doubtful = [...entries.keys()].filter((index) => mayBeNoLink(entries[index]!))
  for (let start = 0; start < doubtful.length; start += BATCH_SIZE) {
    const batch = doubtful.slice(start, start + BATCH_SIZE)
    await Promise.all(
      batch.map(async (index) => {
        const entry = entries[index]!
        const stats = await lstat(join(folder, entry.name)).catch(() => undefined)
        entries[index] = withKindOf(stats, entry)
      }),
    )
  }
  return entries
}

export function listFolderSync(folder: string): FolderEntry[] {
  return readdirSync(listablePath(folder), { withFileTypes: true }).map((entry) =>
    resolveEntrySync(folder, entry),
  )
}

/**
 * Some versions of Node, such as 22.15 and 24.3, can't list the root of a `subst` or network drive without the dot
 * (nodejs/node#58970). `join` would remove it.
 */
export function listablePath(folder: string): string {
  return /^[a-z]:[\\/]$/i.test(folder) ? `${folder}.` : folder
}

/** For a `Dirent` that doesn't come from `listFolder`. */
export function resolveEntrySync(folder: string, entry: Dirent): FolderEntry {
  if (!mayBeNoLink(entry)) return entry
  try {
    return withKindOf(lstatSync(join(folder, entry.name)), entry)
  } catch {
    return entry
  }
}

/** Element files are too many to look at each, and no caller treats a link to one differently. */
function mayBeNoLink(entry: FolderEntry): boolean {
  return entry.isSymbolicLink() && !/\.xml$/i.test(entry.name)
}

/** An entry that can't be looked at, or is gone by now, remains a link. */
function withKindOf(stats: Stats | undefined, entry: FolderEntry): FolderEntry {
  if (!stats || stats.isSymbolicLink()) return entry
  return {
    name: entry.name,
    isDirectory: () => stats.isDirectory(),
    isFile: () => stats.isFile(),
    isSymbolicLink: () => false,
  }
}
