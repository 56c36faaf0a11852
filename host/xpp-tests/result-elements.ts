// A tolerant XML scanner for result files, which may be cut off or malformed. Its time is linear in the input.
import { decodeEntities } from '@tarn-forge/xml-metadata/designer/report/decode-entities'

export interface ResultElement {
  /** Decoded values by lower-case name. */
  attributes: Map<string, string>
  /** The markup between the tags; empty for a self-closing element. */
  content: string
}

const CDATA_OR_COMMENT = /<!\[CDATA\[(.*?)(?:\]\]>|$)|<!--.*?(?:-->|$)/gs
const ATTRIBUTE = /(?<![\w:.-])([A-Za-z_:][\w:.-]*)\s*=\s*"([^"]*)"/g

/** Removes comments and turns CDATA sections into escaped text, so that nothing in them is taken for a tag. */
export function flattenSections(xml: string): string {
  return xml.replace(CDATA_OR_COMMENT, (_section, cdata = '') =>
    cdata.replaceAll('&', '&amp;').replaceAll('<', '&lt;'),
  )
}

/**
 * Returns a function that yields the elements with one of these names ("a|b"). An element ends at the first end tag
 * of its name; without one it is skipped.
 */
export function elementScanner(names: string, { ignoreCase = false } = {}) {
  const flags = ignoreCase ? 'gi' : 'g'
  const startTag = new RegExp(`<(${names})(?=[\\s/>])([^<>"]*(?:"[^"<]*"[^<>"]*)*)>`, flags)
  const endTags = new Map(
    names.split('|').map((name) => [name.toLowerCase(), new RegExp(`</${name}\\s*>`, flags)]),
  )

  return function* scan(xml: string): Generator<ResultElement, undefined> {
    // Searching for a missing end tag again at every start tag would take quadratic time.
    const exhausted = new Set<RegExp>()
    let position = 0
    while (true) {
      const start = matchFrom(startTag, xml, position)
      if (!start) return
      const [tag, name = '', attributeText = ''] = start
      position = start.index + tag.length
      let content = ''
      if (!attributeText.endsWith('/')) {
        const endTag = endTags.get(name.toLowerCase())!
        const end = exhausted.has(endTag) ? null : matchFrom(endTag, xml, position)
        if (!end) {
          exhausted.add(endTag)
          continue
        }
        content = xml.slice(position, end.index)
        position = end.index + end[0].length
      }
      yield { attributes: parseAttrs(attributeText), content }
    }
  }
}

/** Returns the decoded and trimmed content. */
export function textOf({ content }: ResultElement): string {
  return decodeEntities(content).trim()
}

function parseAttrs(text: string): Map<string, string> {
  const attributes = new Map<string, string>()
  for (const [, name = '', value = ''] of text.matchAll(ATTRIBUTE))
    attributes.set(name.toLowerCase(), decodeEntities(value))
  return attributes
}

function matchFrom(pattern: RegExp, text: string, position: number) {
  pattern.lastIndex = position
  return pattern.exec(text)
}
