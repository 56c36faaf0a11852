import { type ChangedLines, findChangedLines } from '@tarn-forge/common/changed-lines'

/** Returns where two texts differ, for `moveLine`. */
export function compareLines(oldText: string, newText: string): ChangedLines[] {
  const [oldLines, newLines] = [oldText, newText].map((text) => text.split(/\r?\n/)) as [string[], string[]]
  const everywhere = { start: 0, end: oldLines.length, newStart: 0, newEnd: newLines.length }
  return findChangedLines(oldLines, newLines) ?? [everywhere]
}

/** Returns the line's number in the new text. What was replaced is found in its place. Numbers start at 1. */
export function moveLine(changes: readonly ChangedLines[], line: number): number {
  const change = changes.findLast(({ start }) => start < line)
  if (!change) return line
  const { start, end, newStart, newEnd } = change
  return line <= end ? Math.min(newStart + line - start, Math.max(newStart + 1, newEnd)) : line + newEnd - end
}
