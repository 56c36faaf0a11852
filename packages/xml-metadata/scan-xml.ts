/** The location of an element in XML text, as character offsets. */
export interface ElementSpan {
  /** As written, prefix included. */
  tag: string
  /** The element's "<". */
  start: number
  /** Just after the start tag's ">". */
  openEnd: number
  /** Just after the element's last ">". */
  end: number
  selfClosed: boolean
  children: ElementSpan[]
}

/** XML text that cannot be read. `place` is the line and column, formatted for display. */
export class XmlError extends Error {
  override name = 'XmlError'
  readonly place: string

  constructor(message: string, text: string, offset: number) {
    super(message)
    this.place = describePosition(text, offset)
  }
}

/** The line and column of an offset, formatted for display. */
export function describePosition(text: string, offset: number): string {
  const before = text.slice(0, offset)
  const lineStart = before.lastIndexOf('\n') + 1
  return `line ${before.split('\n').length}, column ${offset - lineStart + 1}`
}

/** The text's root element with its descendants. Anything after the root is ignored. */
export function scanXml(text: string): ElementSpan {
  for (let at = skipWhitespace(text, 0); ; at = skipWhitespace(text, at)) {
    if (text[at] !== '<') throw new XmlError('no root element', text, at)
    if (text[at + 1] !== '?' && text[at + 1] !== '!') return scanElement(text, at)
    at = skipMarkup(text, at)
  }
}

/** Like `scanXml`, but returns undefined for malformed text, which a file can have while it is edited. */
export function scanIfWellFormed(text: string): ElementSpan | undefined {
  try {
    return scanXml(text)
  } catch (error) {
    if (error instanceof XmlError) return undefined
    throw error
  }
}

/**
 * The top-level elements of a whole document; a well-formed one has a single one.
 * Document type declarations are refused: entities declared there can grow without bound.
 */
export function scanDocument(text: string): ElementSpan[] {
  const elements: ElementSpan[] = []
  for (let at = skipWhitespace(text, 0); at < text.length; at = skipWhitespace(text, at)) {
    if (text[at] !== '<') {
      throw new XmlError(elements.length > 0 ? 'text after the root element' : 'no root element', text, at)
    }
    if (text[at + 1] === '?') at = skipMarkup(text, at)
    else if (text[at + 1] === '!') at = skipMarkup(text, at, refuseDeclaration)
    else {
      const element = scanElement(text, at, refuseDeclaration)
      elements.push(element)
      at = element.end
    }
  }
  if (elements.length === 0) throw new XmlError('no root element', text, text.length)
  return elements
}

/** Returns the offset of the close tag of an element that isn't self-closed. */
export function contentEnd(text: string, { tag, end }: ElementSpan): number {
  const usual = end - tag.length - '</>'.length
  return text.charCodeAt(usual) === LESS ? usual : text.lastIndexOf('<', end - 1)
}

export function groupByTag(spans: ElementSpan[]): Map<string, ElementSpan[]> {
  const groups = new Map<string, ElementSpan[]>()
  for (const span of spans) {
    const group = groups.get(span.tag)
    if (group) group.push(span)
    else groups.set(span.tag, [span])
  }
  return groups
}

/** The end of the white space at `at`; a byte-order mark at the start of the text counts as such. */
export function skipWhitespace(text: string, at: number): number {
  if (at === 0 && text.charCodeAt(0) === BYTE_ORDER_MARK) at = 1
  while (text.charCodeAt(at) <= SPACE) at++
  return at
}

const BYTE_ORDER_MARK = 0xfeff
export const SPACE = 0x20 // the other XML white space characters have lower codes
export const SLASH = 0x2f
const LESS = 0x3c
export const GREATER = 0x3e
export const EQUALS = 0x3d
const QUESTION = 0x3f
const EXCLAMATION = 0x21

// Real elements stay below 100. The limit keeps the recursive tree walks from overflowing the stack.
const MAX_DEPTH = 300

type OnDeclaration = (text: string, at: number) => void

function refuseDeclaration(text: string, at: number) {
  throw new XmlError('document type declarations are not accepted', text, at)
}

