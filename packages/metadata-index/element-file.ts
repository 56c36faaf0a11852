import { isAscii } from 'node:buffer'
import { closeSync, constants, fstatSync, openSync, readSync } from 'node:fs'

/** Size and modification time, compared to detect that a file has changed. */
export interface FileVersion {
  size: number
  modified: number
}

/** Reused for nearly every file. Larger files get a temporary buffer, so that it can be garbage-collected. */
const buffer = Buffer.allocUnsafeSlow(1 << 20)

/** A larger file would block the index worker for minutes, and the editor can't open it either. */
const MAX_FILE_BYTES = 50 * 1024 * 1024

/** Opening a FIFO or device would block without this flag. Windows has neither the flag nor such files. */
const NON_BLOCKING_READ = constants.O_RDONLY | (constants.O_NONBLOCK ?? 0)

/** Returns a file's text and its version from before the read, so that a concurrent write is detected later. */
export function readElementFile(path: string): { text: string; version: FileVersion } {
  const { bytes, version } = readBytes(path)
  return { text: decode(bytes), version }
}

/** Returns a file's text up to the end of its X++. This saves decoding and parsing the design of a large form. */
export function readElementCode(path: string): string {
  const { bytes } = readBytes(path)
  const end = bytes.indexOf('</SourceCode>')
  // The tag could also be part of a string or comment in the code.
  const isEnd = end !== -1 && !bytes.includes(']]>', end) && !bytes.includes('</Source>', end)
  return decode(isEnd ? bytes.subarray(0, end) : bytes)
}

/** The bytes are valid until the next call. */
function readBytes(path: string): { bytes: Buffer; version: FileVersion } {
  const file = openSync(path, NON_BLOCKING_READ)
  try {
    const stats = fstatSync(file)
    if (!stats.isFile()) throw new Error(`${path} is not a file`)
    const { size, mtimeMs } = stats
    if (size > MAX_FILE_BYTES) throw new Error(`${path} is too large`)
    const target = size > buffer.length ? Buffer.allocUnsafeSlow(size) : buffer
    let length = 0
    for (;;) {
      const read = readSync(file, target, length, target.length - length, length)
      length += read
      if (read === 0 || length >= size) break
    }
    return { bytes: target.subarray(0, length), version: { size, modified: mtimeMs } }
  } finally {
    closeSync(file)
  }
}

/** Decodes UTF-8 without its byte order mark. Most files are plain ASCII, which is copied several times faster. */
function decode(bytes: Buffer): string {
  const content = bytes[0] === 0xef && bytes[1] === 0xbb && bytes[2] === 0xbf ? bytes.subarray(3) : bytes
  return content.toString(isAscii(content) ? 'latin1' : 'utf8')
}

/** Concatenates the CDATA sections of an element file, which nearly always contain all of its X++. */
export function sourceSections(text: string): string {
  let source = ''
  let start = text.indexOf('<![CDATA[')
  while (start !== -1) {
    const end = text.indexOf(']]>', start)
    if (end === -1) return source + text.slice(start + 9)
    source += text.slice(start + 9, end)
    start = text.indexOf('<![CDATA[', end)
  }
  return source
}
