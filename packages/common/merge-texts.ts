import { diffArrays } from 'diff'

/** Finding the common lines of texts that differ more takes too long. */
const MAX_CHANGED_LINES = 1000

interface Change {
  /** The replaced lines of the base. */
  start: number
  end: number
  lines: string[]
}

/**
 * Combines the changes that two texts make to their common base, line by line. Returns undefined if both change the
 * same lines or insert at the same place. The result has LF line ends.
 */
export function mergeTexts(base: string, one: string, other: string): string | undefined {
  const baseLines = linesOf(base)
  const changes = findChanges(baseLines, linesOf(one))
  const otherChanges = findChanges(baseLines, linesOf(other))
  if (!changes || !otherChanges) return undefined
  for (const change of otherChanges) {
    const same = changes.find((known) => JSON.stringify(known) === JSON.stringify(change))
    if (same) continue
    if (changes.some((known) => overlap(known, change))) return undefined
    changes.push(change)
  }
  const merged = [...baseLines]
  // From the end, so that the positions of earlier changes stay valid.
  for (const { start, end, lines } of changes.sort((a, b) => b.start - a.start || b.end - a.end))
    merged.splice(start, end - start, ...lines)
  return merged.join('\n')
}

const linesOf = (text: string) => text.split(/\r\n?|\n/)

function overlap(one: Change, other: Change): boolean {
  return one.start === other.start || (one.start < other.end && other.start < one.end)
}

function findChanges(base: string[], text: string[]): Change[] | undefined {
  const parts = diffArrays(base, text, { maxEditLength: MAX_CHANGED_LINES })
  if (!parts) return undefined
  const changes: Change[] = []
  let position = 0
  let last: Change | undefined
  for (const { value, added, removed } of parts) {
    if (!added && !removed) last = undefined
    else if (!last) changes.push((last = { start: position, end: position, lines: [] }))
    if (!added) position += value.length
    if (removed) last!.end = position
    if (added) last!.lines.push(...value)
  }
  return changes
}
