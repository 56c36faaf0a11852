import { randomUUID } from 'node:crypto'
import {
  closeSync,
  fchmodSync,
  fchownSync,
  fsyncSync,
  ftruncateSync,
  lstatSync,
  openSync,
  readFileSync,
  realpathSync,
  renameSync,
  rmSync,
  type Stats,
  statSync,
  writeFileSync,
} from 'node:fs'
import { basename, dirname, join } from 'node:path'
import { errorCode } from '@tarn-forge/common/error-code'
import { retryIfLocked } from './retry-if-locked'

const ANYONE_WRITES = 0o222
/** Not a full or failing disk: there, the old text is safest untouched. */
const REFUSALS = ['EACCES', 'EPERM', 'EBUSY', 'EXDEV', 'ENOENT', 'ENOTSUP']

/**
 * Gives the file this text as its whole content; a new file is made where there is none. After a crash, a full
 * disk or any other failure the old text is whole. A link stays a link, and the file keeps its mode and owner.
 */
export function replaceFileSync(path: string, text: string): void {
  const isLink = lstatSync(path, { throwIfNoEntry: false })?.isSymbolicLink()
  const target = isLink ? realpathSync(path) : path
  const old = statSync(target, { throwIfNoEntry: false })
  if (old && !old.isFile()) throw new Error(`${basename(target)} is not a file`)
  // Renaming over it would work all the same, and so would any writing of an administrator.
  if (old && !(old.mode & ANYONE_WRITES)) throw new Error(`${basename(target)} is read-only`)
  if (!replaceByRename(target, text, old)) writeInPlace(target, text, old)
}

/** False when the folder takes no second file, or when that one can't become what the old one is. */
function replaceByRename(target: string, text: string, old: Stats | undefined): boolean {
  // The other names of a file with hard links would keep the old text.
  if (old && old.nlink > 1) return false
  const temporary = join(dirname(target), `.${randomUUID()}.tmp`)
  try {
    const file = openSync(temporary, 'wx')
    try {
      if (old) {
        fchownSync(file, old.uid, old.gid)
        fchmodSync(file, old.mode)
      }
      writeFileSync(file, text)
      fsyncSync(file)
    } finally {
      closeSync(file)
    }
    retryIfLocked(() => renameSync(temporary, target))
    return true
  } catch (error) {
    removeIfPossible(temporary)
    if (REFUSALS.includes(errorCode(error))) return false
    throw error
  }
}

function removeIfPossible(temporary: string) {
  try {
    retryIfLocked(() => rmSync(temporary, { force: true }))
  } catch {
    // Somebody still reads it. That must not keep the text from its file.
  }
}

function writeInPlace(target: string, text: string, old: Stats | undefined) {
  if (!old) return writeFileSync(target, text)
  const oldBytes = readFileSync(target)
  try {
    overwrite(target, Buffer.from(text))
  } catch (error) {
    // The file was never shortened, so the room for its old text is still there.
    overwrite(target, oldBytes)
    throw error
  }
}

function overwrite(path: string, bytes: Buffer) {
  const file = openSync(path, 'r+')
  try {
    writeFileSync(file, bytes)
    ftruncateSync(file, bytes.length)
    fsyncSync(file)
  } finally {
    closeSync(file)
  }
}
