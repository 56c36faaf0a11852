import { contentEnd, type ElementSpan, scanIfWellFormed } from '@tarn-forge/xml-metadata/scan-xml'

/** A property in an element's XML, such as `<DataField>Rate</DataField>`. */
export interface MarkupProperty {
  name: string
  value: string
  /** The offset of the value. */
  start: number
  /** The XML element that has the property, then those that enclose it. The last one is the root. */
  path: MarkupElement[]
}

interface MarkupElement {
  tag: string
  /** The offset of its start tag. */
  start: number
  /** Returns the value of a property, or "" if the element doesn't have it. */
  valueOf(property: string): string
}

/** Returns the property whose value the offset touches; null elsewhere and in malformed XML. */
export function propertyAt(text: string, offset: number): MarkupProperty | null {
  return createPropertyFinder(text)(offset)
}

/** Returns a function like `propertyAt` for several offsets. It reads the text once, when it is first called. */
export function createPropertyFinder(text: string): (offset: number) => MarkupProperty | null {
  let root: ElementSpan | 'malformed' | undefined
  return (offset) => {
    root ??= scanIfWellFormed(text) ?? 'malformed'
    const spans: ElementSpan[] = []
    let span = root === 'malformed' ? undefined : root
    while (span) {
      spans.unshift(span)
      span = span.children.find(({ start, end }) => start < offset && offset < end)
    }
    const [property, ...path] = spans
    if (!property || path.length === 0 || !isLeaf(property)) return null
    if (offset < property.openEnd || offset > contentEnd(text, property)) return null
    return {
      name: property.tag,
      value: text.slice(property.openEnd, contentEnd(text, property)),
      start: property.openEnd,
      path: path.map(({ tag, start, children }) => ({
        tag,
        start,
        valueOf(name) {
          const found = children.find((child) => child.tag === name && isLeaf(child))
          return found ? text.slice(found.openEnd, contentEnd(text, found)) : ''
        },
      })),
    }
  }
}

function isLeaf({ children, selfClosed }: ElementSpan): boolean {
  return children.length === 0 && !selfClosed
}
