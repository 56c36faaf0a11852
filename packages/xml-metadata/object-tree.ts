import { isRecord } from '@tarn-forge/common/type-guards'
import { contentEnd, type ElementSpan, scanDocument, XmlError } from './scan-xml'

/** A text, an element with attributes, children or CDATA, or the values of all children of one tag. */
export type XmlValue = string | XmlNode | XmlValue[]

/**
 * An element: its attributes under "@_" and their name, its children under their tag, its text under
 * "#text", its CDATA under "__cdata". A document is a node whose one key is the root's tag.
 */
export interface XmlNode {
  [key: string]: XmlValue | undefined
}

export const XML_DECLARATION = '<?xml version="1.0" encoding="utf-8"?>'
export const XMLNS_I = 'http://www.w3.org/2001/XMLSchema-instance'

export function isNode(value: unknown): value is XmlNode {
  return isRecord(value)
}

/** Whether a key of a node is the tag of children, not an attribute or the node's own text. */
export function isChildTag(key: string): boolean {
  return !key.startsWith('@_') && key !== '#text' && key !== '__cdata'
}

/** The text of an element with or without attributes, or its CDATA; empty for everything else. */
export function textOf(value: unknown): string {
  const text = isNode(value) ? (value.__cdata ?? value['#text']) : value
  return typeof text === 'string' ? text : ''
}

/** Reads a document, or fails with an `XmlError`. Line breaks in the tree are line feeds, whatever the text has. */
export function parseXml(text: string): XmlNode {
  const tree: XmlNode = {}
  for (const root of scanDocument(text)) {
    addValue(tree, root.tag, readElement(text, root, listTags(root.tag)), false)
  }
  return tree
}

/** Returns the reason why a text can't be parsed, or undefined if it can. */
export function findXmlError(text: string): XmlError | undefined {
  try {
    parseXml(text)
    return undefined
  } catch (error) {
    if (error instanceof XmlError) return error
    throw error
  }
}

/** The value of a scanned element. `lists` are the tags held as a list even when they occur once. */
export function readElement(
  text: string,
  span: ElementSpan,
  lists: ReadonlySet<string> = COMMON_LIST_TAGS,
): XmlValue {
  const attributes = readAttributes(text, span)
  if (span.selfClosed) return attributes ?? ''
  const end = contentEnd(text, span)
  const isLeaf = span.children.length === 0
  if (isLeaf && !attributes && text.indexOf('<', span.openEnd) === end)
    return decodeXmlText(text, span.openEnd, end)

  const node = attributes ?? {}
  let at = span.openEnd
  for (const child of span.children) {
    if (!isChildTag(child.tag)) throw new XmlError(`<${child.tag}> is no element's name`, text, child.start)
    addText(node, text, at, child.start)
    addValue(node, child.tag, readElement(text, child, lists), lists.has(child.tag))
    at = child.end
  }
  addText(node, text, at, end)
  const isText = isLeaf && !attributes && node.__cdata === undefined // the only markup is comments
  return isText ? (node['#text'] ?? '') : node
}

/** A scanned element's attributes as a node, or undefined when it has none. */
function readAttributes(text: string, { tag, start, openEnd }: ElementSpan): XmlNode | undefined {
  if (openEnd - start <= `<${tag} />`.length) return undefined
  const node: XmlNode = {}
  const from = start + 1 + tag.length
  for (const { index, 0: whole, 2: name, 4: quoted } of text.slice(from, openEnd).matchAll(ATTRIBUTE)) {
    const end = from + index + whole.length - 1
    if (`@_${name}` in node) throw new XmlError(`attribute ${name} occurs twice in <${tag}>`, text, end)
    node[`@_${name}`] = decodeXmlText(text, end + 2 - quoted!.length, end)
  }
  return node
}

/** An attribute in a start tag: the white space before it, its name, the equals sign, the quoted value. */
export const ATTRIBUTE = /(?<!\s)(\s+)([^\s=/>]+)(\s*=\s*)("[^"]*"|'[^']*')/g

