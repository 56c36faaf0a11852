// Reads an element file in a single pass without building a tree. Most bytes of a metadata folder are X++ source,
// which is skipped, and short property lines, which are visited once.

export interface Position {
  /** Counted from 1. */
  line: number
  /** Counted from 1, in UTF-16 units. */
  column: number
}

/** A named child of an element, such as a field, an index or a control. */
export interface ElementPart {
  type: string
  name: string
  at: Position
}

interface ElementMethod {
  name: string
  at: Position
  /** The line of the `<Method>` tag, counted from 1. */
  line: number
  source: string
  /** The offset of `source` in the file; null when the file stores it escaped, so that offsets don't correspond. */
  sourceStart: number | null
}

export interface Element {
  /** The root's tag, such as `AxTable`. */
  type: string
  /** Empty when the file has no `<Name>`. */
  name: string
  at: Position
  /** The class header of classes, tables and views, with its fields; the text of a macro dictionary. */
  declaration: string | null
  declarationStart: number | null
  /** Whether all of its X++ is stored in plain CDATA sections, which is nearly always the case. */
  isAllCdata: boolean
  methods: ElementMethod[]
  parts: ElementPart[]
  enumValues: ElementPart[]
}

/** An XML element whose start tag has been read and whose end tag hasn't. */
export interface OpenElement {
  tag: string
  /** The line of a `<Method>` tag, counted from 1; 0 for others. */
  line: number
  parent: OpenElement | null
  /** The part or method that this XML element represents; set once its `<Name>` has been read. */
  part: ElementPart | null
  method: ElementMethod | null
}

/**
 * Called for every property (a leaf outside the source code). It belongs to the nearest ancestor that is a part.
 */
type PropertyListener = (name: string, value: string, container: OpenElement, at: number) => void

/** These have a `<Name>`, but it only refers to something else, so they aren't indexed as parts. */
const NOT_PARTS = new Set([
  'AxExtensionModification',
  'AxFormControlExtensionProperty',
  'AxFormExtensionControl',
  'AxMenuExtensionElement',
  'AxPropertyModification',
  'AxSecurityEntryPointReferenceForm',
  'AxTableRelationConstraint',
])

/**
 * Returns the element in a file's text, or null if there is none. Malformed XML is read as far as possible, so
 * that a class stays in the index while it is being edited.
 */
