import { readFileSync } from 'node:fs'
import { basename } from 'node:path'
import { fileURLToPath } from 'node:url'
import { isMissing } from '@tarn-forge/common/is-missing'
import { textHash } from '@tarn-forge/common/text-hash'
import { replaceFileSync } from '../disk/replace-file'
import { retryIfLocked } from '../disk/retry-if-locked'
import { BYTE_ORDER_MARK } from '../disk/text-file'

/** The path of a document that is a file. */
export function pathOfFileUri(uri: string): string {
  if (!uri.startsWith('file://')) throw new Error(`cannot save non-file URI: ${uri}`)
  // A file has no query and no fragment: where somebody forgot to escape these, they belong to its name.
  return fileURLToPath(uri.replace(/[#?]/g, encodeURIComponent))
}

/**
 * Replaces the file's text; its byte-order mark stays. With the `textHash` of the text that the writer started
 * from, a file that somebody else has changed since is left alone.
 */
export function saveText(fsPath: string, text: string, openedAs?: string): void {
  const old = readOld(fsPath)
  const hasMark = old?.startsWith(BYTE_ORDER_MARK)
  if (old !== null && openedAs !== undefined) {
    const onDisk = textHash(hasMark ? old.slice(BYTE_ORDER_MARK.length) : old)
    if (onDisk !== openedAs && onDisk !== textHash(text)) {
      const name = basename(fsPath)
      throw new Error(`${name} has changed on disk; Revert File loads that text, Save As keeps yours`)
    }
  }
  replaceFileSync(fsPath, hasMark ? BYTE_ORDER_MARK + text : text)
}

function readOld(fsPath: string): string | null {
  try {
    return retryIfLocked(() => readFileSync(fsPath, 'utf8'))
  } catch (error) {
    if (isMissing(error)) return null
    throw error
  }
}
