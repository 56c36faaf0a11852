import {
  closeSync,
  fchmodSync,
  fchownSync,
  fsyncSync,
  lstatSync,
  openSync,
  realpathSync,
  renameSync,
  type Stats,
  statSync,
  writeFileSync,
} from 'node:fs'
import { open } from 'node:fs/promises'
import { basename } from 'node:path'
import { createEmitter } from '@tarn-forge/common/emitter'
import { errorCode } from '@tarn-forge/common/error-code'
import { assertRegularFile, isReadOnly } from './regular-file'
import { retryIfLocked } from './retry-if-locked'
import { temporaryFileBeside } from './temporary-file'
import { writeInPlace } from './write-in-place'

const replacing = createEmitter<[path: string]>()
/** Called before a file's content is replaced, with the path behind symbolic links. Returns an unsubscribe function. */
export const onReplacing = replacing.on

/** Text is written as UTF-8. */
export type FileContent = string | Uint8Array

/** After these errors an in-place write may still succeed. On a full or failing disk the file is left untouched. */
const FALLBACK_CODES = ['EACCES', 'EPERM', 'EBUSY', 'EXDEV', 'ENOENT', 'ENOTSUP']

/**
 * Replaces a file's content, or creates the file, by writing a temporary file and renaming it: a crash or a full
 * disk leaves the old content intact. Symbolic links are followed, and the mode and owner are kept. Where a rename
 * is not possible, it falls back to `writeInPlace`. `check` runs right before the file changes, and throws to leave it
 * as it is.
 */
export function replaceFileSync(path: string, content: FileContent, check?: () => void): void {
  const { target, old } = resolveTarget(path)
  const temporary = temporaryFileBeside(target)
  try {
    if (!hasHardLinks(old)) {
      writeTemporarySync(temporary.path, content, old)
      renameOver(target, temporary.path, check)
      return
    }
  } catch (error) {
    if (!FALLBACK_CODES.includes(errorCode(error))) throw temporary.explain(error)
  } finally {
    temporary.dispose()
  }
  writeDirectly(target, content, old, check)
}

/**
 * Like `replaceFileSync`, but writes and flushes in the background: for large files and bulk writers. Overlapping
 * calls for one path finish in any order.
 */
export async function replaceFile(path: string, content: FileContent, check?: () => void): Promise<void> {
  const { target, old } = resolveTarget(path)
  const temporary = temporaryFileBeside(target)
  try {
    if (!hasHardLinks(old)) {
      await writeTemporary(temporary.path, content, old)
      renameOver(target, temporary.path, check)
      return
    }
  } catch (error) {
    if (!FALLBACK_CODES.includes(errorCode(error))) throw temporary.explain(error)
  } finally {
    temporary.dispose()
  }
  writeDirectly(target, content, old, check)
}

/** Follows a symbolic link and checks that the file, if it exists, may be replaced. */
function resolveTarget(path: string): { target: string; old: Stats | undefined } {
  const isLink = lstatSync(path, { throwIfNoEntry: false })?.isSymbolicLink()
  const target = isLink ? realpathSync(path) : path
  const old = statSync(target, { throwIfNoEntry: false })
  if (old) {
    assertRegularFile(old, target)
    replacing.emit(target)
    // The system would not enforce this: a rename ignores the file's mode, and so does an administrator.
    if (isReadOnly(old)) {
      throw new Error(
        `${basename(target)} is read-only — check it out of your source control, or remove its read-only attribute`,
      )
    }
  }
  return { target, old }
}

/** After a rename, the other names of a hard-linked file would keep the old content. */
function hasHardLinks(stats: Stats | undefined): boolean {
  return stats !== undefined && stats.nlink > 1
}

function writeTemporarySync(path: string, content: FileContent, old: Stats | undefined) {
  const file = openSync(path, 'wx')
  try {
    copyOwnerAndMode(file, old)
    writeFileSync(file, content)
    fsyncSync(file)
  } finally {
    closeSync(file)
  }
}

async function writeTemporary(path: string, content: FileContent, old: Stats | undefined) {
  const file = await open(path, 'wx')
  try {
    copyOwnerAndMode(file.fd, old)
    await file.writeFile(content)
    await file.sync()
  } finally {
    await file.close()
  }
}

function copyOwnerAndMode(file: number, from: Stats | undefined) {
  if (!from) return
  fchownSync(file, from.uid, from.gid)
  fchmodSync(file, from.mode)
}

/** Synchronous, so that nothing in this process comes between the check and the rename. */
function renameOver(target: string, temporary: string, check?: () => void) {
  retryIfLocked(() => {
    // Whoever locked the file may have written it since the last attempt.
    check?.()
    renameSync(temporary, target)
  })
}

function writeDirectly(target: string, content: FileContent, old: Stats | undefined, check?: () => void) {
  if (old) return writeInPlace(target, Buffer.from(content), check)
  check?.()
  writeFileSync(target, content, { flag: 'wx' })
}
