import { readFileSync, type Stats, statSync } from 'node:fs'
import { basename } from 'node:path'
import { isMissing } from '@tarn-forge/common/is-missing'
import { retryIfLocked } from './retry-if-locked'

const WRITE_PERMISSION_BITS = 0o222

/** Returns whether nobody may write the file; on Windows, whether it has the read-only attribute. */
export function isReadOnly({ mode }: Stats): boolean {
  return (mode & WRITE_PERMISSION_BITS) === 0
}

/** Call this before opening a path: opening a FIFO or reading a device can block forever. */
export function assertRegularFile(stats: Stats, path: string): void {
  if (!stats.isFile()) throw new Error(`${basename(path)} is not a file`)
}

/** Returns the file's text, including any byte-order mark, or null if the file doesn't exist. */
export function readTextIfExists(path: string): string | null {
  try {
    return retryIfLocked(() => {
      assertRegularFile(statSync(path), path)
      return readFileSync(path, 'utf8')
    })
  } catch (error) {
    if (isMissing(error)) return null
    throw error
  }
}

/**
 * Returns whether the file still has this text, including any byte-order mark; null stands for no file. Call it right
 * before the file is replaced: it also notices what another program writes while a large file is being compared.
 */
export function hasText(path: string, text: string | null): boolean {
  const version = versionOf(path)
  return readTextIfExists(path) === text && versionOf(path) === version
}

function versionOf(path: string): string | undefined {
  const stats = statSync(path, { throwIfNoEntry: false })
  return stats && `${stats.ino} ${stats.size} ${stats.mtimeMs} ${stats.ctimeMs}`
}
