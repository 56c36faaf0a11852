import { childOrder, childPlace, generalOrder, type PlacedChild } from './child-order'
import {
  ATTRIBUTE,
  isChildTag,
  isNode,
  readElement,
  readOwnPart,
  textOf,
  withLineFeeds,
  type XmlNode,
  type XmlValue,
} from './object-tree'
import { type ElementSpan, groupByTag, scanDocument, XmlError } from './scan-xml'
import {
  holdsElements,
  isNamespaceDeclaration,
  isSameOwnContent,
  isSameValue,
  type Layout,
  lineStart,
  readContent,
  rootOf,
  type SiblingGroup,
  typeOf,
  updateStartTag,
  writeElement,
} from './write-xml'

/**
 * The stored text with just the edits that make it say what the tree says; the stored text itself when
 * nothing differs. Null when that can't be: the text doesn't parse, or its root is another element.
 * A partial tree knows only some texts: attributes, and children of tags that it lacks, stay as stored.
 */
export function spliceDocument(stored: string, tree: XmlNode, isPartial = false): string | null {
  const next = rootOf(tree)
  if (!next) return null
  try {
    const [root, ...others] = scanDocument(stored)
    if (root!.tag !== next.tag || others.length > 0) return null
    return applyEdits(stored, editElement({ text: stored, root: root!, isPartial }, root!, next.value))
  } catch (error) {
    if (error instanceof XmlError) return null
    throw error
  }
}

interface Source {
  text: string
  root: ElementSpan
  isPartial: boolean
  style?: Omit<Layout, 'indent'>
}

/** Puts `text` where the characters from `start` to `end` stand. Lists of edits go in the order of the text. */
interface Edit {
  start: number
  end: number
  text: string
}

function applyEdits(text: string, edits: Edit[], from = 0, to = text.length): string {
  let result = ''
  let at = from
  for (const edit of edits) {
    result += text.slice(at, edit.start) + edit.text
    at = edit.end
  }
  return result + text.slice(at, to)
}

function editElement(source: Source, span: ElementSpan, value: XmlValue): Edit[] {
  const { text } = source
  if (span.children.length === 0 && isUnchanged(source, span, value)) return []
  const next = readContent(value)
  if (span.children.length === 0 || next.children.length === 0) return [replaceElement(source, span, value)]

  const edits = editChildren(source, span, value, next.children)
  if (source.isPartial && edits) return edits
  const stored = readContent(readOwnPart(text, span))
  // The tree holds children by tag and can't tell how those of several tags, or text and children, were mingled.
  const isMingled = stored.text !== next.text || (edits?.length !== 0 && !isGrouped(span.children))
  if (!edits || isMingled) return [replaceElement(source, span, value)]

  // Trees made from scratch don't have all attributes, so one that only the text has stays with its element;
  // but not when another element takes that one's place.
  const attributes = new Map(stored.attributes)
  const hasOthers =
    attributes.size > next.attributes.length &&
    span !== source.root &&
    nameOfSpan(text, span) !== nameOf(value)
  if (hasOthers || next.attributes.some(([name, written]) => attributes.get(name) !== written)) {
    const startTag = text.slice(span.start, span.openEnd - 1)
    const updated = updateStartTag(startTag, next.attributes, layoutAt(source, span), hasOthers)
    edits.unshift({ start: span.start, end: span.openEnd, text: `${updated}>` })
  }
  return edits
}

/**
 * A quick look, since one edit leaves nearly everything as it is. It goes by the order of the tree's keys, and
 * may therefore miss that an element is the same.
 */
function isUnchanged(source: Source, span: ElementSpan, value: XmlValue): boolean {
  const { text, isPartial } = source
  const { children } = span
  if (children.length === 0) {
    const stored = readElement(text, span)
    const hasSameText = isPartial && !holdsElements(value) && textOf(stored) === withLineFeeds(textOf(value))
    return hasSameText || isSameValue(stored, value)
  }
  if (!isNode(value)) return false
  let next = 0
  const isNext = (tag: string, child: XmlValue | undefined) => {
    const stored = children[next++]
    return stored?.tag === tag && child !== undefined && isUnchanged(source, stored, child)
  }
  const own = readOwnPart(text, span)
  let hasOwnPart = Object.keys(own).length > 0
  for (const key of Object.keys(value)) {
    const child = value[key]
    if (!isChildTag(key)) hasOwnPart = true
    else if (!(Array.isArray(child) ? child.every((item) => isNext(key, item)) : isNext(key, child)))
      return false
  }
  if (next !== children.length) return false
  return !hasOwnPart || isSameOwnContent(readContent(own), readContent(value))
}

