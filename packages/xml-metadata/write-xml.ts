import { childOrder } from './child-order'
import {
  ATTRIBUTE,
  decodeXmlText,
  isChildTag,
  isNode,
  withLineFeeds,
  XML_DECLARATION,
  type XmlNode,
  type XmlValue,
} from './object-tree'
import { XmlError } from './scan-xml'

/** How an element is laid out over lines. */
export interface Layout {
  newline: string
  /**
   * The indentation of the element's line; it is not written before the start tag. Undefined for an element
   * that doesn't start its line, which is then written on one line with all its content.
   */
  indent: string | undefined
  /** The indentation added per nesting level. */
  unit: string
  /** Whether attributes other than namespace declarations get lines of their own. */
  hasAttributeLines: () => boolean
}

const ONE_LINE: Layout = { newline: '\n', indent: undefined, unit: '', hasAttributeLines: () => false }

/** One child per line, for XML that is shown to the user. */
export const INDENTED: Layout = { ...ONE_LINE, indent: '', unit: '\t' }

/** The layout of the platform's own files: like `INDENTED`, with `i:type` on a line of its own. */
const PLATFORM_LAYOUT: Layout = { ...INDENTED, hasAttributeLines: () => true }

/** An element's content, with its children grouped by tag. */
export interface Content {
  attributes: [name: string, value: string][]
  /** Its own text, including CDATA sections. */
  text: string
  isCdata: boolean
  children: SiblingGroup[]
}

export interface SiblingGroup {
  tag: string
  values: XmlValue[]
}

/** Serializes a new document as the platform does. Separate lines let source control merge separate edits. */
export function serializeDocument(tree: XmlNode): string {
  const root = rootOf(tree)
  if (!root) throw new Error('an XML document needs exactly one root element')
  return `${XML_DECLARATION}\n${writeElement(root.tag, root.value, PLATFORM_LAYOUT)}`
}

/** The one root element of a tree, or undefined when there are none or several. */
export function rootOf(tree: XmlNode): { tag: string; value: XmlValue } | undefined {
  const [root, ...others] = readContent(tree).children.flatMap(({ tag, values }) =>
    tag === '?xml' ? [] : values.map((value) => ({ tag, value })),
  )
  return others.length === 0 ? root : undefined
}

export function readContent(value: XmlValue): Content {
  const content: Content = { attributes: [], text: '', isCdata: false, children: [] }
  if (!isNode(value)) {
    content.text = String(value ?? '')
    return content
  }
  for (const key of Object.keys(value)) {
    const entry = value[key]
    // Records also come from outside, where an absent child may be null and text may be a number.
    if (entry === undefined || entry === null) continue
    if (key.startsWith('@_')) content.attributes.push([key.slice(2), String(entry)])
    else if (key === '__cdata') {
      content.text += withLineFeeds(joinTexts(entry))
      content.isCdata = true
    } else if (key === '#text') content.text += /\S/.test(joinTexts(entry)) ? joinTexts(entry) : ''
    else if (!Array.isArray(entry)) content.children.push({ tag: key, values: [entry] })
    else if (entry.length > 0) content.children.push({ tag: key, values: entry })
  }
  return content
}

function joinTexts(entry: XmlValue): string {
  return Array.isArray(entry) ? entry.join('') : String(entry)
}

/** Serializes an element. `startTag`, if given, is the start tag to reuse, without its closing ">". */
export function writeElement(tag: string, value: XmlValue, layout = ONE_LINE, startTag?: string): string {
  const { attributes, text, isCdata, children } = readContent(value)
  const head = startTag ?? updateStartTag(`<${checkName(tag)}`, attributes, layout)
  const ownText = (isCdata ? toCdata(text) : escapeText(text)).replaceAll('\n', layout.newline)
  if (children.length === 0) return ownText === '' ? `${head} />` : `${head}>${ownText}</${tag}>`

  // Line breaks would become part of the text in mixed content.
  const hasLines = layout.indent !== undefined && ownText === ''
  const inner = { ...layout, indent: hasLines ? layout.indent + layout.unit : undefined }
  const lines = sortGroups(tag, value, children).flatMap((group) =>
    group.values.map((child) => lineStart(inner) + writeElement(group.tag, child, inner)),
  )
  return `${head}>${ownText}${lines.join('')}${hasLines ? lineStart(layout) : ''}</${tag}>`
}

/** Returns the white space that separates an element from its previous sibling. */
export function lineStart({ newline, indent }: Layout): string {
  return indent === undefined ? '' : newline + indent
}

