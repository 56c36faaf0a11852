// Project files are edited by hand and by other tools, so they are scanned leniently instead of parsed as XML.

import { ATTRIBUTE, ENTITIES, withLineFeeds } from '@tarn-forge/xml-metadata/object-tree'

export interface FoundElement {
  start: number
  end: number
  startTag: string
  /** The raw text between the tags; "" for a self-closing element. */
  content: string
}

/** The pattern for the rest of a tag, up to the first ">" outside quotes. */
export const TAG_REST = `(?:[^>"']|"[^"]*"|'[^']*')*?>`

const NON_ELEMENT_MARKUP = /<!--.*?-->|<!\[CDATA\[(.*?)\]\]>|<\?.*?\?>/gs
const CONTENT_PART = new RegExp(`${NON_ELEMENT_MARKUP.source}|(&#?\\w+;)`, 'gs')
const MAX_CODE_POINT = 0x10ffff

/** Overwrites comments, CDATA sections and processing instructions, so that no search matches them. Offsets are kept. */
export function maskNonElements(text: string): string {
  return text.replace(NON_ELEMENT_MARKUP, (markup) => '\0'.repeat(markup.length))
}

/** Returns the elements with exactly this tag. Each is self-closing or extends to the next end tag of its name. */
export function findElements(text: string, tag: string): FoundElement[] {
  const pattern = new RegExp(`(<${tag}(?=[\\s/>])${TAG_REST})(?:(?<=/>)|(.*?)</${tag}\\s*>)`, 'gs')
  return [...maskNonElements(text).matchAll(pattern)].map((match) => {
    const [whole, startTag = '', content = ''] = match
    const contentStart = match.index + startTag.length
    return {
      start: match.index,
      end: match.index + whole.length,
      startTag,
      content: text.slice(contentStart, contentStart + content.length),
    }
  })
}

/** Returns the decoded text of the first element with this tag. */
export function readProperty(text: string, tag: string): string | undefined {
  const [element] = findElements(text, tag)
  return element && unescapeXml(element.content)
}

/** The attribute's name matches in any letter case. */
export function readAttr(startTag: string, name: string): string | undefined {
  for (const [, , found = '', , quoted = ''] of startTag.matchAll(ATTRIBUTE)) {
    if (found.toLowerCase() === name.toLowerCase()) return unescapeXml(quoted.slice(1, -1))
  }
  return undefined
}

export function commentsIn(text: string): string[] {
  return (text.match(NON_ELEMENT_MARKUP) ?? []).filter((markup) => markup.startsWith('<!--'))
}

/** Decodes references, unwraps CDATA and drops comments. A bare "&" or an unknown entity is kept as text. */
export function unescapeXml(content: string): string {
  return withLineFeeds(content).replace(CONTENT_PART, (_, cdata?: string, reference?: string) =>
    reference ? decodeReference(reference) : (cdata ?? ''),
  )
}

function decodeReference(reference: string): string {
  const name = reference.slice(1, -1)
  const character = ENTITIES.get(name)
  if (character) return character
  // "#x41" becomes "0x41", and "#65" becomes "065".
  const code = name.startsWith('#') ? Number(`0${name.slice(1)}`) : Number.NaN
  return code <= MAX_CODE_POINT ? String.fromCodePoint(code) : reference
}
