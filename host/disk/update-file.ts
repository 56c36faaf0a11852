import { basename } from 'node:path'
import { checkFileText } from './check-file-text'
import { hasText, readTextIfExists } from './regular-file'
import { replaceFile } from './replace-file'

export interface FileUpdate {
  path: string
  /** The complete text, with its byte-order mark, that the new text was made from. */
  oldText: string
  newText: string
}

/** Replaces the file's text. Rejects if the file no longer has the old text. */
export async function updateFile({ path, oldText, newText }: FileUpdate): Promise<void> {
  checkFileText(path, newText)
  return replaceFile(path, newText, () => {
    if (hasText(path, oldText)) return
    const change = readTextIfExists(path) === null ? 'was renamed or deleted' : 'has changed'
    throw new Error(`${basename(path)} ${change}`)
  })
}
