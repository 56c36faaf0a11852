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
    return { text: target.toString('utf8', 0, length), version: { size, modified: mtimeMs } }
  } finally {
    closeSync(file)
  }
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
