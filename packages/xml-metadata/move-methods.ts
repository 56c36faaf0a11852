import {
  codeWithExtraMethods,
  hasCodeAfterMethod,
  hasMethodInClass,
  isClassDeclaration,
} from '@tarn-forge/common/ax-class-xml'
import { sameName } from '@tarn-forge/common/model-rules'
import { findStrayText, type StrayText } from '@tarn-forge/common/stray-text'
import {
  countBefore,
  declaredName,
  type FoundMethod,
  findMethods,
  findMethodsWithoutClass,
  indentAt,
} from './find-methods'
import { contentEnd, type ElementSpan, scanIfWellFormed } from './scan-xml'

const CDATA_START = '<![CDATA['
const CDATA_END = ']]>'
/** "]]>" ends a CDATA section, so code that contains it is split into two sections. */
const SPLIT = CDATA_END + CDATA_START

interface MovedMethods {
  xml: string
  /** Returns where a character of the old text is in the new one. */
  newOffset(offset: number): number
}

interface TextRange {
  start: number
  end: number
}

interface Options {
  /** Where the text was edited. A method there gets the name that its code declares. */
  edited?: readonly TextRange[]
  /** Leaves all code in its place. */
  onlyNames?: boolean
}

/** What replaces a range of the old text. */
interface Edit extends TextRange {
  prefix: string
  /** What is moved from elsewhere. */
  moved: MovedText[]
  suffix: string
}

/** A range of the old text, of which the first `skipped` characters are replaced by an indentation. */
interface MovedText extends TextRange {
  skipped: number
  indent: string
}

/** Code with its place in the XML. */
interface Section {
  start: number
  code: string
  /** Whether it is between elements instead of in a CDATA section. */
  isMarkup?: boolean
  /** Whether it is that of a `<Method>`, which ends with an empty line. */
  isMethod?: boolean
}

/** Where methods are inserted. `indent` is that of the list; `opening` says how a new list begins. */
interface Place extends TextRange {
  list: ElementSpan | undefined
  indent: string
  opening?: 'own line' | 'in place'
}

interface Move {
  section: Section
  method: FoundMethod
  place: Place
  /** The `<Method>` from which the code was cut. */
  emptied?: ElementSpan | undefined
}

/**
 * Gives the complete methods of an element's `<Declaration>`, those between its elements, and those after the first of a
 * `<Source>`, a `<Method>` of their own, where the platform and the index look for them. The comments above a method go
 * with it, and a `<Method>` from which the code was cut goes. A method that was renamed in its code gets that `<Name>`,
 * unless another one has it. Returns null if there is nothing to change.
 */
export function moveMethods(
  xml: string,
  { edited = [], onlyNames = false }: Options = {},
): MovedMethods | null {
  const mayMove = !onlyNames && codeWithExtraMethods(xml) !== null
  if (!mayMove && edited.length === 0) return null
  const strayText = findStrayText(xml).filter(({ kind }) => kind === 'text')
  const sourceCode = childOf(scanIfWellFormed(withoutText(xml, strayText)), 'SourceCode')
  if (!sourceCode) return null
  const lists = listsIn(sourceCode)
  const namesByList = new Map(lists.map((list) => [list, namesAfterEdits(xml, list, edited)]))
  const edits = lists.flatMap((list) => rename(xml, list, namesByList.get(list)!))
  if (mayMove) {
    const found = [
      ...inDeclaration(xml, sourceCode),
      ...lists.flatMap((list) => inSources(xml, list, namesByList.get(list)!)),
      ...strayText.flatMap((text) => inMarkup(xml, sourceCode, text)),
    ]
    const moves = withFreeNames(xml, found, namesByList)
    const startOf = ({ place }: Move) => place.start
    const first = new Map(moves.toReversed().map((move) => [startOf(move), move]))
    const last = new Map(moves.map((move) => [startOf(move), move]))
    const eol = xml.includes('\r\n') ? '\r\n' : '\n'
    // The first indented tag is a child of the root.
    const step = /\n([ \t]+)</.exec(xml)?.[1] ?? '\t'
    for (const move of moves) {
      const isFirst = first.get(startOf(move)) === move
      const isLast = last.get(startOf(move)) === move
      edits.push(...editsFor(xml, move, { eol, step, isFirst, isLast }))
    }
  }
  if (edits.length === 0) return null
  // What is inserted at an offset comes before what is removed from there on. The sort is stable: methods that go to the
  // same place stay in order.
  return apply(
    xml,
    edits.toSorted((a, b) => a.start - b.start || a.end - b.end),
  )
}

