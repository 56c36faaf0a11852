// Extracts attributes, modifiers, the signature and the base class from X++. Only the text before the body is
// read, so the cost doesn't depend on a method's length.

import { createBlockCommentScanner } from '@tarn-forge/common/block-comments'

interface MethodHeader {
  /** The header on one line, attributes left out: `public static void main(Args _args)`; null without one. */
  signature: string | null
  /** Such as `public static`; empty without any. */
  modifiers: string
  /** Each attribute as written: `DataEventHandler(tableStr(CustTable), DataEventType::Inserted)`. */
  attributes: string[]
}

interface EventSubscription {
  /** `DataEventHandler`, `SubscribesTo`, `PreHandlerFor` … */
  attribute: string
  target: string
  /** The form's data source or control, if that is what raises the event. */
  subTarget: string | null
  /** The event type, or the name of the delegate or method. */
  event: string | null
}

/** Far above any real header. A damaged text isn't read as a method with a hundred thousand parameters. */
const MAX_SIGNATURE_LENGTH = 20_000

const MODIFIERS = new Set(
  'public protected private internal static final abstract client server display edit delegate async const readonly'.split(
    ' ',
  ),
)

const SLASH = 47
const STAR = 42
const HASH = 35
const OPEN_BRACKET = 91
const CLOSE_BRACKET = 93
const OPEN_PARENTHESIS = 40
const CLOSE_PARENTHESIS = 41
const OPEN_BRACE = 123
const SEMICOLON = 59
const COMMA = 44
const QUOTE = 34
const APOSTROPHE = 39
const BACKSLASH = 92

export function readMethodHeader(source: string): MethodHeader {
  const attributes: string[] = []
  const start = skipToHeader(source, attributes)
  const end = headerEnd(source, start)
  if (end === -1 || end - start > MAX_SIGNATURE_LENGTH) return { signature: null, modifiers: '', attributes }
  const signature = oneLine(withoutComments(source.slice(start, end)))
  return { signature, modifiers: leadingModifiers(signature), attributes }
}

/** The base class that a class declaration names, or null. */
export function parseExtendsTarget(declaration: string): string | null {
  return /\bclass\s+\w+\s+extends\s+(\w+)/i.exec(classHeader(declaration))?.[1] ?? null
}

export function isAbstractClass(declaration: string): boolean {
  const header = classHeader(declaration)
  const keyword = header.search(/\bclass\s/i)
  return keyword !== -1 && /\babstract\s/i.test(header.slice(0, keyword))
}

function classHeader(declaration: string): string {
  const start = skipToHeader(declaration, [])
  const brace = declaration.indexOf('{', start)
  return declaration.slice(start, brace === -1 ? undefined : brace)
}

/** Tests are found by their name or by the attribute `SysTestMethod`; this is the rule for the name. */
export function isTestMethodName(name: string): boolean {
  return /^test/i.test(name)
}

export function isTestAttribute(attribute: string): boolean {
  return /^SysTestMethod(Attribute)?\b/i.test(attribute)
}

