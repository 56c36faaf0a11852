import {
  closeSync,
  fsyncSync,
  ftruncateSync,
  mkdirSync,
  mkdtempSync,
  openSync,
  readFileSync,
  writeFileSync,
  writeSync,
} from 'node:fs'
import { readdir } from 'node:fs/promises'
import { basename, extname, join, resolve } from 'node:path'
import { messageOf } from '@tarn-forge/common/ipc-result'
import { isMissing } from '@tarn-forge/common/is-missing'
import { removePath } from '@tarn-forge/common/remove-path'
import { reportUnexpected } from '@tarn-forge/common/report-unexpected'
import { recoveryFolder } from './recovery-folder'
import { readTextIfExists } from './regular-file'
import { removeWhenFree } from './temporary-file'

export interface InterruptedWrite {
  /** The file that may now hold a mix of old and new content. */
  target: string
  /** The folder with complete copies of both versions. */
  backupFolder: string
}

const BACKUP_PREFIX = 'tarn-forge-save-'
/** Holds the target's path. It is written last and removed first, so it exists only while the copies are complete. */
const MARKER_NAME = 'original-path.txt'

/**
 * Overwrites an existing file that can't be replaced by a rename. This is not atomic, so both versions are first
 * copied to the recovery folder, where they remain if the process is killed. If the write fails, the old content
 * is restored. `check` runs right before the file changes, and throws to leave it as it is.
 */
export function writeInPlace(target: string, newBytes: Uint8Array, check?: () => void): void {
  const file = openSync(target, 'r+')
  try {
    const oldBytes = readFileSync(file)
    const backupFolder = createBackup(target, oldBytes, newBytes)
    try {
      check?.()
    } catch (error) {
      removeBackup(backupFolder)
      throw error
    }
    try {
      overwrite(file, newBytes)
    } catch (error) {
      try {
        // The file is truncated only after a complete write, so the old content still has its disk space.
        overwrite(file, oldBytes)
      } catch {
        const damage = `${basename(target)} may be damaged; its old and new text are in ${backupFolder}`
        throw new Error(`${messageOf(error)}. ${damage}`, { cause: error })
      }
      removeBackup(backupFolder)
      throw error
    }
    removeBackup(backupFolder)
  } finally {
    closeSync(file)
  }
}

/** Lists the in-place writes that never finished. Their backups are kept until the user deletes them. */
export async function findInterruptedWrites(folder: string): Promise<InterruptedWrite[]> {
  const names = await readdir(folder).catch((error) => {
    if (isMissing(error)) return []
    throw error
  })
  const interrupted: InterruptedWrite[] = []
  for (const name of names.filter((entry) => entry.startsWith(BACKUP_PREFIX))) {
    const backupFolder = join(folder, name)
    const target = readTextIfExists(join(backupFolder, MARKER_NAME))
    // After a complete write, another program may have kept the marker from being removed, but not the copies.
    const hasCopies = (await readdir(backupFolder)).length > 1
    if (target && hasCopies) interrupted.push({ target, backupFolder })
    // The process was killed before or after the write, and the file is intact.
    else await removePath(backupFolder).catch(reportUnexpected)
  }
  return interrupted
}

function createBackup(target: string, oldBytes: Uint8Array, newBytes: Uint8Array): string {
  // Not beside the file: a folder that accepts no new files is one reason to write in place.
  mkdirSync(recoveryFolder(), { recursive: true })
  const folder = mkdtempSync(join(recoveryFolder(), BACKUP_PREFIX))
  try {
    writeFileSync(join(folder, `old${extname(target)}`), oldBytes, { flush: true })
    writeFileSync(join(folder, `new${extname(target)}`), newBytes, { flush: true })
    writeFileSync(join(folder, MARKER_NAME), resolve(target), { flush: true })
    return folder
  } catch (error) {
    removeBackup(folder)
    throw error
  }
}

/** A backup that can't be removed doesn't change the result of the write. */
function removeBackup(folder: string) {
  removeWhenFree(join(folder, MARKER_NAME))
  removeWhenFree(folder)
}

function overwrite(file: number, bytes: Uint8Array) {
  for (let offset = 0; offset < bytes.length; ) {
    offset += writeSync(file, bytes, offset, bytes.length - offset, offset)
  }
  ftruncateSync(file, bytes.length)
  fsyncSync(file)
}
