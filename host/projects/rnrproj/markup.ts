// Project files are edited by hand and by other tools, so they are scanned leniently instead of parsed as XML.

import { findNonElements, type NonElement } from '@tarn-forge/xml-metadata/non-elements'
import { ATTRIBUTE, ENTITIES, withLineFeeds } from '@tarn-forge/xml-metadata/object-tree'
import { escapeAttribute, escapeText } from '@tarn-forge/xml-metadata/write-xml'

export interface FoundXmlElement {
  start: number
  end: number
  startTag: string
  /** The raw text between the tags; "" for a self-closing element. */
  content: string
}

/**
 * The pattern for the rest of a tag, up to the first ">" outside quotes. It ends at a "<", which no tag contains, so that
 * many tags without an end are not each searched to the end of the file.
 */
export const TAG_REST = `(?:[^<>"']|"[^<"]*"|'[^<']*')*?>`

const REFERENCE = /&#?\w+;/g
const MAX_CODE_POINT = 0x10ffff

/** Overwrites comments, CDATA sections and processing instructions, so that no search matches them. Offsets are kept. */
export function maskNonElements(text: string): string {
  let characters: Uint16Array | undefined
  for (const { start, end } of findNonElements(text)) {
    characters ??= new Uint16Array(new Uint8Array(Buffer.from(text, 'utf16le')).buffer)
    for (let at = start; at < end; at++) characters[at] = 0
  }
  return characters ? Buffer.from(characters.buffer).toString('utf16le') : text
}

/** Returns the elements with exactly this tag. Each is self-closing or extends to the next end tag of its name. */
export function findXmlElements(
  text: string,
  tag: string,
  masked = maskNonElements(text),
): FoundXmlElement[] {
  return [...scanElements(text, tag, masked)]
}

function* scanElements(text: string, tag: string, masked: string): Generator<FoundXmlElement, void, void> {
  // This is much faster than the pattern, and most searches are for tags that the text doesn't have.
  if (!masked.includes(`<${tag}`)) return
  const nextStart = new RegExp(`<${tag}(?=[\\s/>])${TAG_REST}`, 'g')
  const nextEnd = new RegExp(`</${tag}\\s*>`, 'g')
  let hasEnd = true
  for (let match = nextStart.exec(masked); match; match = nextStart.exec(masked)) {
    const [startTag] = match
    const contentStart = nextStart.lastIndex
    if (startTag.endsWith('/>')) {
      yield { start: match.index, end: contentStart, startTag, content: '' }
      continue
    }
    nextEnd.lastIndex = contentStart
    const endTag = hasEnd && nextEnd.exec(masked)
    if (endTag) {
      nextStart.lastIndex = nextEnd.lastIndex
      const content = text.slice(contentStart, endTag.index)
      yield { start: match.index, end: nextEnd.lastIndex, startTag, content }
    } else hasEnd = false
  }
}

/** Returns the decoded text of the first element with this tag. */
export function readProperty(text: string, tag: string, masked = maskNonElements(text)): string | undefined {
  const [element] = scanElements(text, tag, masked)
  return element && unescapeXml(element.content)
}

/** The attribute's name matches in any letter case. */
export function readAttr(startTag: string, name: string): string | undefined {
  for (const [, , found = '', , quoted = ''] of startTag.matchAll(ATTRIBUTE)) {
    if (found.toLowerCase() === name.toLowerCase()) return unescapeXml(quoted.slice(1, -1))
  }
  return undefined
}

/** Returns the start tag with another value of an attribute that it has. */
export function replaceAttr(startTag: string, name: string, value: string): string {
  return startTag.replace(ATTRIBUTE, (whole, space: string, found: string, equals: string) =>
    found.toLowerCase() === name.toLowerCase()
      ? `${space}${found}${equals}"${escapeAttribute(value)}"`
      : whole,
  )
}

/** Changes the text of an element that was found in `text`. Its attributes and comments are kept. */
export function replaceContent(text: string, element: FoundXmlElement, tag: string, value: string): string {
  const { start, end, startTag, content } = element
  const endTag = text.slice(start + startTag.length + content.length, end) || `</${tag}>`
  const changed = escapeText(value) + commentsIn(content).join('')
  return text.slice(0, start) + openStartTag(startTag) + changed + endTag + text.slice(end)
}

/** Returns the start tag of an element with content. */
export function openStartTag(startTag: string): string {
  return startTag.endsWith('/>') ? `${startTag.slice(0, -2).trimEnd()}>` : startTag
}

function commentsIn(text: string): string[] {
  return [...findNonElements(text)]
    .filter(({ kind }) => kind === 'comment')
    .map(({ start, end }) => text.slice(start, end))
}

/** Decodes references, unwraps CDATA and drops comments. A bare "&" or an unknown entity is kept as text. */
export function unescapeXml(content: string): string {
  const lines = withLineFeeds(content)
  return replaceNonElements(
    lines,
    ({ kind, contentStart, contentEnd }) => (kind === 'cdata' ? lines.slice(contentStart, contentEnd) : ''),
    (text) => text.replace(REFERENCE, decodeReference),
  )
}

function replaceNonElements(
  text: string,
  replace: (markup: NonElement) => string,
  convertText = (between: string) => between,
): string {
  let result = ''
  let end = 0
  for (const markup of findNonElements(text)) {
    result += convertText(text.slice(end, markup.start)) + replace(markup)
    end = markup.end
  }
  return result + convertText(text.slice(end))
}

function decodeReference(reference: string): string {
  const name = reference.slice(1, -1)
  const character = ENTITIES.get(name)
  if (character) return character
  // "#x41" becomes "0x41", and "#65" becomes "065".
  const code = name.startsWith('#') ? Number(`0${name.slice(1)}`) : Number.NaN
  return code <= MAX_CODE_POINT ? String.fromCodePoint(code) : reference
}
