// A flat view of an element's nodes, offered by this library. The application doesn't call it yet.
import { isChildTag, isNode, parseXml, textOf, type XmlNode, type XmlValue } from './object-tree'
import { type ElementSpan, groupByTag, scanIfWellFormed, XmlError } from './scan-xml'

/** Longer property values are cut to this many characters. */
export const AOT_PROPERTY_VALUE_MAX = 256

export interface AotDocument {
  rootTag: string
  rootNode: XmlNode
}

/** A method or a named element of an element document. */
export interface ExtractedAotNode {
  tag: string
  name: string
  /** The list index of the nearest enclosing node; -1 for the root. */
  parentIndex: number
  properties: Record<string, string>
  /** The one-based line of its start tag; set only if the source text was given. */
  line?: number
}

/** Parses a document with one non-empty root element. Returns null for any other text. */
export function parseAotXml(text: string): AotDocument | null {
  try {
    const [root, ...others] = Object.entries(parseXml(text))
    return root && others.length === 0 && isNode(root[1]) ? { rootTag: root[0], rootNode: root[1] } : null
  } catch (error) {
    if (error instanceof XmlError) return null
    throw error
  }
}

/** The document's nodes as a flat list, the root first and every node before those inside it. */
export function extractAotNodes({ rootTag, rootNode }: AotDocument, sourceText?: string): ExtractedAotNode[] {
  const nodes: ExtractedAotNode[] = []
  const lineAt = createLineCounter(sourceText ?? '')

  function visit(tag: string, element: XmlNode, parentIndex: number, span: ElementSpan | undefined) {
    const name = textOf(element.Name)
    let index = parentIndex
    if (nodes.length === 0 || tag === 'Method' || (/^Ax[A-Z]/.test(tag) && name !== '')) {
      index = nodes.length
      const line = span && { line: lineAt(span.start) }
      nodes.push({ tag, name, parentIndex, properties: readProperties(element), ...line })
    }
    const spans = groupByTag(span?.children ?? [])
    for (const [key, value] of Object.entries(element)) {
      if (!isChildTag(key)) continue
      for (const [position, child] of [value].flat().entries()) {
        if (isNode(child)) visit(key, child, index, spans.get(key)?.[position])
      }
    }
  }

  visit(rootTag, rootNode, -1, sourceText === undefined ? undefined : scanRoot(sourceText, rootTag))
  return nodes
}

function scanRoot(text: string, tag: string): ElementSpan | undefined {
  const root = scanIfWellFormed(text)
  return root?.tag === tag ? root : undefined
}

/** Counts lines incrementally from the previous offset, since most nodes come in document order. */
function createLineCounter(text: string): (offset: number) => number {
  let line = 1
  let at = 0
  return (offset) => {
    while (at < offset) if (text[at++] === '\n') line++
    while (at > offset) if (text[--at] === '\n') line--
    return line
  }
}

const NO_PROPERTIES = new Set(['Name', 'Source', 'Declaration'])

function readProperties(element: XmlNode): Record<string, string> {
  const properties: Record<string, string> = {}
  for (const [key, value] of Object.entries(element)) {
    if (NO_PROPERTIES.has(key) || key === '#text' || key === '__cdata') continue
    const isAttribute = key.startsWith('@_')
    const text = isAttribute ? String(value) : propertyText(value)
    if (isAttribute || text)
      properties[isAttribute ? `@${key.slice(2)}` : key] = text.slice(0, AOT_PROPERTY_VALUE_MAX)
  }
  return properties
}

function propertyText(value: XmlValue | undefined): string {
  if (Array.isArray(value))
    return value.findLast((item): item is string => typeof item === 'string' && item !== '') ?? ''
  if (!isNode(value)) return value ?? ''
  if (!Object.keys(value).every((key) => key === '__cdata' || key === '#text')) return ''
  return textOf(value)
}
