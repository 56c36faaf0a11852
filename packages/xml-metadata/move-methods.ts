import { declarationWithMethods } from '@tarn-forge/common/ax-class-xml'
import { sameName } from '@tarn-forge/common/model-rules'
import { parseXpp, type XppNode } from '@tarn-forge/xpp-parser'
import { contentEnd, type ElementSpan, scanXml, XmlError } from './scan-xml'

const CDATA_START = '<![CDATA['
const CDATA_END = ']]>'
/** "]]>" ends a CDATA section, so code that contains it is split into two sections. */
const SPLIT = CDATA_END + CDATA_START

interface MovedMethods {
  xml: string
  /** Returns where a character of the old text is in the new one. */
  newOffset(offset: number): number
}

/** What replaces a range of the old text. `from` is where the text after `prefix` was before. */
interface Edit {
  start: number
  end: number
  prefix: string
  from: number
  length: number
  suffix: string
}

/**
 * Moves the complete methods of an element's `<Declaration>` to its `<Methods>`, where the platform and the index look
 * for them, each with the comments above it. Returns null if there is nothing to move.
 */
export function moveMethods(xml: string): MovedMethods | null {
  if (declarationWithMethods(xml) === null) return null
  const sourceCode = childOf(scanIfWellFormed(xml), 'SourceCode')
  const span = childOf(sourceCode, 'Declaration')
  if (!sourceCode || !span) return null
  const start = xml.indexOf(CDATA_START, span.openEnd) + CDATA_START.length
  const codeEnd = xml.lastIndexOf(CDATA_END, contentEnd(xml, span))
  const code = xml.slice(start, codeEnd).replaceAll(SPLIT, ' '.repeat(SPLIT.length))
  const list = childOf(sourceCode, 'Methods')
  const known = (list?.children ?? []).flatMap((method) => {
    const name = childOf(method, 'Name')
    return name ? xml.slice(name.openEnd, contentEnd(xml, name)).trim() : []
  })
  const methods = findMethods(code).filter(({ name }) => !known.some((other) => sameName(other, name)))
  if (methods.length === 0) return null

  const eol = xml.includes('\r\n') ? '\r\n' : '\n'
  const indent = /[ \t]*$/.exec(xml.slice(0, (list ?? span).start))![0]
  const step = indent.slice(0, indent.length / 2) || '\t'
  const line = (depth: number, text: string) => eol + indent + step.repeat(depth) + text
  const isEmpty = !list || list.selfClosed || list.children.length === 0
  // The methods go to the end of the list. A list without any is written anew.
  const at = !list ? span.end : isEmpty ? list.start : contentEndOfLast(list)
  const edits: Edit[] = methods.map(({ from, to }) => ({ ...gapLeftBy(code, from, to, start), ...NOTHING }))
  for (const [index, { name, from, to }] of methods.entries()) {
    const isFirst = index === 0
    const isLast = index === methods.length - 1
    const beforeList = list ? '' : eol + indent
    const opening = isFirst && isEmpty ? `${beforeList}<Methods>` : ''
    const indentOfCode = /(?:^|\n)[ \t]*$/.exec(code.slice(0, from))?.[0].replace('\n', '') ?? '    '
    edits.push({
      start: at,
      end: isLast && list && isEmpty ? list.end : at,
      prefix: `${opening}${line(1, '<Method>')}${line(2, `<Name>${name}</Name>`)}${line(2, `<Source>${CDATA_START}`)}${eol}${indentOfCode}`,
      from: start + from,
      length: to - from,
      suffix: `${eol}${eol}${CDATA_END}</Source>${line(1, '</Method>')}${isLast && isEmpty ? line(0, '</Methods>') : ''}`,
    })
  }
  return apply(xml, edits)
}

const NOTHING = { prefix: '', from: 0, length: 0, suffix: '' }

/** While it is edited, the text need not be well-formed. */
function scanIfWellFormed(xml: string): ElementSpan | undefined {
  try {
    return scanXml(xml)
  } catch (error) {
    if (error instanceof XmlError) return undefined
    throw error
  }
}

const childOf = (parent: ElementSpan | undefined, name: string) =>
  parent?.children.find(({ tag }) => tag === name)

const contentEndOfLast = (list: ElementSpan) => list.children.at(-1)!.end

/** Returns the range to remove: the method with the white space above it. */
function gapLeftBy(code: string, from: number, to: number, shift: number) {
  const before = /\s*$/.exec(code.slice(0, from))![0]
  // What follows on the same line must not become part of a comment above.
  const keptBefore = /^[ \t]*\r?\n/.test(code.slice(to)) ? 0 : before.indexOf('\n') + 1
  return { start: shift + from - before.length + keptBefore, end: shift + to }
}

/** Returns the methods of the class that are free of syntax errors, in source order. */
function findMethods(code: string): { name: string; from: number; to: number }[] {
  const tree = parseXpp(code)
  const [type] = tree.root.childrenOfType('class_declaration', 'interface_declaration')
  const body = type?.child('class_body')
  if (!body) return []
  const methods = body.childrenOfType('method_declaration')
  const isWithin = (node: XppNode, method: XppNode) =>
    method.startOffset <= node.startOffset && node.endOffset <= method.endOffset
  const errors = [...tree.errors()]
  // With an error elsewhere, it isn't certain where the methods begin and end.
  if (errors.some((error) => !methods.some((method) => isWithin(error, method)))) return []
  if (/^\s*#(?:if|endif)/im.test(code)) return []
  return methods.flatMap((method) => {
    const name = method.field('name')
    if (!name || name.isMissing || errors.some((error) => isWithin(error, method))) return []
    return { name: name.text, ...withComments(code, body, method) }
  })
}

/** The comments directly above the method belong to it, and one behind it on its last line. */
function withComments(code: string, body: XppNode, method: XppNode): { from: number; to: number } {
  let from = method.startOffset
  let to = method.endOffset
  const comments = body.childrenOfType('comment')
  for (const { startOffset, endOffset } of comments.toReversed()) {
    if (endOffset > from) continue
    const isOwnLine = /(?:^|\n)[ \t]*$/.test(code.slice(0, startOffset))
    if (!isOwnLine || !/^[ \t]*\r?\n?[ \t]*$/.test(code.slice(endOffset, from))) break
    from = startOffset
  }
  for (const { startOffset, endOffset } of comments)
    if (startOffset >= to && /^[ \t]*$/.test(code.slice(to, startOffset))) to = endOffset
  return { from, to }
}

function apply(xml: string, edits: Edit[]) {
  let text = ''
  let end = 0
  /** The ranges of the old text that are kept, with their places in the new one. */
  const kept: { from: number; length: number; to: number }[] = []
  const keep = (from: number, length: number) => {
    kept.push({ from, length, to: text.length })
    text += xml.slice(from, from + length)
  }
  for (const edit of edits) {
    keep(end, edit.start - end)
    text += edit.prefix
    if (edit.length > 0) keep(edit.from, edit.length)
    text += edit.suffix
    end = edit.end
  }
  keep(end, xml.length - end)
  return {
    xml: text,
    newOffset(offset: number) {
      // A method's own range comes before the text that ends or starts where it was.
      const moved = kept.filter(({ from, length }) => from <= offset && offset <= from + length).at(-1)
      const before = moved ?? kept.filter(({ from }) => from <= offset).at(-1)!
      return before.to + Math.min(offset - before.from, before.length)
    },
  }
}
