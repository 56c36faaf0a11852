// The code of a large file is indexed in slices of a few methods each. A search then reads only the slices that
// match, not megabytes for a single hit.
import { decodeUtf8, type FileVersion, readElementBytes } from './element-file'
import { readElement } from './element-xml'

/** A byte range of an element file that contains whole methods. */
export interface SourceSlice {
  start: number
  end: number
  /** The 1-based line on which the slice starts. */
  line: number
}

export const WHOLE_FILE: SourceSlice = { start: 0, end: Number.MAX_SAFE_INTEGER, line: 1 }

/** Smaller slices would enlarge the index, which lists each word once per slice. */
const MIN_SLICE_BYTES = 32 * 1024
/** Can't occur inside a CDATA section, so it always ends a method's source. */
const SOURCE_END = ']]></Source>'

const SECTION_START = Buffer.from('<![CDATA[')
const SECTION_END = Buffer.from(']]>')
const LINE_FEED = 10
/** Most slices are little longer than the minimum. */
const sharedSections = Buffer.allocUnsafeSlow(4 * MIN_SLICE_BYTES)

/**
 * Splits a file whose X++ is all in CDATA sections. What follows the last section, such as a design, is left out.
 * Each `source` is valid until the next slice is read.
 */
export function* splitIntoSlices(bytes: Buffer): Generator<SourceSlice & { source: Buffer }> {
  const lastSectionEnd = bytes.indexOf(']]>', Math.max(0, bytes.lastIndexOf('<![CDATA[')))
  const codeEnd = lastSectionEnd === -1 ? bytes.length : lastSectionEnd + ']]>'.length
  for (let start = 0, line = 1; start < codeEnd; ) {
    const boundary = bytes.indexOf(SOURCE_END, start + MIN_SLICE_BYTES)
    const end = boundary === -1 ? codeEnd : boundary + SOURCE_END.length
    const slice = bytes.subarray(start, end)
    yield { start, end, line, source: sourceSections(slice) }
    start = end
    if (start < codeEnd) line += countLineBreaks(slice)
  }
}

/** Reads and parses a slice. If the file has changed since `indexed`, the offsets are void and all of it is read. */
export function readSlice(path: string, slice: SourceSlice, indexed: FileVersion) {
  const isUnchanged = ({ size, modified }: FileVersion) =>
    size === indexed.size && modified === indexed.modified
  const { bytes, version } = readElementBytes(path, (current) => (isUnchanged(current) ? slice : WHOLE_FILE))
  const isWholeFile = !isUnchanged(version)
  const { start, line } = isWholeFile ? WHOLE_FILE : slice
  // A later slice needs a root element of its own. The parser ignores the end tags that it can't match.
  const text = (start === 0 ? '' : '<AxSlice><SourceCode>') + decodeUtf8(bytes)
  return { text, element: readElement(text), firstLine: line, isWholeFile }
}

/** Joins the CDATA sections of the slice with line breaks. The result is valid until the next call. */
function sourceSections(slice: Buffer): Buffer {
  const target = slice.length > sharedSections.length ? Buffer.allocUnsafeSlow(slice.length) : sharedSections
  let length = 0
  for (let at = slice.indexOf(SECTION_START); at !== -1; at = slice.indexOf(SECTION_START, at)) {
    if (length > 0) target[length++] = LINE_FEED
    const start = at + SECTION_START.length
    const end = slice.indexOf(SECTION_END, start)
    at = end === -1 ? slice.length : end
    length += slice.copy(target, length, start, at)
  }
  return target.subarray(0, length)
}

function countLineBreaks(bytes: Buffer): number {
  let count = 0
  for (let at = bytes.indexOf(LINE_FEED); at !== -1; at = bytes.indexOf(LINE_FEED, at + 1)) count++
  return count
}
