import { childOrder, childPlace, generalOrder, type PlacedChild } from './child-order'
import { ATTRIBUTE, isNode, readElement, textOf, type XmlNode, type XmlValue } from './object-tree'
import { type ElementSpan, groupByTag, scanDocument, XmlError } from './scan-xml'
import {
  holdsElements,
  isNamespaceDeclaration,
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

/** A document's text, with the span and the value of its root element. */
export interface StoredDocument {
  text: string
  root: StoredElement
  style?: Omit<Layout, 'indent'>
}

interface StoredElement {
  span: ElementSpan
  value: XmlValue
}

/**
 * Returns null if the text isn't a well-formed document with one root element. A caller that still has the text's
 * unmodified tree can pass it, which avoids building it again.
 */
export function readStored(text: string, tree?: XmlNode): StoredDocument | null {
  try {
    const [span, ...others] = scanDocument(text)
    if (others.length > 0) return null
    return { text, root: { span: span!, value: tree?.[span!.tag] ?? readElement(text, span!) } }
  } catch (error) {
    if (error instanceof XmlError) return null
    throw error
  }
}

/**
 * Returns the stored text with the minimal edits that make it match the tree (unchanged if nothing differs).
 * Returns null if the text doesn't parse or has a different root element.
 */
export function spliceDocument(storedText: string, tree: XmlNode, storedTree?: XmlNode): string | null {
  const stored = readStored(storedText, storedTree)
  return stored && spliceStored(stored, tree)
}

/** Like `spliceDocument`, for a parsed document. Subtrees shared with the stored tree are compared by identity. */
export function spliceStored(stored: StoredDocument, tree: XmlNode): string | null {
  const next = rootOf(tree)
  if (next?.tag !== stored.root.span.tag) return null
  return applyEdits(stored.text, editElement(stored, stored.root, next.value))
}

/** Replaces the range from `start` to `end` with `text`. Lists of edits are in document order. */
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

function editElement(source: StoredDocument, element: StoredElement, value: XmlValue): Edit[] {
  const { span } = element
  if (span.children.length === 0 && isSameValue(element.value, value)) return []
  const stored = readContent(element.value)
  const next = readContent(value)
  const edits =
    stored.children.length > 0 && next.children.length > 0
      ? editChildren(source, span, stored.children, value, next.children)
      : undefined
  // The tree groups children by tag, so it can't represent interleaved tags or mixed content.
  const isInterleaved = stored.text !== next.text || (edits?.length !== 0 && !isGrouped(span.children))
  if (!edits || isInterleaved) return [replaceElement(source, span, value)]

  // Trees built from scratch lack some attributes, so an attribute that only the stored text has is kept,
  // unless an element with another name or type replaces the stored one.
  const attributes = new Map(stored.attributes)
  const dropsAttributes =
    attributes.size > next.attributes.length &&
    element !== source.root &&
    identityOf(element.value) !== identityOf(value)
  if (dropsAttributes || next.attributes.some(([name, written]) => attributes.get(name) !== written)) {
    const startTag = source.text.slice(span.start, span.openEnd - 1)
    const updated = updateStartTag(startTag, next.attributes, layoutAt(source, span), dropsAttributes)
    edits.unshift({ start: span.start, end: span.openEnd, text: `${updated}>` })
  }
  return edits
}

function replaceElement(source: StoredDocument, span: ElementSpan, value: XmlValue): Edit {
  const layout = layoutAt(source, span)
  const [child] = span.children
  if (child && layoutAt(source, child).indent === undefined) layout.indent = undefined
  const stored = source.text.slice(span.start, span.openEnd - (span.selfClosed ? 2 : 1)).trimEnd()
  const startTag = updateStartTag(stored, readContent(value).attributes, layout, true)
  return { start: span.start, end: span.end, text: writeElement(span.tag, value, layout, startTag) }
}

/** A stored element that also exists in the new tree. It has to be moved unless `isInPlace`. */
interface Match {
  span: ElementSpan
  edits: Edit[]
  isInPlace: boolean
}

/** The values of one tag, each with its matching stored element. */
interface MatchedGroup extends SiblingGroup {
  matches: (Match | undefined)[]
}

/** Returns undefined if no stored child is kept, because there is then no anchor or layout for the new ones. */
function editChildren(
  source: StoredDocument,
  parent: ElementSpan,
  storedGroups: SiblingGroup[],
  value: XmlValue,
  groups: SiblingGroup[],
): Edit[] | undefined {
  const spans = groupByTag(parent.children)
  const stored = new Map(
    storedGroups.map(({ tag, values }) => [
      tag,
      values.map((value, index) => ({ span: spans.get(tag)![index]!, value })),
    ]),
  )
  const matched = groups.map(({ tag, values }): MatchedGroup => {
    return { tag, values, matches: matchSiblings(source, stored.get(tag) ?? [], values) }
  })
  const kept = new Map<ElementSpan, Edit[]>()
  let isAllKept = true
  for (const match of matched.flatMap(({ matches }) => matches)) {
    if (match?.isInPlace) kept.set(match.span, match.edits)
    else isAllKept = false
  }
  if (kept.size === 0) return undefined

  const keptChildren = parent.children.filter((child) => kept.has(child))
  const additions = isAllKept ? undefined : placeAdditions(source, parent, value, matched, keptChildren)
  const edits: Edit[] = []
  const insert = (at: number, text: string | undefined) => {
    if (text !== undefined) edits.push({ start: at, end: at, text })
  }
  for (const child of parent.children) {
    if (child === keptChildren[0]) insert(child.start, additions?.get(undefined))
    for (const edit of kept.get(child) ?? [removeElement(source.text, child)]) edits.push(edit)
    insert(child.end, additions?.get(child))
  }
  return edits
}

/** Returns the text to insert after each kept child. The text under the key `undefined` goes before the first. */
function placeAdditions(
  source: StoredDocument,
  parent: ElementSpan,
  value: XmlValue,
  groups: MatchedGroup[],
  keptChildren: ElementSpan[],
): Map<ElementSpan | undefined, string> {
  const layout = layoutAt(source, keptChildren[0]!)
  const order =
    childOrder(parent.tag, typeOf(value)) ?? (parent.tag.startsWith('Ax') ? generalOrder : undefined)
  // The stored elements of each tag, with the new ones among them as text.
  const runs = [...groupByTag(keptChildren)].map(
    ([tag, spans]): PlacedChild & { items: (ElementSpan | string)[] } => {
      return { tag, holdsElements: spans.some(({ children }) => children.length > 0), items: spans }
    },
  )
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

/** Also removes the element's lines if there is nothing else on them. */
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
function matchSiblings(
  source: StoredDocument,
  stored: StoredElement[],
  values: XmlValue[],
): (Match | undefined)[] {
  // Most edits change one spot in a long list, so the common prefix and suffix are skipped first.
  const isLone = stored.length === 1 && values.length === 1
  const isSame = (position: number, index: number) =>
    !isLone && isSameValue(stored[position]!.value, values[index]!)
  const longer = stored.length - values.length
  let from = 0
  let to = values.length
  while (from < Math.min(to, to + longer) && isSame(from, from)) from++
  while (Math.min(to, to + longer) > from && isSame(to + longer - 1, to - 1)) to--

  const positions = values.map((_, index) =>
    index < from ? index : index >= to ? index + longer : undefined,
  )

  const storedNames = indexNames(stored.slice(from, to + longer).map(({ value }) => nameOf(value)))
  const names = indexNames(values.slice(from, to).map(nameOf))
  const taken = new Set<number>()
  const moved = new Set<number>()
  let last = from
  for (const [name, index] of (storedNames && names) ?? []) {
    const found = storedNames!.get(name)
    if (found === undefined) continue
    const position = from + found
    positions[from + index] = position
    taken.add(position)
    if (position < last) moved.add(position)
    else last = position
  }

  let next = from
  for (let index = from; index < to; index++) {
    const position = positions[index]
    while (moved.has(next)) next++
    if (position !== undefined) next = Math.max(next, position + 1)
    else if (next < to + longer && !taken.has(next)) positions[index] = next++
  }
  return positions.map((position, index) => {
    if (position === undefined) return undefined
    const element = stored[position]!
    const edits = index < from || index >= to ? [] : editElement(source, element, values[index]!)
    return { span: element.span, edits, isInPlace: !moved.has(position) }
  })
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

function nameOf(value: XmlValue): string {
  return isNode(value) ? textOf(value.Name) : ''
}

function identityOf(value: XmlValue): string {
  return isNode(value) ? `${nameOf(value)} ${textOf(value.Type)}` : ''
}

function isGrouped(spans: ElementSpan[]): boolean {
  const runs = spans.filter((span, index) => span.tag !== spans[index - 1]?.tag)
  return runs.length === new Set(runs.map(({ tag }) => tag)).size
}

function layoutAt(source: StoredDocument, span: ElementSpan): Layout {
  const { text, root } = source
  source.style ??= readStyle(text, root.span)
  const unit = indentUnit(text, span) ?? source.style.unit
  return { ...source.style, unit, indent: lineIndent(text, span.start) }
}

function readStyle(text: string, root: ElementSpan): Omit<Layout, 'indent'> {
  const unit = indentUnit(text, root) ?? '\t'
  let attributeLines: boolean | undefined
  return {
    // Source code can have other line ends than the markup, so the line of the root's end tag decides.
    newline: text[text.lastIndexOf('\n', root.end - 1) - 1] === '\r' ? '\r\n' : '\n',
    unit,
    // If the file has no example, a tab-indented file follows the platform's style: attributes on their own lines.
    hasAttributeLines: () => (attributeLines ??= findAttributeLines(text, root) ?? unit === '\t'),
  }
}

/** Returns the extra indentation of the first child relative to the element. */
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

/** Whether the first attribute that isn't a namespace declaration is on a line of its own. */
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
