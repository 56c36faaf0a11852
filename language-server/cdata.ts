import { isClassDeclaration } from '@tarn-forge/common/ax-class-xml'
import { LineStarts, type Position } from '@tarn-forge/common/line-starts'
import { plainText } from '@tarn-forge/metadata-index/element-xml'
import type { Range } from 'vscode-languageserver/node'

/** One CDATA section of X++ in an element file: the class declaration or a method. */
export interface XppRegion {
  kind: 'declaration' | 'method'
  /** The offset of its first character in the XML. */
  start: number
  text: string
  lines: LineStarts
}

/** The text that is parsed for a region. */
export interface VirtualSource {
  text: string
  /** The number of wrapper lines before the text of the region. */
  rowOffset: number
}

const OPENING = /<(Declaration|Source)>\s*<!\[CDATA\[/g

// "]]>" ends a CDATA section, so source code that contains it is split into two sections.
const SPLIT = ']]><![CDATA['

/** The line after code without an end. No line of X++ starts with such a tag. */
const MARKUP_LINE = /\r?\n[ \t]*<\/?(?:Source|Method|Methods|SourceCode|Name|Declaration)>/

export function extractXppRegions(xmlText: string): XppRegion[] {
  const regions: XppRegion[] = []
  const opening = new RegExp(OPENING)
  for (let match = opening.exec(xmlText); match; match = opening.exec(xmlText)) {
    const start = opening.lastIndex
    const end = endOfSection(xmlText, start)
    // Replace the split marker with spaces to keep all offsets unchanged.
    const text = xmlText.slice(start, end).replaceAll(SPLIT, ' '.repeat(SPLIT.length))
    regions.push({
      kind: match[1] === 'Declaration' || isClassDeclaration(text) ? 'declaration' : 'method',
      start,
      text,
      lines: new LineStarts(text),
    })
    opening.lastIndex = end
  }
  return regions
}

/** Returns the first X++ in an element file, such as a macro library's text, however it is stored. */
export function firstRegion(xmlText: string): XppRegion | undefined {
  const [opening, section] = /<(?:Declaration|Source)>\s*(<!\[CDATA\[)?/.exec(xmlText) ?? []
  if (opening === undefined) return undefined
  return section
    ? extractXppRegions(xmlText)[0]
    : escapedRegion(xmlText, xmlText.indexOf(opening) + opening.length)
}

/** Returns the code that starts at the offset. Some files store it escaped instead of in CDATA sections. */
export function escapedRegion(xmlText: string, start: number): XppRegion {
  const end = xmlText.indexOf('<', start)
  // Replace entities by spaces and their symbols to keep all other offsets unchanged.
  const text = xmlText
    .slice(start, end === -1 ? undefined : end)
    .replace(/(?:&#?\w+;)+/g, (entities) => plainText(entities).padStart(entities.length))
  return { kind: 'declaration', start, text, lines: new LineStarts(text) }
}

/** Returns the end of the code that starts at the offset, also while "]]>" is still to be typed. */
function endOfSection(xmlText: string, start: number): number {
  let end = xmlText.indexOf(']]>', start)
  while (end >= 0 && xmlText.startsWith(SPLIT, end)) end = xmlText.indexOf(']]>', end + SPLIT.length)
  // The next "]]>" can belong to a later section.
  if (end >= 0 && !xmlText.slice(start, end).includes('<![CDATA[')) return end
  const limit = end < 0 ? xmlText.length : end
  const code = xmlText.slice(start, limit)
  const markup = code.search(MARKUP_LINE)
  if (markup === -1) return limit
  return start + code.slice(0, markup).replace(/\n[ \t]*\]+\s*$/, '').length
}

/** The name of the class in which a method is parsed. */
export const SHELL_NAME = '__XppCdataShell'

/** Wraps a method in a dummy class. The wrapper has its own lines, so that columns are unchanged. */
export function virtualSource({ kind, text }: XppRegion): VirtualSource {
  if (kind === 'declaration') return { text, rowOffset: 0 }
  return { text: `class ${SHELL_NAME} {\n${text}\n}`, rowOffset: 1 }
}

/** Maps a range of the virtual source to the region. Returns null if it begins on a wrapper line. */
export function virtualRangeToRegion(region: XppRegion, rowOffset: number, range: Range): Range | null {
  const lastLine = region.lines.lineCount - 1
  const startLine = range.start.line - rowOffset
  const endLine = range.end.line - rowOffset
  if (startLine < 0 || startLine > lastLine) return null
  return {
    start: { line: startLine, character: range.start.character },
    end:
      endLine > lastLine
        ? region.lines.positionAt(region.text.length)
        : { line: endLine, character: range.end.character },
  }
}

function mapToXmlPosition(xmlLines: LineStarts, region: XppRegion, position: Position): Position {
  return xmlLines.positionAt(region.start + region.lines.offsetAt(position.line, position.character))
}

export function mapRangeToXml(xmlLines: LineStarts, region: XppRegion, range: Range): Range {
  return {
    start: mapToXmlPosition(xmlLines, region, range.start),
    end: mapToXmlPosition(xmlLines, region, range.end),
  }
}

/** Returns the region at an XML position and the position within it, or null on markup. */
export function regionAtPosition<T extends { region: XppRegion }>(
  xmlLines: LineStarts,
  regions: readonly T[],
  line: number,
  character: number,
): { found: T; position: Position } | null {
  const offset = xmlLines.offsetAt(line, character)
  const found = regions.find(
    ({ region }) => region.start <= offset && offset <= region.start + region.text.length,
  )
  return found ? { found, position: found.region.lines.positionAt(offset - found.region.start) } : null
}
