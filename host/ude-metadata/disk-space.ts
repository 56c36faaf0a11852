/*
 * Stops a metadata download before it starts if the drive has too little room. The caller passes
 * in the probe and the minimum, so the check can run without a real drive.
 */
import { statfs } from 'node:fs/promises'
import { LOG_PREFIX } from './assets-folder'

const GIB = 1024 ** 3

/** Room for the archive and its unpacked content. */
export const UDE_METADATA_MIN_FREE_BYTES = 16 * GIB

class InsufficientDiskSpaceError extends Error {
  override readonly name = 'InsufficientDiskSpaceError'
  readonly code = 'INSUFFICIENT_DISK_SPACE'
  readonly requiredBytes: number
  readonly freeBytes: number
  readonly dir: string

  constructor(requiredBytes: number, freeBytes: number, dir: string) {
    const required = `${(requiredBytes / GIB).toFixed(0)} GB required`
    super(`insufficient disk space for UDE metadata download: ${required}, ${describeFree(freeBytes, dir)}`)
    this.requiredBytes = requiredBytes
    this.freeBytes = freeBytes
    this.dir = dir
  }
}

export async function assertSufficientDiskSpace(
  dir: string,
  minFreeBytes: number,
  probe: (dir: string) => Promise<number>,
  log: (line: string) => void,
): Promise<void> {
  // The default probe rejects for a folder that doesn't exist, so `acquireUdeMetadata` creates the
  // assets folder first.
  const freeBytes = await probe(dir)
  // Exactly the minimum is enough.
  if (freeBytes < minFreeBytes) throw new InsufficientDiskSpaceError(minFreeBytes, freeBytes, dir)
  log(`${LOG_PREFIX} disk-space preflight ok — ${describeFree(freeBytes, dir)}`)
}

export async function freeBytesAt(dir: string): Promise<number> {
  // `bavail` counts the blocks open to ordinary users, which can be fewer than all free blocks.
  const { bavail, bsize } = await statfs(dir)
  return bavail * bsize
}

function describeFree(freeBytes: number, dir: string): string {
  return `${(freeBytes / GIB).toFixed(1)} GB free at ${dir}`
}
