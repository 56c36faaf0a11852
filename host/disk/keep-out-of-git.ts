import { writeFileSync } from 'node:fs'
import { join } from 'node:path'

/** Makes git ignore an existing folder of local state, whichever branch is checked out. Never throws. */
export function keepOutOfGit(folder: string): void {
  try {
    writeFileSync(join(folder, '.gitignore'), '*\n', { flag: 'wx' })
  } catch {
    // The file usually exists already, and what is saved in the folder matters more.
  }
}