function replaceElement(source: Source, span: ElementSpan, value: XmlValue): Edit {
  const layout = layoutAt(source, span)
  const [child] = span.children
  if (child && layoutAt(source, child).indent === undefined) layout.indent = undefined
  const stored = source.text.slice(span.start, span.openEnd - (span.selfClosed ? 2 : 1)).trimEnd()
  const startTag = source.isPartial
    ? stored
    : updateStartTag(stored, readContent(value).attributes, layout, true)
  return { start: span.start, end: span.end, text: writeElement(span.tag, value, layout, startTag) }
}

/** A stored element that goes on in the new tree; one that isn't in place has to move. */
interface Match {
  span: ElementSpan
  edits: Edit[]
  isInPlace: boolean
}

/** The values of one tag, each with the stored element that it goes on from. */
interface MatchedGroup extends SiblingGroup {
  matches: (Match | undefined)[]
}

/** Undefined when no stored child stays, so that nothing shows where and how to write the new ones. */
function editChildren(
  source: Source,
  parent: ElementSpan,
  value: XmlValue,
  groups: SiblingGroup[],
): Edit[] | undefined {
  const stored = groupByTag(parent.children)
  const matched = groups.map(({ tag, values }): MatchedGroup => {
    return { tag, values, matches: matchSiblings(source, stored.get(tag) ?? [], values) }
  })
  const kept = new Map<ElementSpan, Edit[]>()
  let isRowComplete = true
  for (const match of matched.flatMap(({ matches }) => matches)) {
    if (match?.isInPlace) kept.set(match.span, match.edits)
    else isRowComplete = false
  }
  if (source.isPartial) {
    for (const [tag, spans] of stored) {
      if (!groups.some((group) => group.tag === tag)) for (const span of spans) kept.set(span, [])
    }
  }
  if (kept.size === 0) return undefined

  const row = parent.children.filter((child) => kept.has(child))
  const additions = isRowComplete ? undefined : placeAdditions(source, parent, value, matched, row)
  const edits: Edit[] = []
  const insert = (at: number, text: string | undefined) => {
    if (text !== undefined) edits.push({ start: at, end: at, text })
  }
  for (const child of parent.children) {
    if (child === row[0]) insert(child.start, additions?.get(undefined))
    for (const edit of kept.get(child) ?? [removeElement(source.text, child)]) edits.push(edit)
    insert(child.end, additions?.get(child))
  }
  return edits
}

/** The text to put behind each child of the stored row; the one for `undefined` comes before all of them. */
function placeAdditions(
  source: Source,
  parent: ElementSpan,
  value: XmlValue,
  groups: MatchedGroup[],
  row: ElementSpan[],
): Map<ElementSpan | undefined, string> {
  const layout = layoutAt(source, row[0]!)
  const order =
    childOrder(parent.tag, typeOf(value)) ?? (parent.tag.startsWith('Ax') ? generalOrder : undefined)
  // The stored elements of each tag, with the new ones among them as text.
  const runs = [...groupByTag(row)].map(([tag, spans]): PlacedChild & { items: (ElementSpan | string)[] } => {
    return { tag, holdsElements: spans.some(({ children }) => children.length > 0), items: spans }
  })
  for (const [position, { tag, values, matches }] of groups.entries()) {
    if (matches.every((match) => match?.isInPlace)) continue
    const items = matches.map((match, index) => {
      if (match?.isInPlace) return match.span
      return match
        ? applyEdits(source.text, match.edits, match.span.start, match.span.end)
        : writeElement(tag, values[index]!, layout)
    })
    const present = runs.find((run) => run.tag === tag)
    if (present) {
      present.items = items
      continue
    }
    const run = { tag, holdsElements: values.some(holdsElements), items }
    const previousTag = groups[position - 1]?.tag
    const place = order ? childPlace(order, runs, run) : runs.findIndex(({ tag }) => tag === previousTag) + 1
    runs.splice(place, 0, run)
  }

  const separator = lineStart(layout)
  const additions = new Map<ElementSpan | undefined, string>()
  let anchor: ElementSpan | undefined
  for (const item of runs.flatMap(({ items }) => items)) {
    if (typeof item !== 'string') anchor = item
    else additions.set(anchor, (additions.get(anchor) ?? '') + (anchor ? separator + item : item + separator))
  }
  return additions
}

/** Takes the element's lines along when nothing else stands on them. */
function removeElement(text: string, { start, end }: ElementSpan): Edit {
  const indent = lineIndent(text, start)
  const lineFeed = indent === undefined ? -1 : text.indexOf('\n', end)
  return lineFeed >= 0 && text.slice(end, lineFeed).trim() === ''
    ? { start: start - indent!.length, end: lineFeed + 1, text: '' }
    : { start, end, text: '' }
}

/**
 * Finds the stored element for each value of one tag: by name first, so that removing one field leaves the
 * next ones alone, the rest by position between those found.
 */
