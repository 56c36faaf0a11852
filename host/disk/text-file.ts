import { readFile, stat } from 'node:fs/promises'
import { basename } from 'node:path'
import { assertRegularFile } from './regular-file'

export const BYTE_ORDER_MARK = '\uFEFF'

/** Keeps the encoded message to the page below 100 MB; a larger one makes the browser drop the connection. */
const MAX_TEXT_BYTES = 50 * 1024 * 1024

/**
 * Reads a file for editing, without its byte-order mark. Throws if it is not UTF-8: decoding it with replacement
 * characters would corrupt the file at the next save.
 */
export async function readTextFile(path: string): Promise<string> {
  return stripByteOrderMark(await readTextFileVerbatim(path))
}

/** Like `readTextFile`, but keeps the byte-order mark, so that writing the text back yields the same bytes. */
export async function readTextFileVerbatim(path: string): Promise<string> {
  const stats = await stat(path)
  assertRegularFile(stats, path)
  if (stats.size > MAX_TEXT_BYTES) throw new Error(`${basename(path)} is too large to open here`)
  return decodeVerbatim(await readFile(path), path)
}

export function decodeText(bytes: Uint8Array, path: string): string {
  return stripByteOrderMark(decodeVerbatim(bytes, path))
}

function decodeVerbatim(bytes: Uint8Array, path: string): string {
  try {
    if (!bytes.includes(0)) return new TextDecoder('utf-8', { fatal: true, ignoreBOM: true }).decode(bytes)
  } catch {
    // Invalid UTF-8 gets the same error as a binary file.
  }
  throw new Error(`${basename(path)} is not UTF-8 text`)
}

export function stripByteOrderMark(text: string): string {
  return text.startsWith(BYTE_ORDER_MARK) ? text.slice(BYTE_ORDER_MARK.length) : text
}