export function readElement(text: string, onProperty?: PropertyListener): Element | null {
  const positionAt = createPositionFinder(text)
  let element: Element | null = null
  let open: OpenElement | null = null
  let at = text.indexOf('<')
  while (at !== -1) {
    const first = text.charCodeAt(at + 1)
    if (first === SLASH) {
      open = afterEndTag(open, text, at + 2)
      at = text.indexOf('<', at + 2)
      continue
    }
    if (first === BANG || first === QUESTION) {
      at = text.indexOf('<', afterMarkup(text, at))
      continue
    }
    const tagEnd = endOfName(text, at + 1)
    if (tagEnd === at + 1) {
      // Not a tag, for example a merge conflict marker.
      at = text.indexOf('<', tagEnd)
      continue
    }
    const tag = text.slice(at + 1, tagEnd)
    const contentStart = afterStartTag(text, tagEnd)
    const isEmpty = text.charCodeAt(contentStart - 2) === SLASH
    const contentEnd = isEmpty ? contentStart : endOfText(text, contentStart)
    if (!element || !open) {
      if (element || !/^Ax[A-Z]/.test(tag)) break
      element = emptyElement(tag)
      open = { tag, line: 0, parent: null, part: null, method: null }
      at = text.indexOf('<', contentEnd)
    } else if (isEmpty) {
      onProperty?.(tag, '', open, at)
      at = text.indexOf('<', contentStart)
    } else if (contentEnd < text.length && text.charCodeAt(contentEnd + 1) !== SLASH) {
      const line = tag === 'Method' ? positionAt(at).line : 0
      open = { tag, line, parent: open, part: null, method: null }
      at = contentEnd
    } else {
      readLeaf(element, open, tag, at, contentStart, contentEnd)
      at = text.indexOf('<', contentEnd + 2)
    }
  }
  return element

  function readLeaf(
    element: Element,
    container: OpenElement,
    tag: string,
    tagStart: number,
    start: number,
    end: number,
  ) {
    if (tag === 'Name') readName(element, container, start, end, tagStart)
    else if (tag === 'Source' && container.method) {
      ;[container.method.source, container.method.sourceStart] = readSource(element, start, end)
    } else if (isDeclaration(tag, container)) {
      ;[element.declaration, element.declarationStart] = readSource(element, start, end)
    } else if (onProperty) {
      const value = text.slice(start, Math.min(end, start + MAX_VALUE_LENGTH))
      onProperty(tag, plainText(value).trim(), container, tagStart)
    }
  }

  /** Returns the X++ and, if the file stores it verbatim, its offset. */
  function readSource(element: Element, start: number, end: number): [source: string, start: number | null] {
    const section = text.indexOf('<', start)
    if (section < end && text.startsWith(CDATA, section)) {
      const from = section + CDATA.length
      const to = text.indexOf(CDATA_END, from)
      if (to === -1) return [text.slice(from), from]
      // Source that contains "]]>" is stored as two sections.
      if (text.lastIndexOf(CDATA_END, end) === to) return [text.slice(from, to), from]
    }
    element.isAllCdata = false
    const stored = text.slice(start, end)
    const source = plainText(stored)
    return [source, source === stored ? start : null]
  }

  function readName(element: Element, container: OpenElement, start: number, end: number, tagStart: number) {
    const name = plainText(text.slice(start, end)).trim()
    if (!container.parent) {
      element.name = name
      element.at = positionAt(start)
    } else if (container.tag === 'Method') {
      container.method = { name, line: container.line, at: positionAt(start), source: '', sourceStart: null }
      element.methods.push(container.method)
    } else if (isPart(container.tag)) {
      container.part = { type: partType(container.tag), name, at: positionAt(start) }
      const isEnumValue = container.tag === 'AxEnumValue' || container.tag === 'AxEnumElement'
      ;(isEnumValue ? element.enumValues : element.parts).push(container.part)
    }
    if (!container.parent || container.part) onProperty?.('Name', name, container, tagStart)
  }
}

/** Joins the declaration and all method sources of an element. */
export function allSources({ declaration, methods }: Element): string {
  return [declaration ?? '', ...methods.map(({ source }) => source)].join('\n')
}

/** Decodes XML text: resolves entities and joins CDATA sections. */
export function plainText(text: string): string {
  if (text.includes('<')) {
    return text.replace(
      /<!\[CDATA\[([\s\S]*?)(?:\]\]>|$)|<!--[\s\S]*?(?:-->|$)|([^<]+)/g,
      (_, section?: string, outside?: string) => section ?? resolveEntities(outside ?? '').trim(),
    )
  }
  return text.includes('&') ? resolveEntities(text) : text
}

const LESS = 60
const GREATER = 62
const SLASH = 47
const BANG = 33
const QUESTION = 63
const QUOTE = 34
const APOSTROPHE = 39
/** Values are truncated to this length, because a report layout is a single property of several megabytes. */
const MAX_VALUE_LENGTH = 2000
/** How far an end tag searches for its start tag. A malformed file can leave any number of tags open. */
const MAX_UNCLOSED = 100
const CDATA = '<![CDATA['
const CDATA_END = ']]>'

function emptyElement(type: string): Element {
  return {
    type,
    name: '',
    at: { line: 1, column: 1 },
    declaration: null,
    declarationStart: null,
    isAllCdata: true,
    methods: [],
    parts: [],
    enumValues: [],
  }
}

/** In a macro dictionary, the top-level `<Source>` counts as the declaration. */
function isDeclaration(tag: string, { tag: container, parent }: OpenElement): boolean {
  return parent ? tag === 'Declaration' && container === 'SourceCode' && !parent.parent : tag === 'Source'
}

