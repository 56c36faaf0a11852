import { diffArrays } from 'diff'

/** Finding the common lines of texts that differ more takes too long. */
const MAX_CHANGED_LINES = 1000

/** Lines of the old text, and those of the new text that replace them. Either can be none. Positions start at 0. */
export interface ChangedLines {
  start: number
  end: number
  newStart: number
  newEnd: number
}

/** Returns where the lines of two texts differ, in order, or undefined if they differ too much. */
export function findChangedLines(oldLines: string[], newLines: string[]): ChangedLines[] | undefined {
  const parts = diffArrays(oldLines, newLines, { maxEditLength: MAX_CHANGED_LINES })
  if (!parts) return undefined
  const changes: ChangedLines[] = []
  let [end, newEnd] = [0, 0]
  let last: ChangedLines | undefined
  for (const { value, added, removed } of parts) {
    if (!added && !removed) last = undefined
    else if (!last) changes.push((last = { start: end, end, newStart: newEnd, newEnd }))
    if (!added) end += value.length
    if (!removed) newEnd += value.length
    if (last) Object.assign(last, { end, newEnd })
  }
  return changes
}
