/** A zero-based position in a text. Characters are UTF-16 code units, as editors and protocols count. */
export interface Position {
  line: number
  character: number
}

/**
 * Turns offsets into positions and back. Only "\n" ends a line; a "\r" before it is the line's last
 * character, so that positions in a text with CR LF agree with those of an editor.
 */
export class LineStarts {
  private known?: Int32Array

  constructor(private readonly text: string) {}

  /** Computed lazily, because many texts never need a position. */
  private get starts(): Int32Array {
    this.known ??= findLineStarts(this.text)
    return this.known
  }

  get lineCount(): number {
    return this.starts.length
  }

  /** The line that holds the offset. */
  lineAt(offset: number): number {
    const { starts } = this
    let low = 0
    let high = starts.length - 1
    while (low < high) {
      const middle = (low + high + 1) >> 1
      if (starts[middle]! <= offset) low = middle
      else high = middle - 1
    }
    return low
  }

  positionAt(offset: number): Position {
    const line = this.lineAt(offset)
    return { line, character: offset - this.startOf(line) }
  }

  /** Where the line begins; the text's length for a line beyond the last one. */
  startOf(line: number): number {
    return this.starts[line] ?? this.text.length
  }

  /** The offset of a position. The character is not clamped to the length of its line. */
  offsetAt(line: number, character: number): number {
    const start = this.starts[line]
    return start === undefined ? this.text.length : start + character
  }
}

/** Counts the lines first: an array that grows takes ten times as long, which matters for a million of them. */
function findLineStarts(text: string): Int32Array {
  let lines = 1
  for (let at = 0; at < text.length; at++) if (text.charCodeAt(at) === NEWLINE) lines++
  const starts = new Int32Array(lines)
  for (let at = 0, line = 1; line < lines; at++) if (text.charCodeAt(at) === NEWLINE) starts[line++] = at + 1
  return starts
}

const NEWLINE = 10
