import { findChangedLines } from './changed-lines'

interface Change {
  /** The replaced lines of the base. */
  start: number
  end: number
  lines: string[]
}

/**
 * Combines the changes that two texts make to their common base, line by line. Returns undefined if both change the
 * same lines or lines next to each other, as git does: what one adds could belong to what the other has replaced. The
 * result has LF line ends.
 */
export function mergeTexts(base: string, one: string, other: string): string | undefined {
  const baseLines = linesOf(base)
  const changes = findChanges(baseLines, linesOf(one))
  const otherChanges = findChanges(baseLines, linesOf(other))
  if (!changes || !otherChanges) return undefined
  for (const change of otherChanges) {
    const touching = changes.find((known) => touch(known, change))
    if (!touching) changes.push(change)
    else if (JSON.stringify(touching) !== JSON.stringify(change)) return undefined
  }
  const merged = [...baseLines]
  // From the end, so that the positions of earlier changes stay valid.
  for (const { start, end, lines } of changes.sort((a, b) => b.start - a.start || b.end - a.end))
    merged.splice(start, end - start, ...lines)
  return merged.join('\n')
}

const linesOf = (text: string) => text.split(/\r\n?|\n/)

function touch(one: Change, other: Change): boolean {
  return one.start <= other.end && other.start <= one.end
}

function findChanges(base: string[], text: string[]): Change[] | undefined {
  return findChangedLines(base, text)?.map(({ start, end, newStart, newEnd }) => ({
    start,
    end,
    lines: text.slice(newStart, newEnd),
  }))
}