/** What a method's attribute subscribes to, or null when it isn't about an event. */
export function readSubscription(attribute: string): EventSubscription | null {
  const name = /^\w*?(?:EventHandler|SubscribesTo|HandlerFor)(?=(?:Attribute)?\s*\()/i.exec(attribute)?.[0]
  if (!name) return null
  // tableStr(CustTable), formControlStr(CustTable, Blocked), formDataFieldStr(CustTable, DataSource, Blocked)
  const [first, second] = [
    ...attribute.matchAll(/\b\w+Str\s*\(\s*(\w+)\s*(?:,\s*\w+\s*(?=,))?(?:,\s*(\w+)\s*)?\)/gi),
  ]
  if (!first?.[1]) return null
  return {
    attribute: name,
    target: first[1],
    subTarget: first[2] ?? null,
    event: /::\s*(\w+)/.exec(attribute)?.[1] ?? second?.[2] ?? second?.[1] ?? null,
  }
}

export function parseParameters(signature: string): { type: string; name: string }[] {
  const open = signature.indexOf('(')
  if (open === -1) return []
  const parameters = signature.slice(open + 1, signature.lastIndexOf(')'))
  return splitAtCommas(parameters).flatMap((parameter) => {
    const [declaration = ''] = parameter.split('=')
    const [, type, name] = /^(.*\S)\s+(\w+)$/.exec(declaration.trim()) ?? []
    return type && name ? [{ type, name }] : []
  })
}

/** Skips whitespace, comments, macro lines and attributes, and appends the attributes to the list. */
function skipToHeader(source: string, attributes: string[]): number {
  let blockCommentEnd: ((start: number) => number) | undefined
  let at = 0
  while (at < source.length) {
    const code = source.charCodeAt(at)
    if (code <= 32) at++
    else if (code === SLASH && source.charCodeAt(at + 1) === SLASH) at = after(source, '\n', at)
    else if (code === SLASH && source.charCodeAt(at + 1) === STAR) {
      blockCommentEnd ??= createBlockCommentScanner(source)
      const end = blockCommentEnd(at)
      at = end === -1 ? source.length : end
    } else if (code === HASH) at = after(source, '\n', at)
    else if (code === OPEN_BRACKET) {
      const end = closing(source, at, CLOSE_BRACKET)
      for (const attribute of splitAtCommas(source.slice(at + 1, end))) attributes.push(attribute.trim())
      at = end + 1
    } else return at
  }
  return at
}

/** The offset after the `)` of the parameter list; -1 when the text isn't a method. */
function headerEnd(source: string, start: number): number {
  for (let at = start; at < source.length; at++) {
    const code = source.charCodeAt(at)
    if (code === OPEN_PARENTHESIS) return Math.min(closing(source, at, CLOSE_PARENTHESIS) + 1, source.length)
    if (code === OPEN_BRACE || code === SEMICOLON) return -1
  }
  return -1
}

/** The offset of the bracket that closes the one at `open`; the text's length when it stays open. */
function closing(source: string, open: number, close: number): number {
  const opening = source.charCodeAt(open)
  let depth = 0
  for (let at = open; at < source.length; at++) {
    const code = source.charCodeAt(at)
    if (code === opening) depth++
    else if (code === close && --depth === 0) return at
    else if (code === QUOTE || code === APOSTROPHE) at = endOfString(source, at)
    else if (code === SLASH && source.charCodeAt(at + 1) === SLASH) at = after(source, '\n', at) - 1
    else if (code === SLASH && source.charCodeAt(at + 1) === STAR) at = after(source, '*/', at + 2) - 1
  }
  return source.length
}

function endOfString(source: string, open: number): number {
  const quote = source.charCodeAt(open)
  for (let at = open + 1; at < source.length; at++) {
    const code = source.charCodeAt(at)
    if (code === BACKSLASH) at++
    else if (code === quote) return at
  }
  return source.length
}

function splitAtCommas(list: string): string[] {
  const items: string[] = []
  let start = 0
  let depth = 0
  for (let at = 0; at < list.length; at++) {
    const code = list.charCodeAt(at)
    if (code === OPEN_PARENTHESIS || code === OPEN_BRACKET) depth++
    else if (code === CLOSE_PARENTHESIS || code === CLOSE_BRACKET) depth--
    else if (code === QUOTE || code === APOSTROPHE) at = endOfString(list, at)
    else if (code === COMMA && depth === 0) {
      items.push(list.slice(start, at))
      start = at + 1
    }
  }
  items.push(list.slice(start))
  return items.filter((item) => item.trim() !== '')
}

function leadingModifiers(signature: string): string {
  const words = signature.split(' ')
  const end = words.findIndex((word) => !MODIFIERS.has(word.toLowerCase()))
  return words.slice(0, end === -1 ? undefined : end).join(' ')
}

function withoutComments(header: string): string {
  if (!header.includes('//') && !header.includes('/*')) return header
  // Each alternative also matches without its end, so that no text is read again.
  return header.replace(/"(?:\\.|[^"\\])*"?|'(?:\\.|[^'\\])*'?|\/\/.*|\/\*[\s\S]*?(?:\*\/|$)/g, (text) =>
    text.startsWith('/') ? ' ' : text,
  )
}

function oneLine(text: string): string {
  return text.includes('\n') || text.includes('  ') || text.includes('\t')
    ? text.replace(/\s+/g, ' ').trim()
    : text
}

function after(text: string, what: string, from: number): number {
  const found = text.indexOf(what, from)
  return found === -1 ? text.length : found + what.length
}
