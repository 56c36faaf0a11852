// Unlike `scanXml`, this scanner keeps the positions of attribute values and tolerates attributes without one.
import {
  EQUALS,
  GREATER,
  SLASH,
  SPACE,
  skipCloseTag,
  skipMarkup,
  skipWhitespace,
  XmlError,
} from '../../scan-xml'
import { decodeEntities } from './decode-entities'

/** An element of a report definition (RDL). */
export interface RdlNode {
  tag: string
  attributes: ReadonlyMap<string, string>
  children: RdlNode[]
  /** It holds a comment, CDATA, a processing instruction, a declaration, or both elements and text. */
  opaque: boolean
  /** The content of a leaf that isn't opaque, including white space. */
  text?: string
}

/** The offsets of an element in the decoded definition. */
export interface RdlNodeRange {
  start: number
  /** Just after the start tag. */
  openEnd: number
  end: number
  selfClosed: boolean
  /** The content of a leaf. For other elements both offsets equal `openEnd`. */
  textStart: number
  textEnd: number
  /** The spans between the quotes of the attribute values. */
  attrs: readonly AttributeSpan[]
}

interface AttributeSpan {
  name: string
  valueStart: number
  valueEnd: number
}

export interface ScannedRdl {
  root: RdlNode
  ranges: Map<RdlNode, RdlNodeRange>
  /** The text before the root element. */
  preamble: string
}

interface ScannedElement {
  node: RdlNode
  range: RdlNodeRange
  hasText: boolean
}

/** Shared, because most elements have no attributes and a definition has tens of thousands of elements. */
export const NO_ATTRIBUTES: ReadonlyMap<string, string> = new Map()
const NO_SPANS: readonly AttributeSpan[] = []

/** Scans a report definition, or throws an `XmlError`. Anything after the root element is ignored. */
export function scanRdl(text: string): ScannedRdl {
  const rootStart = skipPreamble(text)
  const root = scanStartTag(text, rootStart)
  const ranges = new Map([[root.node, root.range]])
  const open = root.range.selfClosed ? [] : [root]
  let at = root.range.openEnd
  for (let parent = open.at(-1); parent; parent = open.at(-1)) {
    const markup = text.indexOf('<', at)
    if (markup < 0) throw new XmlError(`unclosed element <${parent.node.tag}>`, text, parent.range.start)
    parent.hasText ||= skipWhitespace(text, at) < markup
    if (text[markup + 1] === '/') {
      at = closeElement(text, markup, parent)
      open.pop()
    } else if (isSpecialMarkup(text, markup)) {
      at = skipMarkup(text, markup)
      parent.node.opaque = true
    } else {
      const child = scanStartTag(text, markup)
      parent.node.children.push(child.node)
      ranges.set(child.node, child.range)
      if (!child.range.selfClosed) open.push(child)
      at = child.range.openEnd
    }
  }
  return { root: root.node, ranges, preamble: text.slice(0, rootStart) }
}

function skipPreamble(text: string): number {
  let at = skipWhitespace(text, 0)
  while (text[at] === '<' && isSpecialMarkup(text, at)) at = skipWhitespace(text, skipMarkup(text, at))
  if (text[at] !== '<') throw new XmlError('no root element in RDL text', text, at)
  return at
}

function isSpecialMarkup(text: string, at: number): boolean {
  return text[at + 1] === '!' || text[at + 1] === '?'
}

/** Completes an element at its close tag and returns the offset after that tag. */
function closeElement(text: string, closeTag: number, { node, range, hasText }: ScannedElement): number {
  range.end = skipCloseTag(text, closeTag, node.tag)
  if (node.children.length > 0) {
    node.opaque ||= hasText
    // The copy drops the spare capacity that `push` reserves, which is most of a short list's memory.
    node.children = node.children.slice()
  } else {
    range.textEnd = closeTag
    if (!node.opaque) node.text = decodeEntities(text.slice(range.textStart, closeTag))
  }
  return range.end
}

function scanStartTag(text: string, start: number): ScannedElement {
  let at = skipName(text, start + 1)
  const tag = text.slice(start + 1, at)
  if (tag === '') throw new XmlError('empty tag name', text, start)
  let attributes: Map<string, string> | undefined
  let spans: AttributeSpan[] | undefined
  for (at = skipWhitespace(text, at); text[at] !== '>' && text[at] !== '/'; at = skipWhitespace(text, at)) {
    if (at >= text.length) throw new XmlError(`unterminated start tag <${tag}>`, text, start)
    attributes ??= new Map()
    spans ??= []
    at = scanAttribute(text, at, attributes, spans)
  }
  const selfClosed = text[at] === '/'
  if (selfClosed && text[++at] !== '>') throw new XmlError(`unexpected "/" in <${tag}>`, text, at)
  const openEnd = at + 1
  const node: RdlNode = { tag, attributes: attributes ?? NO_ATTRIBUTES, children: [], opaque: false }
  if (selfClosed) node.text = ''
  const attrs = spans ?? NO_SPANS
  const range = { start, openEnd, end: openEnd, selfClosed, textStart: openEnd, textEnd: openEnd, attrs }
  return { node, range, hasText: false }
}

/** Records an attribute unless its name has already occurred, and returns the offset after it. */
function scanAttribute(
  text: string,
  start: number,
  attributes: Map<string, string>,
  attrs: AttributeSpan[],
): number {
  const nameEnd = skipName(text, start, EQUALS)
  const name = text.slice(start, nameEnd)
  const equals = skipWhitespace(text, nameEnd)
  if (text[equals] !== '=') {
    if (!attributes.has(name)) attributes.set(name, '')
    return equals
  }
  const quoteAt = skipWhitespace(text, equals + 1)
  const quote = text[quoteAt]
  if (quote !== '"' && quote !== "'") return quoteAt
  const valueStart = quoteAt + 1
  const valueEnd = text.indexOf(quote, valueStart)
  if (valueEnd < 0) throw new XmlError('unterminated attribute value', text, quoteAt)
  if (!attributes.has(name)) {
    attributes.set(name, decodeEntities(text.slice(valueStart, valueEnd)))
    attrs.push({ name, valueStart, valueEnd })
  }
  return valueEnd + 1
}

function skipName(text: string, at: number, terminator = GREATER): number {
  let code = text.charCodeAt(at)
  while (code > SPACE && code !== SLASH && code !== GREATER && code !== terminator)
    code = text.charCodeAt(++at)
  return at
}
