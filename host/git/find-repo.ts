import { existsSync } from 'node:fs'
import { dirname, join, resolve } from 'node:path'

/** Returns the nearest folder at or above `start` that holds a `.git` folder or file. */
export function findRepo(start: string): string | null {
  for (let folder = resolve(start); ; folder = dirname(folder)) {
    if (existsSync(join(folder, '.git'))) return folder
    if (dirname(folder) === folder) return null
  }
}
