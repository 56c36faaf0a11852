import { statfsSync } from 'node:fs'
import { dirname } from 'node:path'

/** Less than this would be used up by the first few batches. */
const MIN_FREED_BYTES = 4 * 2 ** 20

/** Returns a check for whether the database's disk has gained free space since this call. */
export function watchFreeSpace(dbPath: string): () => boolean {
  const before = freeBytes(dbPath)
  return () => freeBytes(dbPath) >= before + MIN_FREED_BYTES
}

function freeBytes(dbPath: string): number {
  try {
    const { bavail, bsize } = statfsSync(dirname(dbPath))
    return bavail * bsize
  } catch {
    // A disk that can't be reached has no usable space.
    return 0
  }
}
