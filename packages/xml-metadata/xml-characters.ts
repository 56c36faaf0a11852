const FORBIDDEN = /[^\t\n\r\u{20}-\u{d7ff}\u{e000}-\u{fffd}\u{10000}-\u{10ffff}]/u
/** In the first three, a reference is ordinary text. What is not closed extends to the end. */
const SECTION_OR_REFERENCE =
  /<!\[CDATA\[(?:.*?\]\]>|.*)|<!--(?:.*?-->|.*)|<\?(?:.*?\?>|.*)|&#(?:x(?<hex>[\da-f]+)|(?<decimal>\d+));/gis

/**
 * Throws if the text has a character that XML can't hold, such as a backspace, also when it is written as a reference
 * ("&#8;"). No XML parser reads such a document, and neither does the platform.
 */
export function checkXmlCharacters(text: string): void {
  const found = FORBIDDEN.exec(text)
  if (found) throw forbiddenCharacter(text, found.index, found[0].codePointAt(0)!)
  if (!text.includes('&#')) return
  for (const { index, groups = {} } of text.matchAll(SECTION_OR_REFERENCE)) {
    const code = groups.hex ? Number.parseInt(groups.hex, 16) : Number(groups.decimal ?? SPACE)
    if (code > LAST_CODE || FORBIDDEN.test(String.fromCodePoint(code)))
      throw forbiddenCharacter(text, index, code)
  }
}

const SPACE = 0x20
const LAST_CODE = 0x10ffff

function forbiddenCharacter(text: string, index: number, code: number) {
  const line = text.slice(0, index).split('\n').length
  const name = `U+${code.toString(16).toUpperCase().padStart(4, '0')}`
  return new Error(`line ${line} has the character ${name}, which XML can't hold; remove it`)
}