function matchSiblings(source: Source, spans: ElementSpan[], values: XmlValue[]): (Match | undefined)[] {
  const matches: (Match | undefined)[] = values.map(() => undefined)
  const match = (index: number, span: ElementSpan, isInPlace = true) => {
    matches[index] = { span, edits: editElement(source, span, values[index]!), isInPlace }
  }
  if (spans.length === 1 && values.length === 1) {
    match(0, spans[0]!)
    return matches
  }

  // Most edits touch one spot of a long row, so what is the same before and behind it is quickly dealt with.
  const keep = (span: ElementSpan | undefined, index: number) => {
    if (!span || !isUnchanged(source, span, values[index]!)) return false
    matches[index] = { span, edits: [], isInPlace: true }
    return true
  }
  let from = 0
  while (from < values.length && keep(spans[from], from)) from++
  const longer = spans.length - values.length
  let to = values.length
  while (to > from && to + longer > from && keep(spans[to + longer - 1], to - 1)) to--

  const free = new Set(spans.slice(from, to + longer))
  const positions = indexNames([...free].map((span) => nameOfSpan(source.text, span)))
  const nextPositions = indexNames(values.slice(from, to).map(nameOf))
  let last = -1
  for (const [name, index] of (positions && nextPositions) ?? []) {
    const position = positions!.get(name)
    if (position === undefined) continue
    const span = spans[from + position]!
    match(from + index, span, position > last)
    free.delete(span)
    last = Math.max(last, position)
  }

  let spanFrom = from
  let unmatched: number[] = []
  for (let index = from; index <= to; index++) {
    const found = index < to ? matches[index] : undefined
    if (index < to && !found) unmatched.push(index)
    if (index < to && !found?.isInPlace) continue
    const spanTo = found ? spans.indexOf(found.span, spanFrom) : to + longer
    const rest = spans.slice(spanFrom, spanTo).filter((span) => free.has(span))
    for (const [position, span] of rest.slice(0, unmatched.length).entries())
      match(unmatched[position]!, span)
    unmatched = []
    spanFrom = spanTo + 1
  }
  return matches
}

/** The position of each name, or undefined when one occurs twice. Elements without a name are left out. */
function indexNames(names: string[]): Map<string, number> | undefined {
  const positions = new Map<string, number>()
  for (const [position, name] of names.entries()) {
    if (positions.has(name)) return undefined
    if (name) positions.set(name, position)
  }
  return positions
}

function nameOfSpan(text: string, span: ElementSpan): string {
  const name = span.children.find(({ tag }) => tag === 'Name')
  return name ? textOf(readElement(text, name)) : ''
}

function nameOf(value: XmlValue): string {
  return isNode(value) ? textOf(value.Name) : ''
}

function isGrouped(spans: ElementSpan[]): boolean {
  const runs = spans.filter((span, index) => span.tag !== spans[index - 1]?.tag)
  return runs.length === new Set(runs.map(({ tag }) => tag)).size
}

function layoutAt(source: Source, span: ElementSpan): Layout {
  const { text, root } = source
  source.style ??= readStyle(text, root)
  const unit = indentUnit(text, span) ?? source.style.unit
  return { ...source.style, unit, indent: lineIndent(text, span.start) }
}

function readStyle(text: string, root: ElementSpan): Omit<Layout, 'indent'> {
  const unit = indentUnit(text, root) ?? '\t'
  let attributeLines: boolean | undefined
  return {
    newline: text.includes('\r\n') ? '\r\n' : '\n',
    unit,
    // Where no element shows it: files indented with tabs are the platform's, and those have such lines.
    hasAttributeLines: () => (attributeLines ??= findAttributeLines(text, root) ?? unit === '\t'),
  }
}

/** What the first child's line is indented more than the element's own. */
function indentUnit(text: string, { start, children }: ElementSpan): string | undefined {
  const indent = lineIndent(text, start)
  const inner = children[0] && lineIndent(text, children[0].start)
  return indent !== undefined && inner?.startsWith(indent)
    ? inner.slice(indent.length) || undefined
    : undefined
}

/** The white space before an element that begins its line; undefined for any other element. */
function lineIndent(text: string, start: number): string | undefined {
  let from = start
  while (text[from - 1] === '\t' || text[from - 1] === ' ') from--
  const before = text[from - 1] ?? '\n'
  return before === '\n' || before === '\uFEFF' ? text.slice(from, start) : undefined
}

/** Whether the first attribute that is no namespace declaration stands on a line of its own. */
function findAttributeLines(text: string, span: ElementSpan): boolean | undefined {
  if (span.openEnd - span.start > `<${span.tag} />`.length) {
    for (const [, space, name] of text.slice(span.start, span.openEnd).matchAll(ATTRIBUTE)) {
      if (!isNamespaceDeclaration(name!)) return space!.includes('\n')
    }
  }
  for (const child of span.children) {
    const found = findAttributeLines(text, child)
    if (found !== undefined) return found
  }
  return undefined
}