function scanElement(text: string, from: number, onDeclaration?: OnDeclaration): ElementSpan {
  const open: ElementSpan[] = []
  let parent: ElementSpan | undefined
  let at = from
  for (;;) {
    const mark = text.charCodeAt(at + 1)
    if (parent && mark === SLASH) {
      at = parent.end = skipCloseTag(text, at, parent.tag)
      open.pop()
      const outer = open[open.length - 1]
      if (!outer) return parent
      parent = outer
    } else if (mark === EXCLAMATION || mark === QUESTION) {
      at = skipMarkup(text, at, onDeclaration)
    } else {
      const element = scanStartTag(text, at)
      parent?.children.push(element)
      at = element.openEnd
      if (!element.selfClosed) {
        if (open.push(element) > MAX_DEPTH)
          throw new XmlError('elements nested too deep', text, element.start)
        parent = element
      } else if (!parent) return element
    }
    at = text.indexOf('<', at)
    if (at < 0) throw new XmlError(`unclosed element <${parent!.tag}>`, text, parent!.start)
  }
}

function scanStartTag(text: string, start: number): ElementSpan {
  let at = start + 1
  let code = text.charCodeAt(at)
  while (code > SPACE && code !== SLASH && code !== GREATER) code = text.charCodeAt(++at)
  if (at === start + 1) throw new XmlError('empty tag name', text, start)
  const tag = text.slice(start + 1, at)
  for (;;) {
    while (code <= SPACE) code = text.charCodeAt(++at)
    if (code === GREATER) {
      return { tag, start, openEnd: at + 1, end: at + 1, selfClosed: false, children: [] }
    }
    if (code === SLASH) {
      if (text.charCodeAt(at + 1) !== GREATER) throw new XmlError(`unexpected "/" in <${tag}>`, text, at)
      return { tag, start, openEnd: at + 2, end: at + 2, selfClosed: true, children: [] }
    }
    at = skipAttribute(text, at, tag, start)
    code = text.charCodeAt(at)
  }
}

function skipAttribute(text: string, from: number, tag: string, tagStart: number): number {
  let at = from
  let code = text.charCodeAt(at)
  while (code > SPACE && code !== EQUALS && code !== SLASH && code !== GREATER) code = text.charCodeAt(++at)
  while (code <= SPACE) code = text.charCodeAt(++at)
  if (Number.isNaN(code)) throw new XmlError(`unterminated start tag <${tag}>`, text, tagStart)
  if (code !== EQUALS) throw new XmlError(`attribute without a value in <${tag}>`, text, from)
  at = skipWhitespace(text, at + 1)
  const quote = text[at]
  if (quote === undefined) throw new XmlError(`unterminated start tag <${tag}>`, text, tagStart)
  if (quote !== '"' && quote !== "'")
    throw new XmlError(`attribute value without quotes in <${tag}>`, text, at)
  const end = text.indexOf(quote, at + 1)
  const markup = text.indexOf('<', at)
  if (end < 0 || (markup >= 0 && markup < end)) throw new XmlError('unterminated attribute value', text, at)
  return end + 1
}

export function skipCloseTag(text: string, at: number, tag: string): number {
  const nameEnd = at + 2 + tag.length
  if (text.charCodeAt(nameEnd) === GREATER && text.startsWith(tag, at + 2)) return nameEnd + 1
  const end = text.indexOf('>', at)
  if (end < 0) throw new XmlError('unterminated close tag', text, at)
  const name = text.slice(at + 2, end).trim()
  if (name !== tag) throw new XmlError(`mismatched close tag </${name}> for <${tag}>`, text, at)
  return end + 1
}

/** Skips a comment, CDATA section, processing instruction or declaration. */
export function skipMarkup(text: string, at: number, onDeclaration?: OnDeclaration): number {
  const [, close, name] = MARKUP.find(([open]) => text.startsWith(open, at))!
  if (name === 'declaration') onDeclaration?.(text, at)
  const end = text.indexOf(close, at)
  if (end < 0) throw new XmlError(`unterminated ${name}`, text, at)
  return end + close.length
}

const MARKUP = [
  ['<![CDATA[', ']]>', 'CDATA'],
  ['<!--', '-->', 'comment'],
  ['<?', '?>', 'processing instruction'],
  ['<!', '>', 'declaration'],
] as const
