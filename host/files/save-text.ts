import { basename } from 'node:path'
import { fileURLToPath } from 'node:url'
import { textHash } from '@tarn-forge/common/text-hash'
import { readTextIfExists } from '../disk/regular-file'
import { replaceFileSync } from '../disk/replace-file'
import { BYTE_ORDER_MARK, stripByteOrderMark } from '../disk/text-file'

/** Converts a document's URI to a path. Throws if it is not a file URI. */
export function pathOfFileUri(uri: string): string {
  if (!uri.startsWith('file://')) throw new Error(`cannot save non-file URI: ${uri}`)
  // File URIs have no query or fragment, so an unescaped "#" or "?" is part of the path.
  return fileURLToPath(uri.replace(/[#?]/g, encodeURIComponent))
}

/**
 * Replaces the file's text and keeps its byte-order mark. If `expectedHash` (the `textHash` of the text that was
 * last read) is given, the save is refused when another program has changed the file since.
 */
export function saveText(fsPath: string, text: string, expectedHash?: string): void {
  const old = readTextIfExists(fsPath)
  if (old !== null && expectedHash !== undefined) {
    const diskHash = textHash(stripByteOrderMark(old))
    if (diskHash !== expectedHash && diskHash !== textHash(text)) {
      const name = basename(fsPath)
      throw new Error(`${name} has changed on disk; Revert File loads that text, Save As keeps yours`)
    }
  }
  replaceFileSync(fsPath, old?.startsWith(BYTE_ORDER_MARK) ? BYTE_ORDER_MARK + text : text)
}
