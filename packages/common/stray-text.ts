/** A comment, or text that is neither code nor the value of a property, in the XML of an element. */
export interface StrayText {
  kind: 'text' | 'comment'
  start: number
  end: number
}

/** The number of attributes is limited, because a regular expression can't repeat a group without end. */
const NAME_AND_ATTRIBUTES = String.raw`[A-Za-z_][\w:.-]*(?:\s+[\w:.-]+\s*=\s*(?:"[^"<]*"|'[^'<]*')){0,99}\s*`
const TAG = `</?${NAME_AND_ATTRIBUTES}/?>`
/** The lists of code have no value, even without an element inside. */
const PROPERTY = String.raw`<(?!(?:Methods|SourceCode)[\s>])${NAME_AND_ATTRIBUTES}>[^<]*</[\w:.-]+\s*>`
const MARKUP = new RegExp(`${PROPERTY}|${TAG}`, 'y')
const SECTION = /<(?:!\[CDATA\[(?:.*?\]\]>|.*)|\?(?:.*?\?>|.*))/sy
const COMMENT = /<!--(?:.*?-->|.*)/sy
/** X++ that is typed between elements can have tags in its comments and strings, and "<" in its conditions. */
const TEXT = new RegExp(
  String.raw`[^<"'/]+|//[^\n]*|/\*(?:.*?\*/|.*)|"(?:[^"\\\n]|\\.)*"?|'(?:[^'\\\n]|\\.)*'?|/|<(?!${TAG.slice(1)}|!--|!\[CDATA\[|\?)`,
  'sy',
)

/**
 * Returns what the platform ignores in the XML of an element, and its tools delete, in document order. Their own files
 * have nothing of the kind. The text need not be well-formed. Other documents give an empty list.
 */
export function findStrayText(xml: string): StrayText[] {
  const found: StrayText[] = []
  let isElement = false
  let at = 0
  const skip = (pattern: RegExp) => {
    pattern.lastIndex = at
    if (!pattern.test(xml)) return false
    at = pattern.lastIndex
    return true
  }
  for (;;) {
    while (xml.charCodeAt(at) <= SPACE || xml.charCodeAt(at) === BYTE_ORDER_MARK) at++
    if (at >= xml.length) return isElement ? found : []
    const start = at
    if (skip(MARKUP)) {
      isElement ||= xml.startsWith('<Ax', start)
      if (!isElement) return []
    } else if (!skip(SECTION)) {
      const kind = skip(COMMENT) ? 'comment' : 'text'
      if (kind === 'text') while (skip(TEXT));
      found.push({ kind, start, end: start + xml.slice(start, at).trimEnd().length })
    }
  }
}

const SPACE = 0x20
const BYTE_ORDER_MARK = 0xfeff
