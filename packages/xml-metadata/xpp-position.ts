import { LineStarts } from '@tarn-forge/common/line-starts'
import { contentEnd, type ElementSpan, scanIfWellFormed } from './scan-xml'

/** Line and column start at 1. */
export interface SourcePosition {
  line: number
  column: number
}

/** Consecutive lines of the assembled X++ source. */
interface Segment {
  /** The offset in the XML text of the first line, or of the element that generated lines belong to. */
  start: number
  lineCount: number
  isGenerated?: boolean
}

const CDATA_START = '<![CDATA['
/** The compiler wraps a form's data source, field or control in a class: attribute, `class` and `{`. */
const NESTED_HEADER_LINES = 3
/** The `}` of such a class and an empty line. */
const NESTED_FOOTER_LINES = 2

/**
 * Converts a position in an element's assembled X++ source, which is what the platform's tools report, to the
 * position in its XML file. The returned function gives null if the text is not well-formed or has no code.
 */
export function createXppPositionFinder(xml: string): (position: SourcePosition) => SourcePosition | null {
  const lines = new LineStarts(xml)
  const segments = assemble(xml, lines)
  return ({ line, column }) => {
    let remaining = line - 1
    for (const { start, lineCount, isGenerated } of segments) {
      if (remaining >= lineCount) {
        remaining -= lineCount
        continue
      }
      const first = lines.positionAt(start)
      if (isGenerated) return { line: first.line + 1, column: first.character + 1 }
      return { line: first.line + remaining + 1, column: column + (remaining === 0 ? first.character : 0) }
    }
    return null
  }
}

/** Lists the code in the compiler's order: declaration, methods, data sources, controls, closing brace. */
function assemble(xml: string, lines: LineStarts): Segment[] {
  const [sourceCode] = descend(scanIfWellFormed(xml), 'SourceCode')
  const methods = descend(sourceCode, 'Methods', 'Method')
  // Forms and queries keep their declaration in a method.
  const declarationMethod = methods.find((method) => nameOf(method) === 'classDeclaration')
  const [declaration] = [...descend(sourceCode, 'Declaration'), ...descend(declarationMethod, 'Source')]
  const header = declaration && codeOf(declaration)
  const members = [
    ...methods.filter((method) => method !== declarationMethod).flatMap(methodSegments),
    ...descend(sourceCode, 'DataSources', 'DataSource').flatMap(nestedSegments),
    ...descend(sourceCode, 'DataControls', 'Control').flatMap(nestedSegments),
  ]
  if (!header) return members

  const brace = xml.lastIndexOf('}', header.end)
  const headerEnd = brace < header.start ? header.end : brace
  return [
    { start: header.start, lineCount: lines.lineAt(headerEnd) - lines.lineAt(header.start) },
    ...members,
    { start: headerEnd, lineCount: Number.POSITIVE_INFINITY, isGenerated: true },
  ]

  function nameOf(element: ElementSpan) {
    const [name] = descend(element, 'Name')
    return name && xml.slice(name.openEnd, contentEnd(xml, name)).trim()
  }

  /** Returns the range of an element's code, without the CDATA markers and the first line break. */
  function codeOf(element: ElementSpan) {
    if (element.selfClosed) return undefined
    const content = xml.slice(element.openEnd, contentEnd(xml, element))
    const marker = content.indexOf(CDATA_START)
    const from = marker < 0 ? 0 : marker + CDATA_START.length
    const to = marker < 0 ? content.length : content.lastIndexOf(']]>')
    const lineBreak = /^\r?\n/.exec(content.slice(from))?.[0] ?? ''
    return { start: element.openEnd + from + lineBreak.length, end: element.openEnd + to }
  }

  function methodSegments(method: ElementSpan): Segment[] {
    const [code] = descend(method, 'Source').map(codeOf)
    if (!code || code.end === code.start) return []
    return [{ start: code.start, lineCount: lines.lineAt(code.end - 1) - lines.lineAt(code.start) + 1 }]
  }

  function nestedSegments(element: ElementSpan): Segment[] {
    return [
      { start: element.start, lineCount: NESTED_HEADER_LINES, isGenerated: true },
      ...descend(element, 'Methods', 'Method').flatMap(methodSegments),
      ...descend(element, 'Fields', 'Field').flatMap(nestedSegments),
      { start: element.start, lineCount: NESTED_FOOTER_LINES, isGenerated: true },
    ]
  }
}

/** Returns the elements at a path of tags below `parent`, in document order. */
function descend(parent: ElementSpan | undefined, ...path: string[]): ElementSpan[] {
  return path.reduce(
    (level, tag) => level.flatMap(({ children }) => children.filter((child) => child.tag === tag)),
    parent ? [parent] : [],
  )
}
