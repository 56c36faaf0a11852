// Unterminated constructs match up to the next "<" or the end of the text, which keeps the scan linear.
const MARKUP =
  /<!\[CDATA\[[\s\S]*?(?:\]\]>|$)|<!--[\s\S]*?(?:-->|$)|<(\/?)([\w:.-]+)(?![\w:.-])[^<>]*?(\/?)>/g
/** How far up the stack of open elements an end tag looks for its start tag. */
const MAX_UNCLOSED = 100

/** Returns 1-based folding ranges for multi-line XML elements. The closing tag stays visible. */
export function markupFolds(text: string): { start: number; end: number }[] {
  const folds: { start: number; end: number }[] = []
  const open: { name: string; line: number }[] = []
  let line = 1
  let lineEnd = text.indexOf('\n')
  for (const { index, 1: slash, 2: name, 3: isEmpty } of text.matchAll(MARKUP)) {
    for (; lineEnd >= 0 && lineEnd < index; lineEnd = text.indexOf('\n', lineEnd + 1)) line++
    if (!name || isEmpty) continue
    if (!slash) open.push({ name, line })
    // Skip unclosed elements so that the enclosing ones still fold correctly.
    else if (open.slice(-MAX_UNCLOSED).some((element) => element.name === name)) {
      let element = open.pop()!
      while (element.name !== name) element = open.pop()!
      if (line - 1 > element.line) folds.push({ start: element.line, end: line - 1 })
    }
  }
  return folds
}
