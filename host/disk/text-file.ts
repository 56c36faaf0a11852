import { readFile, stat } from 'node:fs/promises'
import { basename } from 'node:path'

export const BYTE_ORDER_MARK = '\uFEFF'

/** Packed for a page, it stays below 100 MB: a browser that gets more at once never hears the host again. */
const TEXT_CAP = 50 * 1024 * 1024

/**
 * The text of a file that somebody may edit and save again. A byte-order mark is no part of it. Fails for bytes
 * that are no UTF-8 text: shown with replacement characters, the next save would write those over the letters.
 */
export async function readTextFile(path: string): Promise<string> {
  const stats = await stat(path)
  // A link may lead to a device, whose text never ends.
  if (!stats.isFile()) throw new Error(`${basename(path)} is not a file`)
  if (stats.size > TEXT_CAP) throw new Error(`${basename(path)} is too large to open here`)
  return decodeText(await readFile(path), path)
}

export function decodeText(bytes: Uint8Array, path: string): string {
  try {
    if (!bytes.includes(0)) return new TextDecoder('utf-8', { fatal: true }).decode(bytes)
  } catch {
    // Said below.
  }
  throw new Error(`${basename(path)} is not UTF-8 text`)
}
