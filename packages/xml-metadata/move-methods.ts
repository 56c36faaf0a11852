import {
  codeWithExtraMethods,
  hasCodeAfterMethod,
  hasMethodInClass,
  isClassDeclaration,
} from '@tarn-forge/common/ax-class-xml'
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

/** A `<Source>` has code for one method, which has no class around it. */
const SHELL = 'class X {\n'

/**
 * Gives the complete methods of an element's `<Declaration>`, and those after the first of a `<Source>`, a `<Method>` of
 * their own, where the platform and the index look for them. The comments above a method go with it. Returns null if
 * there is nothing to move.
 */
export function moveMethods(xml: string): MovedMethods | null {
  if (codeWithExtraMethods(xml) === null) return null
  const sourceCode = childOf(scanIfWellFormed(xml), 'SourceCode')
  if (!sourceCode) return null
  const edits = [
    ...moveFromDeclaration(xml, sourceCode),
    ...listsIn(sourceCode).flatMap((list) => split(xml, list)),
  ]
  // The sort is stable: methods that go to the same place stay in order.
  return edits.length > 0
    ? apply(
        xml,
        edits.toSorted((a, b) => a.start - b.start),
      )
    : null
}

function moveFromDeclaration(xml: string, sourceCode: ElementSpan): Edit[] {
  const span = childOf(sourceCode, 'Declaration')
  const section = span && codeOf(xml, span)
  if (!section) return []
  const list = childOf(sourceCode, 'Methods')
  const isEmpty = !list || list.selfClosed || list.children.length === 0
  // The methods go to the end of the list. A list without any is written anew.
  const place: Place = !list
    ? { at: span.end, end: span.end, indent: indentBefore(xml, span), opening: 'own line' }
    : isEmpty
      ? { at: list.start, end: list.end, indent: indentBefore(xml, list), opening: 'in place' }
      : { at: list.children.at(-1)!.end, end: list.children.at(-1)!.end, indent: indentBefore(xml, list) }
  return moveTo(xml, section, methodsToMove(section.code, namesIn(xml, list)), place)
}

/** Moves all but one method of each `<Source>` behind it. */
function split(xml: string, list: ElementSpan): Edit[] {
  const names = namesIn(xml, list)
  return list.children.flatMap((method) => {
    const source = childOf(method, 'Source')
    const section = source && codeOf(xml, source)
    if (!section) return []
    const place = { at: method.end, end: method.end, indent: indentBefore(xml, list) }
    if (isClassDeclaration(section.code)) {
      return hasMethodInClass(section.code)
        ? moveTo(xml, section, methodsToMove(section.code, names), place)
        : []
    }
    if (!hasCodeAfterMethod(section.code)) return []
    const found = findMethods(`${SHELL}${section.code}\n}`).map(({ name, from, to }) => ({
      name,
      from: from - SHELL.length,
      to: to - SHELL.length,
    }))
    const [ownName] = namesOf(xml, method)
    const own = found.find(({ name }) => ownName !== undefined && sameName(name, ownName)) ?? found[0]
    const others = found.filter(({ name }) => !names.some((known) => sameName(known, name)))
    return moveTo(
      xml,
      section,
      others.filter((method) => method !== own),
      place,
    )
  })
}

interface Section {
  start: number
  code: string
}

interface FoundMethod {
  name: string
  from: number
  to: number
}

/** Where methods are inserted. `indent` is that of the list; `opening` says how a new list begins. */
interface Place {
  at: number
  end: number
  indent: string
  opening?: 'own line' | 'in place'
}