/** Returns the names of the list's methods, with those that their edited code declares if these are free. */
function namesAfterEdits(xml: string, list: ElementSpan, edited: readonly TextRange[]): string[] {
  const oldNames = list.children.map((method) => nameOf(xml, method))
  const names = list.children.map((method, at) => {
    const ranges = edited.filter(({ start, end }) => start <= method.end && end >= method.start)
    const section = ranges.length > 0 ? codeIn(xml, method) : undefined
    if (!section || !ranges.some(({ start, end }) => start <= endOf(section) && end >= section.start))
      return oldNames[at]!
    return declaredName(section.code, oldNames[at]!)
  })
  const isTaken = (name: string, at: number) =>
    name !== oldNames[at] && names.some((other, otherAt) => otherAt !== at && sameName(other, name))
  // A method that keeps its old name can take that from another one.
  for (let at = names.findLastIndex(isTaken); at !== -1; at = names.findLastIndex(isTaken))
    names[at] = oldNames[at]!
  return names
}

function rename(xml: string, list: ElementSpan, names: string[]): Edit[] {
  return list.children.flatMap((method, at) => {
    const span = childOf(method, 'Name')
    if (!span || nameOf(xml, method) === names[at]) return []
    return { start: span.openEnd, end: contentEnd(xml, span), ...NOTHING, prefix: names[at]! }
  })
}

function inDeclaration(xml: string, sourceCode: ElementSpan): Move[] {
  const span = childOf(sourceCode, 'Declaration')
  const section = span && codeOf(xml, span)
  return section ? movesTo(endOfList(xml, sourceCode), section, findMethods(section.code)) : []
}

/** Finds all but one method of each `<Source>`. They are moved behind it. */
function inSources(xml: string, list: ElementSpan, names: string[]): Move[] {
  return list.children.flatMap((method, at) => {
    const section = codeIn(xml, method)
    if (!section) return []
    const place = { list, start: method.end, end: method.end, indent: indentBefore(xml, list) }
    if (isClassDeclaration(section.code))
      return hasMethodInClass(section.code) ? movesTo(place, section, findMethods(section.code)) : []
    if (!hasCodeAfterMethod(section.code)) return []
    const found = findMethodsWithoutClass(section.code)
    const own = found.find(({ name }) => sameName(name, names[at]!)) ?? found[0]
    return movesTo(
      place,
      section,
      found.filter((other) => other !== own),
    )
  })
}

/** Finds methods between elements. In a list, they stay behind the method above; others go to the end of the nearest. */
function inMarkup(xml: string, sourceCode: ElementSpan, { start, end }: StrayText): Move[] {
  const parent = parentOfList(sourceCode, start) ?? sourceCode
  const list = childOf(parent, 'Methods')
  const isInList = list && list.start < start && start < list.end
  const at = isInList && (childBefore(list, start)?.end ?? list.openEnd)
  const place = at ? { list, start: at, end: at, indent: indentBefore(xml, list!) } : endOfList(xml, parent)
  const from = xml.slice(0, start).trimEnd().length
  const code = xml.slice(from, end) + /\s*/.exec(xml.slice(end))![0]
  const section = { start: from, code, isMarkup: true }
  return code.includes(CDATA_END) ? [] : movesTo(place, section, findMethodsWithoutClass(code))
}

/** Returns the innermost element with a list of methods around the offset. */
function parentOfList(element: ElementSpan, offset: number): ElementSpan | undefined {
  const before = childBefore(element, offset)
  const inner = before && offset < before.end ? parentOfList(before, offset) : undefined
  return inner ?? (childOf(element, 'Methods') && element)
}

/** Returns the last child that starts before the offset. */
const childBefore = ({ children }: ElementSpan, offset: number) =>
  children[countBefore(children, offset, ({ start }) => start) - 1]

function endOfList(xml: string, parent: ElementSpan): Place | undefined {
  const list = childOf(parent, 'Methods')
  const declaration = childOf(parent, 'Declaration')
  const indent = indentBefore(xml, list ?? declaration ?? parent)
  if (!list) {
    const at = declaration?.end
    return at === undefined ? at : { list, start: at, end: at, indent, opening: 'own line' }
  }
  // An empty list is written anew.
  const isEmpty = list.selfClosed || xml.slice(list.openEnd, contentEnd(xml, list)).trim() === ''
  if (isEmpty) return { list, start: list.start, end: list.end, indent, opening: 'in place' }
  const at = list.children.at(-1)?.end ?? list.openEnd
  return { list, start: at, end: at, indent }
}

