// Reads an element file in a single walk over its text, without building a tree: most of a metadata folder's
// bytes are X++ source, which is jumped over, and short property lines, which are looked at once.

export interface Position {
  /** Counted from 1. */
  line: number
  /** Counted from 1, in UTF-16 units. */
  column: number
}

/** A named piece of an element: a field, an index, a control … */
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
  /** Where `source` begins in the text; null when it is escaped there and so reads otherwise. */
  sourceStart: number | null
}

export interface Element {
  /** The root's tag, such as `AxTable`. */
  type: string
  /** Empty when the file names none. */
  name: string
  at: Position
  /** The class header of classes, tables and views, with its fields; the text of a macro dictionary. */
  declaration: string | null
  declarationStart: number | null
  /** Whether all its X++ stands in CDATA sections, as it nearly always does. */
  isAllInSections: boolean
  methods: ElementMethod[]
  parts: ElementPart[]
  enumValues: ElementPart[]
}

/** An XML element that holds others, while the walk is inside it. */
export interface OpenElement {
  tag: string
  /** The line of a `<Method>` tag, counted from 1; 0 for others. */
  line: number
  parent: OpenElement | null
  /** What it turned out to be, once its name has been read. */
  part: ElementPart | null
  method: ElementMethod | null
}

/** Hears of every property: a leaf outside of the source code. Its owner is the nearest holder with a part. */
type PropertyListener = (name: string, value: string, holder: OpenElement, at: number) => void

/** Named, but nothing that anyone would look for by that name. */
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
 * The element in a file's text, or null when the text holds none. Broken XML gives what can be read of it,
 * so that a class stays in the index while it is being typed.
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
      // The marks of a merge conflict, for one.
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
    holder: OpenElement,
    tag: string,
    tagStart: number,
    start: number,
    end: number,
  ) {
    if (tag === 'Name') readName(element, holder, start, end, tagStart)
    else if (tag === 'Source' && holder.method) {
      ;[holder.method.source, holder.method.sourceStart] = readSource(element, start, end)
    } else if (isDeclaration(tag, holder)) {
      ;[element.declaration, element.declarationStart] = readSource(element, start, end)
    } else if (onProperty) {
      const value = text.slice(start, Math.min(end, start + LONGEST_VALUE))
      onProperty(tag, plainText(value).trim(), holder, tagStart)
    }
  }

  /** X++, and where it begins in the text when it stands there letter by letter. */
  function readSource(element: Element, start: number, end: number): [source: string, start: number | null] {
    const section = text.indexOf('<', start)
    if (section < end && text.startsWith(CDATA, section)) {
      const from = section + CDATA.length
      const to = text.indexOf(CDATA_END, from)
      if (to === -1) return [text.slice(from), from]
      // Source that itself holds "]]>" is stored as two sections.
      if (text.lastIndexOf(CDATA_END, end) === to) return [text.slice(from, to), from]
    }
    element.isAllInSections = false
    const stored = text.slice(start, end)
    const source = plainText(stored)
    return [source, source === stored ? start : null]
  }

  function readName(element: Element, holder: OpenElement, start: number, end: number, tagStart: number) {
    const name = plainText(text.slice(start, end)).trim()
    if (!holder.parent) {
      element.name = name
      element.at = positionAt(start)
    } else if (holder.tag === 'Method') {
      holder.method = { name, line: holder.line, at: positionAt(start), source: '', sourceStart: null }
      element.methods.push(holder.method)
    } else if (isPart(holder.tag)) {
      holder.part = { type: partType(holder.tag), name, at: positionAt(start) }
      const isEnumValue = holder.tag === 'AxEnumValue' || holder.tag === 'AxEnumElement'
      ;(isEnumValue ? element.enumValues : element.parts).push(holder.part)
    }
    if (!holder.parent || holder.part) onProperty?.('Name', name, holder, tagStart)
  }
}

/** All X++ of an element, for the rare case that it can't simply be cut out of the text. */
export function allSources({ declaration, methods }: Element): string {
  return [declaration ?? '', ...methods.map(({ source }) => source)].join('\n')
}

/** Text as it is meant: entities resolved, CDATA sections joined. */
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
/** The layout of a report is a property too, of megabytes that nobody looks for. */
const LONGEST_VALUE = 2000
/** How many tags may have been left open before an end tag; a broken file can have any number. */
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
    isAllInSections: true,
    methods: [],
    parts: [],
    enumValues: [],
  }
}

/** A macro dictionary is all source. */
function isDeclaration(tag: string, { tag: holder, parent }: OpenElement): boolean {
  return parent ? tag === 'Declaration' && holder === 'SourceCode' && !parent.parent : tag === 'Source'
}

function isPart(tag: string): boolean {
  // Extensions wrap a new control or menu entry, whose tag then lacks the prefix.
  if (tag === 'FormControl' || tag === 'MenuElement') return true
  return tag.startsWith('Ax') && !NOT_PARTS.has(tag)
}

/** Whoever looks for fields asks for types that hold the word; a field group is none, so its type must not. */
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

/** What is open after the end tag at `at`. An end tag that closes nothing near is passed over. */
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
  // Everything but blanks, ">", "/" and the end of the text (NaN).
  return code > 32 && code !== GREATER && code !== SLASH && code !== LESS
}

/** The offset after the start tag's ">", which may also stand inside an attribute's value. */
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

/** The offset of the next tag, CDATA sections and comments left behind; the text's length when there is none. */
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

/** Finds lines and columns. It looks at each line once, so it has to be asked in the order of the text. */
function createPositionFinder(text: string): (at: number) => Position {
  let line = 1
  let lineStart = 0
  let nextLine = text.indexOf('\n') + 1
  return (at) => {
    while (nextLine !== 0 && nextLine <= at) {
      line++
      lineStart = nextLine
      nextLine = text.indexOf('\n', nextLine) + 1
    }
    return { line, column: at - lineStart + 1 }
  }
}
