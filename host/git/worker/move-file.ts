import {
  copyFileSync,
  lstatSync,
  lutimesSync,
  mkdirSync,
  readlinkSync,
  renameSync,
  symlinkSync,
} from 'node:fs'
import { dirname } from 'node:path'
import { errorCode } from '@tarn-forge/common/error-code'
import { removeLeftoverSync } from '@tarn-forge/common/remove-path'
import { reportUnexpected } from '@tarn-forge/common/report-unexpected'
import { temporaryFileBeside } from '../../disk/temporary-file'
import { retryLonger } from './retry-longer'

/** Moves a file or symbolic link over whatever is at the target, which is never seen half written. */
export function moveFile(from: string, to: string): void {
  mkdirSync(dirname(to), { recursive: true })
  try {
    retryLonger(() => renameSync(from, to))
  } catch (error) {
    if (errorCode(error) !== 'EXDEV') throw error
    // The git directory of a linked work tree may be on another drive.
    const temporary = temporaryFileBeside(to)
    try {
      copyFile(from, temporary.path)
      retryLonger(() => renameSync(temporary.path, to))
    } finally {
      temporary.dispose()
    }
    removeLeftoverSync(from, reportUnexpected)
  }
}

/** Copies a file or symbolic link with its timestamps, from which git recognises an unchanged file. */
export function copyFile(from: string, to: string): void {
  const stats = lstatSync(from)
  if (stats.isSymbolicLink()) symlinkSync(readlinkSync(from), to)
  else copyFileSync(from, to)
  lutimesSync(to, stats.atime, stats.mtime)
}
