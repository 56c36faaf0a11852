import { diffArrays } from 'diff'

/** Lines of the old text that were replaced by others. Without removed lines, the added ones are before `line`. */
export interface LineHunk {
  /** Starts at 1. */
  line: number
  removed: number
  added: number
}

/** Finding the common lines of texts that differ more takes too long. */
const MAX_CHANGED_LINES = 1000

/** Returns where two texts differ. The order is that of the lines. */
export function findLineHunks(oldText: string, newText: string): LineHunk[] {
  const [oldLines, newLines] = [oldText, newText].map((text) => text.split(/\r?\n/)) as [string[], string[]]
  const parts = diffArrays(oldLines, newLines, { maxEditLength: MAX_CHANGED_LINES })
  if (!parts) return [{ line: 1, removed: oldLines.length, added: newLines.length }]
  const hunks: LineHunk[] = []
  let line = 1
  let last: LineHunk | undefined
  for (const { value, added, removed } of parts) {
    if (!added && !removed) last = undefined
    else {
      if (!last) hunks.push((last = { line, removed: 0, added: 0 }))
      last[added ? 'added' : 'removed'] += value.length
    }
    if (!added) line += value.length
  }
  return hunks
}

/** Returns the line's number in the new text. What was replaced is found in its place. */
export function moveLine(hunks: readonly LineHunk[], line: number): number {
  let shift = 0
  for (const { line: start, removed, added } of hunks) {
    if (line < start) break
    if (line < start + removed) return start + shift + Math.min(line - start, Math.max(0, added - 1))
    shift += added - removed
  }
  return line + shift
}