function isPart(tag: string): boolean {
  // Extensions wrap a new control or menu entry, whose tag then lacks the prefix.
  if (tag === 'FormControl' || tag === 'MenuElement') return true
  return tag.startsWith('Ax') && !NOT_PARTS.has(tag)
}

/** Callers find fields by "field" in the type name, so the word is removed from types such as field groups. */
function partType(tag: string): string {
  if (!tag.startsWith('Ax')) return `Ax${tag}`
  return tag.endsWith('Field') ? tag : tag.replace('Field', '')
}

function resolveEntities(text: string): string {
  return text.replace(
    /&(?:#x([0-9a-f]+)|#(\d+)|(\w+));/gi,
    (entity, hex?: string, decimal?: string, name?: string) => {
      if (name) return ENTITIES[name] ?? entity
      const code = hex ? Number.parseInt(hex, 16) : Number(decimal)
      return code <= 0x10ffff ? String.fromCodePoint(code) : entity
    },
  )
}

const ENTITIES: Record<string, string> = { lt: '<', gt: '>', amp: '&', quot: '"', apos: "'" }

/** Returns the innermost open element after the end tag at `at`. An unmatched end tag is ignored. */
function afterEndTag(open: OpenElement | null, text: string, at: number): OpenElement | null {
  let depth = 0
  for (let element = open; element && depth < MAX_UNCLOSED; element = element.parent, depth++) {
    if (text.startsWith(element.tag, at) && !isNamePart(text.charCodeAt(at + element.tag.length))) {
      return element.parent
    }
  }
  return open
}

function endOfName(text: string, at: number): number {
  while (isNamePart(text.charCodeAt(at))) at++
  return at
}

function isNamePart(code: number): boolean {
  // Anything except whitespace, "<", ">", "/" and the end of the text (NaN).
  return code > 32 && code !== GREATER && code !== SLASH && code !== LESS
}

/** Returns the offset after the start tag's ">", ignoring any ">" inside attribute values. */
function afterStartTag(text: string, at: number): number {
  if (text.charCodeAt(at) === GREATER) return at + 1
  for (; at < text.length; at++) {
    const code = text.charCodeAt(at)
    if (code === GREATER) return at + 1
    if (code === QUOTE || code === APOSTROPHE) {
      at = text.indexOf(code === QUOTE ? '"' : "'", at + 1)
      if (at === -1) break
    }
  }
  return text.length
}

/**
 * Returns the offset of the next tag, skipping CDATA sections and comments, or the text's length if there is none.
 */
function endOfText(text: string, at: number): number {
  let next = text.indexOf('<', at)
  while (next !== -1 && text.charCodeAt(next + 1) === BANG) next = text.indexOf('<', afterMarkup(text, next))
  return next === -1 ? text.length : next
}

/** The offset after a CDATA section, comment, processing instruction or declaration. */
function afterMarkup(text: string, at: number): number {
  const end = text.startsWith(CDATA, at) ? CDATA_END : text.startsWith('<!--', at) ? '-->' : '>'
  const found = text.indexOf(end, at + 2)
  return found === -1 ? text.length : found + end.length
}

/** Converts offsets to lines and columns. It continues from the previous offset, so nearby offsets are cheap. */
export function createPositionFinder(text: string): (at: number) => Position {
  let line = 1
  let lineStart = 0
  let nextLine = text.indexOf('\n') + 1
  return (at) => {
    while (at < lineStart) {
      line--
      nextLine = lineStart
      lineStart = lineStart < 2 ? 0 : text.lastIndexOf('\n', lineStart - 2) + 1
    }
    while (nextLine !== 0 && nextLine <= at) {
      line++
      lineStart = nextLine
      nextLine = text.indexOf('\n', nextLine) + 1
    }
    return { line, column: at - lineStart + 1 }
  }
}