function movesTo(place: Place | undefined, section: Section, methods: FoundMethod[]): Move[] {
  const isConditional = /^[ \t]*#(?:if|endif)/im.test(section.code)
  return place && !isConditional ? methods.map((method) => ({ section, method, place })) : []
}

/** Leaves out the methods whose name another one has in that list, unless that one has no code. */
function withFreeNames(xml: string, moves: Move[], namesByList: ReadonlyMap<ElementSpan, string[]>): Move[] {
  const taken = new Map<ElementSpan | undefined, Map<string, ElementSpan | undefined>>()
  return moves.flatMap((move) => {
    const { list } = move.place
    const listed = list?.children.map(
      (method, at) => [namesByList.get(list)![at]!.toLowerCase(), method] as const,
    )
    const methods = taken.get(list) ?? new Map(listed)
    taken.set(list, methods)
    const name = move.method.name.toLowerCase()
    const emptied = methods.get(name)
    if (methods.has(name) && (!emptied || codeIn(xml, emptied)?.code.trim() !== '')) return []
    methods.set(name, undefined)
    return { ...move, emptied }
  })
}

interface Layout {
  eol: string
  /** The indentation of one level. */
  step: string
  /** Whether the method is the first or the last that is moved to its place. */
  isFirst: boolean
  isLast: boolean
}

/** Returns the edits that move a method. */
function editsFor(xml: string, move: Move, { eol, step, isFirst, isLast }: Layout): Edit[] {
  const { section, method, place, emptied } = move
  const { start, code } = section
  const { name, from, to } = method
  const { indent, opening } = place
  const line = (depth: number, text: string) => eol + indent + step.repeat(depth) + text
  const beforeList = opening === 'own line' ? eol + indent : ''
  const listStart = opening && isFirst ? `${beforeList}<Methods>` : ''
  // In a form, the code of a data source is indented by eight spaces, and that of its fields by twelve.
  const codeIndent = '    '.repeat(Math.max(1, Math.round(indent.length / step.length / 2)))
  const indentOfCode = section.isMarkup ? codeIndent : (indentAt(code, from) ?? codeIndent)
  const removed = emptied && { start: xml.slice(0, emptied.start).trimEnd().length, end: emptied.end }
  const isAtEnd = section.isMethod && code.slice(to).trim() === ''
  const below = { start: start + to, end: start + code.length }
  const gap = isAtEnd
    ? // The method above is saved as it was, so that changes of others don't conflict with it.
      { start: start + code.slice(0, from).trimEnd().length, end: below.end, ...NOTHING, prefix: eol + eol }
    : { ...gapLeftBy(section, method), ...NOTHING }
  return [
    ...(removed ? [{ ...removed, ...NOTHING }] : []),
    gap,
    {
      start: place.start,
      end: isLast ? place.end : place.start,
      prefix: `${listStart}${line(1, '<Method>')}${line(2, `<Name>${name}</Name>`)}${line(2, `<Source>${CDATA_START}`)}${eol}${indentOfCode}`,
      moved: [
        // A cursor that is still where the code was goes with it.
        ...(removed ? [{ ...removed, skipped: removed.end - removed.start, indent: '' }] : []),
        ...(section.isMarkup
          ? indentAsCode(section, method, codeIndent)
          : [{ start: start + from, end: start + to, ...UNCHANGED }]),
        // A cursor below the code stays there.
        ...(isAtEnd ? [{ ...below, skipped: below.end - below.start, indent: eol }] : []),
      ],
      suffix: `${isAtEnd ? eol : eol + eol}${CDATA_END}</Source>${line(1, '</Method>')}${opening && isLast ? line(0, '</Methods>') : ''}`,
    },
  ]
}

