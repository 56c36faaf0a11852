import { findXmlElements, maskNonElements, TAG_REST } from './markup'

/** A group that is a child of the root, or the text between two of them. */
export interface Segment {
  text: string
  /** Absent for text that isn't a group. */
  tag?: 'propertygroup' | 'itemgroup'
}

/** The parts add up to the whole text. */
export interface ProjectDocument {
  /** Up to and including the root's start tag. */
  header: string
  segments: Segment[]
  /** From the root's end tag on, or from the first child whose end is missing. It is never changed. */
  footer: string
}

/** Returns whether `mergeProject` can rewrite the text. */
export function isMergeableProjectDocument(text: string): boolean {
  return splitProjectDocument(text) !== null
}

/** Returns null for a document that can't be rewritten safely. */
export function splitProjectDocument(text: string, masked = maskNonElements(text)): ProjectDocument | null {
  const root = new RegExp(`<Project\\b${TAG_REST}`).exec(masked)
  const rootEnd = [...masked.matchAll(/<\/Project\s*>/g)].at(-1)
  if (!root || root[0].endsWith('/>') || !rootEnd) return null
  const bodyStart = root.index + root[0].length
  if (rootEnd.index < bodyStart) return null

  const segments = splitSegments(text.slice(bodyStart, rootEnd.index), masked.slice(bodyStart, rootEnd.index))
  // An item that is read but can't be removed, such as one inside <Choose>, would be duplicated by every rewrite.
  const removable = segments.flatMap((segment) => itemsOf(segment))
  if (removable.length !== (masked.match(/<XppElement[\s/>]/g) ?? []).length) return null

  const footerStart = segments.reduce((offset, segment) => offset + segment.text.length, bodyStart)
  return { header: text.slice(0, bodyStart), segments, footer: text.slice(footerStart) }
}

/** Returns the element references of a segment that is an item group. */
export function itemsOf({ tag, text }: Segment) {
  return tag === 'itemgroup' ? findXmlElements(text, 'XppElement') : []
}

/** Stops before an element, comment or CDATA section whose end is missing. */
function splitSegments(body: string, masked: string): Segment[] {
  const nextMarkup = /<(?:([a-z_][\w:.-]*)|!--|!\[CDATA\[)|$/gi
  const segments: Segment[] = []
  let textStart = 0
  for (let at = 0; ; ) {
    nextMarkup.lastIndex = at
    const { index: start, 1: name } = nextMarkup.exec(masked)!
    const end = name ? elementEndAt(masked, start) : undefined
    if (end === undefined) return [...segments, { text: body.slice(textStart, start) }]
    const tag = name!.toLowerCase()
    if (tag === 'propertygroup' || tag === 'itemgroup') {
      segments.push({ text: body.slice(textStart, start) }, { text: body.slice(start, end), tag })
      textStart = end
    }
    at = end
  }
}

const NEXT_TAG = new RegExp(`[^<]*(<(?!!--|!\\[CDATA\\[)${TAG_REST})`, 'y')

/** Counts the nesting depth only; the names of end tags are not compared. */
function elementEndAt(masked: string, start: number): number | undefined {
  NEXT_TAG.lastIndex = start
  let depth = 0
  do {
    const tag = NEXT_TAG.exec(masked)?.[1]
    if (!tag) return undefined
    if (tag.startsWith('</')) depth--
    else if (!tag.endsWith('/>') && !/^<[?!]/.test(tag)) depth++
  } while (depth > 0)
  return NEXT_TAG.lastIndex
}
