import { LineStarts, type Position } from '@tarn-forge/common/line-starts'
import type { Range } from 'vscode-languageserver/node'

/** One piece of X++ in an AxClass document: the class header, or a method. */
export interface XppRegion {
  kind: 'declaration' | 'method'
  /** The offset of its first character in the XML. */
  start: number
  text: string
  lines: LineStarts
}

/** What the parser reads for a region. */
export interface VirtualSource {
  text: string
  /** How many lines stand before the region's own. */
  rowOffset: number
}

const OPENING = /<(Declaration|Source)>\s*<!\[CDATA\[/g

// "]]>" ends a section, so a writer that has it in the source goes on in a second section.
const SPLIT = ']]><![CDATA['

export function extractXppRegions(xmlText: string): XppRegion[] {
  const regions: XppRegion[] = []
  const opening = new RegExp(OPENING)
  for (let match = opening.exec(xmlText); match; match = opening.exec(xmlText)) {
    const start = opening.lastIndex
    let end = xmlText.indexOf(']]>', start)
    while (end >= 0 && xmlText.startsWith(SPLIT, end)) end = xmlText.indexOf(']]>', end + SPLIT.length)
    if (end < 0) break
    // Blanks in place of the split keep every position where it is.
    const text = xmlText.slice(start, end).replaceAll(SPLIT, ' '.repeat(SPLIT.length))
    regions.push({
      kind: match[1] === 'Declaration' ? 'declaration' : 'method',
      start,
      text,
      lines: new LineStarts(text),
    })
    opening.lastIndex = end
  }
  return regions
}

/** A method stands in a class of its own, on whole lines before and behind it, so that its columns stay. */
export function virtualSource({ kind, text }: XppRegion): VirtualSource {
  if (kind === 'declaration') return { text, rowOffset: 0 }
  return { text: `class __XppCdataShell {\n${text}\n}`, rowOffset: 1 }
}

/** A range of the virtual source in the region, or null when it begins on a line that isn't the region's. */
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

/** The region that holds a position of the XML, and the place in it; null on markup. */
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
