// Unterminated constructs match up to the next "<" or the end of the text, which keeps the scan linear.
const MARKUP =
  /<!\[CDATA\[[\s\S]*?(?:\]\]>|$)|<!--[\s\S]*?(?:-->|$)|<(\/?)([\w:.-]+)(?![\w:.-])[^<>]*?(\/?)>/g
/** How far up the stack of open elements an end tag looks for its start tag. */
const MAX_UNCLOSED = 30
/** A text with more nested elements is damaged. Reading on would take long and find nothing. */
const MAX_DEPTH = 1000

interface OpenElement {
  name: string
  /** Counted from 1. */
  line: number
}

/** Returns 1-based folding ranges for multi-line XML elements. The closing tag stays visible. */
export function markupFolds(text: string): { start: number; end: number }[] {
  const folds: { start: number; end: number }[] = []
  scanElements(text, (start, endLine) => {
    if (endLine - 1 > start) folds.push({ start, end: endLine - 1 })
  })
  return folds
}

/** Returns the line of the innermost element that `text` leaves open; undefined inside a comment or CDATA section. */
export function lineOfOpenElement(text: string): number | undefined {
  return scanElements(text).at(-1)?.line
}

/** Returns the elements that are still open at the end of the text; none inside a comment or CDATA section. */
function scanElements(text: string, onClosed?: (line: number, endLine: number) => void): OpenElement[] {
  const open: OpenElement[] = []
  let line = 1
  let lineEnd = text.indexOf('\n')
  for (const { index, 0: markup, 1: slash, 2: name, 3: isEmpty } of text.matchAll(MARKUP)) {
    for (; lineEnd >= 0 && lineEnd < index; lineEnd = text.indexOf('\n', lineEnd + 1)) line++
    if (!name) {
      if (!markup.endsWith(markup.startsWith('<!--') ? '-->' : ']]>')) return []
    } else if (isEmpty) {
      // An empty element has no content.
    } else if (!slash) {
      if (open.push({ name, line }) > MAX_DEPTH) return []
    } else if (open.slice(-MAX_UNCLOSED).some((element) => element.name === name)) {
      // Unclosed elements are skipped, so that the enclosing ones still fold correctly.
      let element = open.pop()!
      while (element.name !== name) element = open.pop()!
      onClosed?.(element.line, line)
    }
  }
  return open
}
