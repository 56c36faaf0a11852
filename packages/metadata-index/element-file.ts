import { closeSync, constants, fstatSync, openSync, readSync } from 'node:fs'

/** What tells that a file has changed. */
export interface FileStamp {
  size: number
  modified: number
}

/** Large enough for nearly every element; taken anew for larger ones, so that none stays in memory. */
const buffer = Buffer.allocUnsafeSlow(1 << 20)

/** Reading more would keep the index from answering for minutes. No window can open it either. */
const LARGEST_FILE = 50 * 1024 * 1024

/** A pipe or device would keep whoever opens it waiting. Windows has neither the flag nor such files. */
const WITHOUT_WAITING = constants.O_RDONLY | (constants.O_NONBLOCK ?? 0)

/** A file's text, with the stamp it had before it was read: a change that comes later shows in the next one. */
export function readElementFile(path: string): { text: string; stamp: FileStamp } {
  const file = openSync(path, WITHOUT_WAITING)
  try {
    const stats = fstatSync(file)
    if (!stats.isFile()) throw new Error(`${path} is not a file`)
    const { size, mtimeMs } = stats
    if (size > LARGEST_FILE) throw new Error(`${path} is too large`)
    const target = size > buffer.length ? Buffer.allocUnsafeSlow(size) : buffer
    let length = 0
    for (;;) {
      const read = readSync(file, target, length, target.length - length, length)
      length += read
      if (read === 0 || length >= size) break
    }
    return { text: target.toString('utf8', 0, length), stamp: { size, modified: mtimeMs } }
  } finally {
    closeSync(file)
  }
}

/** All X++ in an element's text that stands in CDATA sections, as it nearly always does. */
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

/** The words of X++ as the full-text index has them. */
export function wordsIn(source: string): string[] {
  return source.toLowerCase().match(/[\p{L}\p{N}_]+/gu) ?? []
}
