import { isAscii } from 'node:buffer'
import { closeSync, constants, fstatSync, openSync, readSync } from 'node:fs'

/** Size and modification time, compared to detect that a file has changed. */
export interface FileVersion {
  size: number
  modified: number
}

/** With the time at which the file last got this content, name or times, which no tool can set. */
export interface ReadVersion extends FileVersion {
  changed: number
}

/** Reused for nearly every file. Larger files get a temporary buffer, so that it can be garbage-collected. */
const buffer = Buffer.allocUnsafeSlow(1 << 20)

/** A larger file would block the index worker for minutes, and the editor can't open it either. */
const MAX_FILE_BYTES = 50 * 1024 * 1024

/** Opening a FIFO or device would block without this flag. Windows has neither the flag nor such files. */
const NON_BLOCKING_READ = constants.O_RDONLY | (constants.O_NONBLOCK ?? 0)

/** Returns a file's text and its version from before the read, so that a concurrent write is detected later. */
export function readElementFile(path: string): { text: string; version: ReadVersion } {
  const { bytes, version } = readElementBytes(path)
  return { text: decodeUtf8(bytes), version }
}

/** Reads the file, or the range that `chooseRange` returns for its version. The bytes are valid until the next call. */
export function readElementBytes(
  path: string,
  chooseRange?: (version: FileVersion) => { start: number; end: number },
): { bytes: Buffer; version: ReadVersion } {
  const file = openSync(path, NON_BLOCKING_READ)
  try {
    const stats = fstatSync(file)
    if (!stats.isFile()) throw new Error(`${path} is not a file`)
    const { size, mtimeMs, ctimeMs } = stats
    if (size > MAX_FILE_BYTES) throw new Error(`${path} is too large`)
    const version = { size, modified: mtimeMs, changed: ctimeMs }
    const { start, end } = chooseRange?.(version) ?? { start: 0, end: size }
    const wanted = Math.min(end, size) - start
    const target = wanted > buffer.length ? Buffer.allocUnsafeSlow(wanted) : buffer
    let length = 0
    while (length < wanted) {
      const read = readSync(file, target, length, wanted - length, start + length)
      if (read === 0) break
      length += read
    }
    return { bytes: target.subarray(0, length), version }
  } finally {
    closeSync(file)
  }
}

/** Decodes UTF-8 without its byte order mark. Most files are plain ASCII, which is copied several times faster. */
export function decodeUtf8(bytes: Buffer): string {
  const content = bytes[0] === 0xef && bytes[1] === 0xbb && bytes[2] === 0xbf ? bytes.subarray(3) : bytes
  return content.toString(isAscii(content) ? 'latin1' : 'utf8')
}
