import { diffArrays } from 'diff'
import type { TextModel } from '../editor/editor-types'

/** Finding the common lines of texts that differ more takes too long. */
const MAX_CHANGED_LINES = 1000

/**
 * Replaces a document's text as one undoable edit. Only what differs is edited, to preserve cursors, bookmarks and
 * breakpoints.
 */
export function replaceText(model: TextModel, newText: string): void {
  model.pushStackElement()
  model.pushEditOperations(null, editsTo(model, newText), () => null)
  model.pushStackElement()
}

/** Like `replaceText`, but Undo can't return to the old text. The document must have nothing to undo. */
export function replaceFirstText(model: TextModel, newText: string): void {
  model.applyEdits(editsTo(model, newText))
}

function editsTo(model: TextModel, newText: string) {
  const oldText = model.getValue()
  const text = newText.replace(/\r\n?|\n/g, model.getEOL())
  return findChanges(oldText, text).map((change) => {
    const { start, oldEnd, newEnd, shift } = trim(oldText, text, change)
    const from = model.getPositionAt(start)
    const to = model.getPositionAt(oldEnd)
    const range = {
      startLineNumber: from.lineNumber,
      startColumn: from.column,
      endLineNumber: to.lineNumber,
      endColumn: to.column,
    }
    return { range, text: text.slice(start + shift, newEnd) }
  })
}

/** A range of the old text, and the end of what replaces it. It starts `shift` characters later in the new text. */
interface Change {
  start: number
  oldEnd: number
  newEnd: number
  shift: number
}

/** Returns the ranges of lines that differ. */
function findChanges(oldText: string, newText: string): Change[] {
  const parts = diffArrays(linesOf(oldText), linesOf(newText), { maxEditLength: MAX_CHANGED_LINES })
  if (!parts) return [{ start: 0, oldEnd: oldText.length, newEnd: newText.length, shift: 0 }]
  const changes: Change[] = []
  let oldEnd = 0
  let newEnd = 0
  let last: Change | undefined
  for (const { value, added, removed } of parts) {
    const length = value.reduce((sum, line) => sum + line.length, 0)
    if (!added && !removed) last = undefined
    else if (!last) changes.push((last = { start: oldEnd, oldEnd, newEnd, shift: newEnd - oldEnd }))
    if (!added) oldEnd += length
    if (!removed) newEnd += length
    if (last) Object.assign(last, { oldEnd, newEnd })
  }
  return changes
}

const linesOf = (text: string) => text.split(/(?<=\n)/)

/** Leaves out what both texts have in common at the start and at the end of a change. */
function trim(oldText: string, newText: string, { start, oldEnd, newEnd, shift }: Change): Change {
  const shorter = Math.min(oldEnd - start, newEnd - start - shift)
  let before = 0
  while (before < shorter && oldText[start + before] === newText[start + shift + before]) before++
  if (splitsSurrogatePair(oldText, start + before)) before--
  let after = 0
  while (after < shorter - before && oldText[oldEnd - 1 - after] === newText[newEnd - 1 - after]) after++
  if (splitsSurrogatePair(oldText, oldEnd - after)) after--
  return { start: start + before, oldEnd: oldEnd - after, newEnd: newEnd - after, shift }
}

/** Monaco doesn't allow an edit to start or end inside a surrogate pair. */
const splitsSurrogatePair = (text: string, at: number) =>
  /[\uDC00-\uDFFF]/.test(text.charAt(at)) && /[\uD800-\uDBFF]/.test(text.charAt(at - 1))