/** Replaces the indentation of a method between elements, which is theirs, by that of code. */
function indentAsCode({ start, code }: Section, { from, to }: FoundMethod, codeIndent: string): MovedText[] {
  const lines = code.slice(from, to).split(/(?<=\n)/)
  const indents = lines.map((line, at) => (at === 0 ? '' : /^[ \t]*/.exec(line)![0]))
  // While comments are typed, the editor indents the lines below "<summary>".
  const outer = indents.at(-1)!
  let end = start + from
  return lines.map((line, at) => {
    const indent = indents[at]!
    const inner = indent.startsWith(outer) ? indent.slice(outer.length).replaceAll('\t', '    ') : ''
    const range = { start: end, end: (end += line.length) }
    return at === 0
      ? { ...range, ...UNCHANGED }
      : { ...range, skipped: indent.length, indent: codeIndent + inner }
  })
}

const UNCHANGED = { skipped: 0, indent: '' }

/** Returns the lists of methods: the element's own, and in a form those of its data sources and controls. */
function listsIn(parent: ElementSpan): ElementSpan[] {
  return parent.children.flatMap((child) => (child.tag === 'Methods' ? [child] : listsIn(child)))
}

function nameOf(xml: string, method: ElementSpan): string {
  const name = childOf(method, 'Name')
  return name ? xml.slice(name.openEnd, contentEnd(xml, name)).trim() : ''
}

const endOf = ({ start, code }: Section) => start + code.length

function codeIn(xml: string, method: ElementSpan): Section | undefined {
  const source = childOf(method, 'Source')
  const section = source && codeOf(xml, source)
  return section && { ...section, isMethod: true }
}

function codeOf(xml: string, span: ElementSpan): Section | undefined {
  const opening = xml.indexOf(CDATA_START, span.openEnd)
  const end = xml.lastIndexOf(CDATA_END, contentEnd(xml, span))
  if (opening === -1 || opening > end) return undefined
  const start = opening + CDATA_START.length
  return { start, code: xml.slice(start, end).replaceAll(SPLIT, ' '.repeat(SPLIT.length)) }
}

const indentBefore = (xml: string, { start }: ElementSpan) =>
  spaceAtEnd(xml.slice(xml.lastIndexOf('\n', start) + 1, start))

/** The regular expression for it takes quadratic time in a long run of white space. */
const spaceAtEnd = (text: string) => text.slice(text.trimEnd().length)

const NOTHING = { prefix: '', moved: [], suffix: '' }

/** Replaces the ranges by spaces, because "&" and "<" in code aren't XML. */
function withoutText(xml: string, ranges: readonly TextRange[]): string {
  let text = ''
  for (const { start, end } of ranges) text += xml.slice(text.length, start) + ' '.repeat(end - start)
  return text + xml.slice(text.length)
}

const childOf = (parent: ElementSpan | undefined, name: string) =>
  parent?.children.find(({ tag }) => tag === name)

/** Returns the range to remove: the method with the white space above it. */
function gapLeftBy({ start, code, isMarkup }: Section, { from, to }: FoundMethod): TextRange {
  const before = spaceAtEnd(code.slice(0, from))
  // At the start of a CDATA section, the white space below it goes instead.
  if (before.length === from && !isMarkup)
    return { start: start + from, end: start + to + /^\s*/.exec(code.slice(to))![0].length }
  // What follows on the same line must not become part of a comment above.
  const keptBefore = /^[ \t]*\r?\n/.test(code.slice(to)) ? 0 : before.indexOf('\n') + 1
  return { start: start + from - before.length + keptBefore, end: start + to }
}

function apply(xml: string, edits: Edit[]) {
  let text = ''
  let end = 0
  /** The ranges of the old text that are moved, and those that stay, with their places in the new one. */
  const moved: (MovedText & { to: number })[] = []
  const kept: typeof moved = []
  const add = (range: MovedText, ranges: typeof moved) => {
    text += range.indent
    ranges.push({ ...range, to: text.length })
    text += xml.slice(range.start + range.skipped, range.end)
  }
  for (const edit of edits) {
    add({ start: end, end: edit.start, ...UNCHANGED }, kept)
    text += edit.prefix
    for (const range of edit.moved) add(range, moved)
    text += edit.suffix
    end = edit.end
  }
  add({ start: end, end: xml.length, ...UNCHANGED }, kept)
  return {
    xml: text,
    newOffset(offset: number) {
      const isIn = ({ start, end }: TextRange) => start <= offset && offset <= end
      // Where a method was, its own range comes before the text around it.
      const range = moved.find(isIn) ?? kept.findLast(isIn) ?? kept.findLast(({ start }) => start <= offset)!
      const before = Math.min(offset, range.end) - range.start - range.skipped
      return range.to + Math.max(0, before)
    },
  }
}
