// Every piece ends at the next one or takes all the rest, so that a text full of open ends is read once.
const MARKUP = /<!\[CDATA\[[\s\S]*?(?:\]\]>|$)|<!--[\s\S]*?(?:-->|$)|<(\/?)([\w:.-]+)[^<>]*?(\/?)>/g
/** How many elements may have been left open before an end tag. */
const MOST_UNCLOSED = 100

/** The elements of an XML text that go over several lines; lines count from 1. The closing tag stays in view. */
export function markupFolds(text: string): { start: number; end: number }[] {
  const folds: { start: number; end: number }[] = []
  const open: { name: string; line: number }[] = []
  let line = 1
  let counted = 0
  for (const { index, 1: slash, 2: name, 3: isEmpty } of text.matchAll(MARKUP)) {
    for (let at = text.indexOf('\n', counted); at >= 0 && at < index; at = text.indexOf('\n', counted)) {
      line++
      counted = at + 1
    }
    if (!name || isEmpty) continue
    if (!slash) open.push({ name, line })
    // A tag without its end is left out, and those around it stay right.
    else if (open.slice(-MOST_UNCLOSED).some((element) => element.name === name)) {
      let element = open.pop()!
      while (element.name !== name) element = open.pop()!
      if (line - 1 > element.line) folds.push({ start: element.line, end: line - 1 })
    }
  }
  return folds
}
