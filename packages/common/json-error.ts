type Expected = 'value' | 'name' | 'colon' | 'comma' | 'end'

/** A token and the white space before it. Its group is set for punctuation. */
const TOKEN =
  /[ \t\r\n]*(?:([{}[\],:])|"(?:[^"\\\t\r\n]|\\.)*"|(?:-?(?:0|[1-9]\d*)(?:\.\d+)?(?:[eE][+-]?\d+)?|true|false|null)\b)/y

const REASONS: Record<Expected, string> = {
  value: 'a value is expected here',
  name: 'a name in double quotes is expected here',
  colon: 'a colon is missing after the name',
  comma: 'a comma or a closing bracket is missing after the value',
  end: 'there is more text after the last closing bracket',
}

/**
 * Describes the first syntax error of a text that `JSON.parse` refuses, with its line. Unlike the parser's message, the
 * description never quotes the text, which can hold secrets.
 */
export function describeJsonError(text: string): string {
  const open: string[] = []
  let expected: Expected = 'value'
  let isAfterOpening = false
  let end = 0
  for (;;) {
    TOKEN.lastIndex = end
    const match = TOKEN.exec(text)
    if (!match) break
    const [token, mark] = match
    const next = expectedAfter(mark, token.endsWith('"'))
    if (!next) break
    expected = next
    isAfterOpening = mark === '{' || mark === '['
    end = TOKEN.lastIndex
  }
  // Something is missing where the last token ends; anything else is wrong where the next one begins.
  const isMissing = expected === 'comma' || expected === 'colon'
  const at = isMissing ? end : text.length - text.slice(end).trimStart().length
  return `line ${text.slice(0, at).split('\n').length}: ${REASONS[expected]}`

  function expectedAfter(mark: string | undefined, isText: boolean): Expected | undefined {
    const innermost = open.at(-1)
    if (mark === '}' || mark === ']') {
      if (innermost !== (mark === '}' ? '{' : '[') || !(isAfterOpening || expected === 'comma')) return
      open.pop()
      return open.length > 0 ? 'comma' : 'end'
    }
    if (mark === ',') return expected === 'comma' ? (innermost === '{' ? 'name' : 'value') : undefined
    if (mark === ':') return expected === 'colon' ? 'value' : undefined
    if (expected === 'name') return isText ? 'colon' : undefined
    if (expected !== 'value') return
    if (mark === undefined) return innermost ? 'comma' : 'end'
    open.push(mark)
    return mark === '{' ? 'name' : 'value'
  }
}
