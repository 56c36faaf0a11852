import { existsSync, realpathSync } from 'node:fs'
import { dirname, join, resolve } from 'node:path'

/**
 * Returns the nearest folder at or above `start` that holds a `.git` folder or file. Like git, it resolves links first:
 * a linked folder belongs to the repository that it is really in.
 */
export function findRepo(start: string): string | null {
  // An empty text would resolve to the folder of this process.
  if (start === '') return null
  const named = nearestRepo(resolve(start))
  try {
    const actual = nearestRepo(realpathSync.native(start))
    // Keep the caller's spelling, if both are the same folder.
    return named && realpathSync.native(named) === actual ? named : actual
  } catch {
    return named
  }
}

function nearestRepo(start: string): string | null {
  for (let folder = start; ; folder = dirname(folder)) {
    if (existsSync(join(folder, '.git'))) return folder
    if (dirname(folder) === folder) return null
  }
}
