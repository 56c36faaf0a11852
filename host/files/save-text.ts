import { mkdirSync } from 'node:fs'
import { basename, dirname } from 'node:path'
import { fileURLToPath } from 'node:url'
import { findChangedLines } from '@tarn-forge/common/changed-lines'
import { CodedError } from '@tarn-forge/common/coded-error'
import { textHash } from '@tarn-forge/common/text-hash'
import { checkFileText } from '../disk/check-file-text'
import { hasText, readTextIfExists } from '../disk/regular-file'
import { replaceFileSync } from '../disk/replace-file'
import { BYTE_ORDER_MARK, stripByteOrderMark } from '../disk/text-file'

/** Converts a document's URI to a path. Throws if it is not a file URI. */
export function pathOfFileUri(uri: string): string {
  if (!uri.startsWith('file://')) throw new Error(`cannot save non-file URI: ${uri}`)
  // File URIs have no query or fragment, so an unescaped "#" or "?" is part of the path.
  return fileURLToPath(uri.replace(/[#?]/g, encodeURIComponent))
}

/**
 * Replaces the file's text and keeps its byte-order mark and its line ends. If `expectedHash` (the `textHash` of the
 * text that was last read) is given, the save is refused when the file has changed since. It is created again only with
 * `isDeleted`. A change during the save always refuses it. Returns the text with the line ends that it has got.
 */
export function saveText(fsPath: string, text: string, expectedHash?: string, isDeleted = false): string {
  const name = basename(fsPath)
  const refuseChanged = () => {
    throw new Error(`${name} has changed on disk; Revert File loads that text, Save As keeps yours`)
  }
  checkFileText(fsPath, text)
  const old = readTextIfExists(fsPath)
  const oldText = old === null ? null : stripByteOrderMark(old)
  if (expectedHash !== undefined) {
    if (old === null && !isDeleted)
      throw new CodedError(`${name} was renamed or deleted; another Save creates it again`, 'ENOENT')
    const diskHash = textHash(oldText ?? '')
    if (old !== null && diskHash !== expectedHash && diskHash !== textHash(text)) refuseChanged()
  }
  // The folder may have been deleted with the file.
  if (old === null && isDeleted) mkdirSync(dirname(fsPath), { recursive: true })
  const mark = old?.startsWith(BYTE_ORDER_MARK) ? BYTE_ORDER_MARK : ''
  const newText = withLineEndsOf(old ?? '', text)
  replaceFileSync(fsPath, mark + newText, () => {
    // Writing the temporary file takes several milliseconds, in which another program can have written this one.
    if (!hasText(fsPath, old)) refuseChanged()
  })
  return newText
}

/**
 * Git or another program may have converted the file since its text was read, which `textHash` ignores. If the file has
 * several kinds of line ends, each line keeps its own, and a new one gets that of the line before.
 */
export function withLineEndsOf(old: string, text: string): string {
  const ends = old.match(LINE_END) ?? []
  const [first, ...others] = new Set(ends)
  if (first === undefined) return text
  if (others.length === 0) return text.replace(LINE_END, first)
  const lines = text.split(LINE_END)
  const changes = findChangedLines(old.split(LINE_END), lines)
  if (!changes) return text
  const newEnds: (string | undefined)[] = [...ends]
  for (const { start, end, newStart, newEnd } of changes.toReversed()) {
    const added = lines
      .slice(newStart, newEnd)
      .map((_, at) => ends[Math.max(Math.min(start + at, end - 1), 0)])
    newEnds.splice(start, end - start, ...added)
  }
  const last = lines.pop()!
  return lines.map((line, at) => line + (newEnds[at] ?? ends.at(-1)!)).join('') + last
}

const LINE_END = /\r\n|\n|\r/g