function moveTo(
  xml: string,
  { start, code }: Section,
  methods: FoundMethod[],
  { at, end, indent, opening }: Place,
): Edit[] {
  const eol = xml.includes('\r\n') ? '\r\n' : '\n'
  const step = indent.slice(0, indent.length / 2) || '\t'
  const line = (depth: number, text: string) => eol + indent + step.repeat(depth) + text
  const inserted = methods.map(({ name, from, to }, index): Edit => {
    const isLast = index === methods.length - 1
    const beforeList = opening === 'own line' ? eol + indent : ''
    const listStart = opening && index === 0 ? `${beforeList}<Methods>` : ''
    const indentOfCode = /(?:^|\n)[ \t]*$/.exec(code.slice(0, from))?.[0].replace('\n', '') ?? '    '
    return {
      start: at,
      end: isLast ? end : at,
      prefix: `${listStart}${line(1, '<Method>')}${line(2, `<Name>${name}</Name>`)}${line(2, `<Source>${CDATA_START}`)}${eol}${indentOfCode}`,
      from: start + from,
      length: to - from,
      suffix: `${eol}${eol}${CDATA_END}</Source>${line(1, '</Method>')}${opening && isLast ? line(0, '</Methods>') : ''}`,
    }
  })
  return [
    ...methods.map(({ from, to }) => ({ ...gapLeftBy(code, from, to, start), ...NOTHING })),
    ...inserted,
  ]
}

/** Returns the lists of methods: the element's own, and in a form those of its data sources and controls. */
function listsIn(parent: ElementSpan): ElementSpan[] {
  return parent.children.flatMap((child) => (child.tag === 'Methods' ? [child] : listsIn(child)))
}

function methodsToMove(code: string, known: string[]): FoundMethod[] {
  return findMethods(code).filter(({ name }) => !known.some((other) => sameName(other, name)))
}

function namesIn(xml: string, list: ElementSpan | undefined): string[] {
  return (list?.children ?? []).flatMap((method) => namesOf(xml, method))
}

function namesOf(xml: string, method: ElementSpan): string[] {
  const name = childOf(method, 'Name')
  return name ? [xml.slice(name.openEnd, contentEnd(xml, name)).trim()] : []
}

function codeOf(xml: string, span: ElementSpan): Section | undefined {
  const opening = xml.indexOf(CDATA_START, span.openEnd)
  const end = xml.lastIndexOf(CDATA_END, contentEnd(xml, span))
  if (opening === -1 || opening > end) return undefined
  const start = opening + CDATA_START.length
  return { start, code: xml.slice(start, end).replaceAll(SPLIT, ' '.repeat(SPLIT.length)) }
}

const indentBefore = (xml: string, { start }: ElementSpan) => /[ \t]*$/.exec(xml.slice(0, start))![0]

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

/** Returns the range to remove: the method with the white space above it. */
function gapLeftBy(code: string, from: number, to: number, shift: number) {
  const before = /\s*$/.exec(code.slice(0, from))![0]
  // At the start of a section, the white space below it goes instead.
  if (before.length === from)
    return { start: shift + from, end: shift + to + /^\s*/.exec(code.slice(to))![0].length }
  // What follows on the same line must not become part of a comment above.
  const keptBefore = /^[ \t]*\r?\n/.test(code.slice(to)) ? 0 : before.indexOf('\n') + 1
  return { start: shift + from - before.length + keptBefore, end: shift + to }
}

/** Returns the methods in and below the class that are free of syntax errors, in source order. */
function findMethods(code: string): FoundMethod[] {
  const tree = parseXpp(code)
  const [type] = tree.root.childrenOfType('class_declaration', 'interface_declaration')
  const body = type?.child('class_body')
  if (!body) return []
  const inClass = body.childrenOfType('method_declaration')
  const methods = [...inClass, ...tree.root.childrenOfType('method_declaration')]
  const isWithin = (node: XppNode, method: XppNode) =>
    method.startOffset <= node.startOffset && node.endOffset <= method.endOffset
  const errors = [...tree.errors()]
  // With an error elsewhere, it isn't certain where the methods begin and end.
  if (errors.some((error) => !methods.some((method) => isWithin(error, method)))) return []
  if (/^\s*#(?:if|endif)/im.test(code)) return []
  return methods.flatMap((method) => {
    const name = method.field('name')
    if (!name || name.isMissing || errors.some((error) => isWithin(error, method))) return []
    // "super();" is a call, which was typed outside of its method.
    if (!method.field('body') && name.startOffset === method.startOffset) return []
    return { name: name.text, ...withComments(code, inClass.includes(method) ? body : tree.root, method) }
  })
}

/** The comments directly above the method belong to it, and one behind it on its last line. */
function withComments(code: string, parent: XppNode, method: XppNode): { from: number; to: number } {
  let from = method.startOffset
  let to = method.endOffset
  const comments = parent.childrenOfType('comment')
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