/** Sets attributes in a start tag (given without its ">"). Unchanged attributes keep their formatting. */
export function updateStartTag(
  startTag: string,
  attributes: [name: string, value: string][],
  layout: Layout,
  dropOthers = false,
): string {
  const missing = new Map(attributes)
  const kept = startTag.replace(ATTRIBUTE, (whole, space, name, equals, quoted) => {
    const value = missing.get(name)
    if (value === undefined) return dropOthers ? '' : whole
    missing.delete(name)
    const isUnchanged = decodeXmlText(quoted, 1, quoted.length - 1) === value
    return isUnchanged ? whole : `${space}${name}${equals}"${escapeAttribute(value)}"`
  })
  const added = [...missing].map(([name, value]) => {
    const hasLine = layout.indent !== undefined && !isNamespaceDeclaration(name) && layout.hasAttributeLines()
    const space = hasLine ? lineStart(layout) + layout.unit : ' '
    return `${space}${checkName(name)}="${escapeAttribute(value)}"`
  })
  return kept + added.join('')
}

export function isNamespaceDeclaration(attribute: string): boolean {
  return attribute === 'xmlns' || attribute.startsWith('xmlns:')
}

/** Whether two values are equivalent, ignoring the order of attributes and of children with different tags. */
export function isSameValue(one: XmlValue, other: XmlValue): boolean {
  if (one === other) return true
  if (typeof one === 'string' && typeof other === 'string') return false
  if (isNode(one) && isNode(other) && hasSameShape(one, other)) {
    return Object.keys(one).every((key) => isSameChild(one[key]!, other[key]!))
  }
  const [a, b] = [readContent(one), readContent(other)]
  if (a.children.length !== b.children.length || !isSameOwnContent(a, b)) return false
  const children = new Map(a.children.map(({ tag, values }) => [tag, values]))
  return b.children.every(({ tag, values }) => {
    const others = children.get(tag)
    return others !== undefined && isSameChild(others, values)
  })
}

/** The fast path: only the children can differ, and they can be compared key by key without normalizing. */
function hasSameShape(one: XmlNode, other: XmlNode): boolean {
  const keys = Object.keys(one)
  return (
    keys.length === Object.keys(other).length &&
    keys.every((key) => {
      const [a, b] = [one[key], other[key]]
      if (a == null || b == null) return false
      return a === b || (isChildTag(key) && Array.isArray(a) === Array.isArray(b))
    })
  )
}

function isSameChild(one: XmlValue, other: XmlValue): boolean {
  if (!Array.isArray(one) || !Array.isArray(other)) return isSameValue(one, other)
  return one.length === other.length && one.every((item, index) => isSameValue(item, other[index]!))
}

/** Whether two elements have the same attributes and text. */
function isSameOwnContent(one: Content, other: Content): boolean {
  if (one.text !== other.text || one.attributes.length !== other.attributes.length) return false
  const attributes = new Map(one.attributes)
  return other.attributes.every(([name, value]) => attributes.get(name) === value)
}

/** The `i:type` that names an element's concrete kind. */
export function typeOf(value: XmlValue): string | undefined {
  return isNode(value) && typeof value['@_i:type'] === 'string' ? value['@_i:type'] : undefined
}

export function holdsElements(value: XmlValue): boolean {
  return isNode(value) && Object.keys(value).some(isChildTag)
}

/** Escapes text content. Control characters become references, since readers would drop or change them. */
export function escapeText(text: string): string {
  return text.replace(/[&<>\x00-\x08\v\f\r\x0e-\x1f]/g, escapeCharacter)
}

export function escapeAttribute(value: string): string {
  return value.replace(/[&<>"\x00-\x1f]/g, escapeCharacter)
}

function escapeCharacter(character: string): string {
  return ENTITIES[character] ?? `&#x${character.charCodeAt(0).toString(16).toUpperCase()};`
}

/** Trees can come from untrusted input, so a name must not be able to inject markup. */
function checkName(name: string): string {
  if (!/^[\p{L}_:][\p{L}\p{N}_:.-]*$/u.test(name))
    throw new XmlError(`"${name}" is not a valid XML name`, name, 0)
  return name
}

const ENTITIES: Record<string, string> = { '&': '&amp;', '<': '&lt;', '>': '&gt;', '"': '&quot;' }

function toCdata(text: string): string {
  return `<![CDATA[${text.replaceAll(']]>', ']]]]><![CDATA[>')}]]>`
}

/**
 * An unlisted child, such as a property of a newer version, stays behind the one that it follows in the tree, unless that
 * comes later than expected: a tree that wasn't read from a file can have any order.
 */
function sortGroups(tag: string, value: XmlValue, groups: SiblingGroup[]): SiblingGroup[] {
  const order = childOrder(tag, typeOf(value))
  if (!order) return groups
  const ranks = new Map<SiblingGroup, number>()
  let listed = Number.POSITIVE_INFINITY
  for (const group of groups) {
    const rank = order.rank(group.tag, group.values.some(holdsElements))
    if (order.has(group.tag)) listed = rank
    ranks.set(group, Math.min(rank, listed))
  }
  return groups.toSorted((a, b) => ranks.get(a)! - ranks.get(b)!)
}