/** Adds the text and the CDATA between two offsets. Text that is only white space is formatting and is ignored. */
function addText(node: XmlNode, text: string, from: number, to: number) {
  let at = from
  while (at < to && text.charCodeAt(at) <= 0x20) at++
  if (at === to) return
  let plain = ''
  for (at = from; at < to; ) {
    const markup = text.indexOf('<', at)
    const plainEnd = markup < 0 || markup > to ? to : markup
    plain += decodeXmlText(text, at, plainEnd)
    if (plainEnd === to) break
    if (text.startsWith('<![CDATA[', markup)) {
      const end = text.indexOf(']]>', markup)
      // A CDATA section can't contain "]]>", so writers split such text over consecutive sections.
      node.__cdata = textOf(node.__cdata) + withLineFeeds(text.slice(markup + '<![CDATA['.length, end))
      at = end + ']]>'.length
    } else {
      const close = text.startsWith('<!--', markup) ? '-->' : '?>'
      at = text.indexOf(close, markup) + close.length
    }
  }
  if (/\S/.test(plain)) addValue(node, '#text', plain, false)
}

export function withLineFeeds(text: string): string {
  return text.includes('\r') ? text.replace(/\r\n?/g, '\n') : text
}

function addValue(node: XmlNode, key: string, value: XmlValue, isList: boolean) {
  const present = node[key]
  if (present === undefined) node[key] = isList ? [value] : value
  else if (Array.isArray(present)) present.push(value)
  else if (Object.hasOwn(node, key)) node[key] = [present, value]
  // The tag collides with an inherited property, such as "constructor" or "__proto__".
  else Object.defineProperty(node, key, { value, enumerable: true, writable: true, configurable: true })
}

/** Returns the text between two offsets, with entities decoded and line breaks normalized. */
export function decodeXmlText(text: string, from: number, to: number): string {
  const part = text.slice(from, to)
  if (!part.includes('&')) return withLineFeeds(part)
  return part.replace(LINE_BREAK_OR_ENTITY, (match, hex, decimal, name, offset) => {
    if (match.startsWith('\r')) return '\n'
    const code = hex ? Number.parseInt(hex, 16) : Number(decimal)
    if (code <= 0x10ffff) return String.fromCodePoint(code)
    const character = ENTITIES.get(name)
    if (character) return character
    throw new XmlError(`unknown entity ${match}`, text, from + offset)
  })
}

const LINE_BREAK_OR_ENTITY = /\r\n?|&(?:#x([\da-f]+);|#(\d+);|(\w+);)?/gi
export const ENTITIES = new Map(Object.entries({ amp: '&', lt: '<', gt: '>', quot: '"', apos: "'" }))

const COMMON_LIST_TAGS = new Set(
  (
    'Method AxEnumElement AxEnumValue AxTableField AxTableIndex AxFormControl AxFormDesign AxFormDataSource ' +
    'AxFormDataSourceField AxFormDataSourceDerived AxFormDataSourceRootLink AxFormReferencedDataSource ' +
    'AxFormPartReference AxFormControlExtensionProperty AxFormControlExtensionComponent AxFormExtensionControl ' +
    'AxFormExtensionPartReference AxFormExtensionDataSourceReference'
  ).split(' '),
)
const LIST_TAGS_BY_ROOT = new Map<string, ReadonlySet<string>>([
  ['AxForm', new Set([...COMMON_LIST_TAGS, 'Field', 'Control'])],
  ['AxFormExtension', new Set([...COMMON_LIST_TAGS, 'AxExtensionModification', 'AxPropertyModification'])],
])

/** Returns the tags whose values are always arrays in a document with this root. */
export function listTags(root: string): ReadonlySet<string> {
  return LIST_TAGS_BY_ROOT.get(root) ?? COMMON_LIST_TAGS
}
