export interface NonElement {
  start: number
  end: number
  /** The range between the delimiters. */
  contentStart: number
  contentEnd: number
  kind: 'comment' | 'cdata' | 'instruction'
}

const EXCLAMATION = 0x21
const QUESTION = 0x3f

const KINDS = [
  { kind: 'comment', opening: '<!--', closing: '-->' },
  { kind: 'cdata', opening: '<![CDATA[', closing: ']]>' },
  { kind: 'instruction', opening: '<?', closing: '?>' },
] as const

/** Finds comments, CDATA sections and processing instructions. One that is never closed counts as text. */
export function* findNonElements(text: string): Generator<NonElement, void, void> {
  // Without an end for one opening there is none for the later ones either. Not searching again keeps this linear.
  const unclosed = new Set<string>()
  for (let start = text.indexOf('<'); start >= 0; start = text.indexOf('<', start)) {
    const next = text.charCodeAt(start + 1)
    const found =
      next === EXCLAMATION || next === QUESTION
        ? KINDS.find(({ opening }) => text.startsWith(opening, start))
        : undefined
    const contentStart = start + (found?.opening.length ?? 1)
    const contentEnd = found && !unclosed.has(found.kind) ? text.indexOf(found.closing, contentStart) : -1
    if (found && contentEnd >= 0) {
      const end = contentEnd + found.closing.length
      yield { start, end, contentStart, contentEnd, kind: found.kind }
      start = end
    } else {
      if (found) unclosed.add(found.kind)
      start = contentStart
    }
  }
}
