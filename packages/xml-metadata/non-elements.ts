export interface NonElement {
  start: number
  end: number
  /** The text inside, without the delimiters. */
  content: string
  kind: 'comment' | 'cdata' | 'instruction'
}

const OPENING = /<!--|<!\[CDATA\[|<\?/g
const KINDS: Record<string, { kind: NonElement['kind']; closing: string }> = {
  '<!--': { kind: 'comment', closing: '-->' },
  '<![CDATA[': { kind: 'cdata', closing: ']]>' },
  '<?': { kind: 'instruction', closing: '?>' },
}

/** Finds comments, CDATA sections and processing instructions. One that is never closed counts as text. */
export function* findNonElements(text: string): Generator<NonElement, void, void> {
  // Without an end for one opening there is none for the later ones either. Not searching again keeps this linear.
  const unclosed = new Set<string>()
  const opening = new RegExp(OPENING)
  for (let match = opening.exec(text); match; match = opening.exec(text)) {
    const { kind, closing } = KINDS[match[0]]!
    const contentEnd = unclosed.has(kind) ? -1 : text.indexOf(closing, opening.lastIndex)
    if (contentEnd < 0) {
      unclosed.add(kind)
      continue
    }
    const end = contentEnd + closing.length
    yield { start: match.index, end, content: text.slice(opening.lastIndex, contentEnd), kind }
    opening.lastIndex = end
  }
}
