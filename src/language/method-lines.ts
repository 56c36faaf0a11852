import { isAxClassXml } from '@tarn-forge/common/ax-class-xml'
import { tokenizeXppLine, XppLineState } from './xpp-tokens'

const SOURCE_START = /<Source>\s*<!\[CDATA\[/g

/** Returns the lines with the names of a class file's first methods, counted from 1; none for other files. */
export function methodLines(text: string, limit: number): number[] {
  const found: number[] = []
  if (!isAxClassXml(text)) return found
  let line = 1
  let lineEnd = text.indexOf('\n')
  for (const { index, 0: opening } of text.matchAll(SOURCE_START)) {
    let start = index + opening.length
    const end = text.indexOf(']]>', start)
    if (end < 0 || found.length === limit) break
    for (; lineEnd >= 0 && lineEnd < start; lineEnd = text.indexOf('\n', lineEnd + 1)) line++

    const declaresMethod = createHeaderScanner()
    let methodLine = line
    while (start < end) {
      const next = text.indexOf('\n', start)
      const stop = next < 0 ? end : Math.min(next, end)
      if (declaresMethod(text.slice(start, stop))) {
        found.push(methodLine)
        break
      }
      start = stop + 1
      methodLine++
    }
  }
  return found
}

/** The returned function is called with the lines of a method in turn, until it returns true for the name's line. */
function createHeaderScanner() {
  let state = new XppLineState()
  let attributeDepth = 0
  return (line: string) => {
    const { tokens, endState } = tokenizeXppLine(line, state)
    state = endState
    // A macro definition can have parentheses as well.
    if (/^\s*#/.test(line)) return false
    return tokens.some(({ scopes, startIndex }, index) => {
      if (scopes === 'delimiter.bracket')
        for (const bracket of line.slice(startIndex, tokens[index + 1]?.startIndex))
          attributeDepth += bracket === '[' ? 1 : -1
      // The first parenthesis outside the attributes follows the name.
      return scopes === 'delimiter.parenthesis' && attributeDepth === 0
    })
  }
}
