import { existsSync } from 'node:fs'
import { mkdtemp, rename, rmdir } from 'node:fs/promises'
import { basename, dirname, join } from 'node:path'
import { removeQuietly } from './temp-folder'
import { printLine } from './verdict'

/**
 * Lets `use` create a file or folder at a path in the metadata root, and removes it afterwards. Whatever is already
 * there is moved aside meanwhile: it may be the user's, and it would look like the result of a successful write.
 */
export async function withFixturePath(path: string, use: (path: string) => Promise<void>): Promise<void> {
  const backup = existsSync(path) ? await moveAside(path) : null
  try {
    await use(path)
  } finally {
    await removeQuietly(path)
    if (backup) {
      await rename(backup, path)
      await rmdir(dirname(backup))
    }
  }
}

/** The backup is one level deeper, so that a model's descriptor is not found there. */
async function moveAside(path: string): Promise<string> {
  const backup = join(await mkdtemp(join(dirname(path), '_selftest-backup-')), basename(path))
  printLine(`keeping ${path} in ${backup} during the check`)
  await rename(path, backup)
  return backup
}
