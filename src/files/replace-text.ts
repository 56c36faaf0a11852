import { findChangedLines } from '@tarn-forge/common/changed-lines'
import { Selection } from 'monaco-editor/editor/common/core/selection.js'
import type * as Monaco from 'monaco-editor/editor.js'
import type { TextModel } from '../editor/editor-types'

/** What Undo and Redo select. */
interface Selected {
  before?: Selection[]
  /** Called with what has been replaced in the new text. */
  after?: (replaced: { range: Monaco.Range }[]) => Selection[] | null
}

/**
 * Replaces a document's text as one undoable edit. Only what differs is edited, to preserve cursors, bookmarks and
 * breakpoints. By default, Undo and Redo go to the first change.
 */
export function replaceText(model: TextModel, newText: string, selected: Selected = {}): void {
  const edits = editsTo(model, newText)
  const firstChange = edits.slice(0, 1).map(({ range }) => Selection.fromPositions(range.getStartPosition()))
  const { before = firstChange, after = () => firstChange } = selected
  const { trimAutoWhitespace } = model.getOptions()
  // Otherwise Monaco would remove the indentation of an empty line, in which the user is about to type.
  model.updateOptions({ trimAutoWhitespace: false })
  model.pushStackElement()
  model.pushEditOperations(before, edits, after)
  model.pushStackElement()
  model.updateOptions({ trimAutoWhitespace })
}

/**
 * Like `replaceText`, but Undo can't return to the old text. The document must have nothing to undo. If it has something to
 * redo, another edit must follow, because Redo would change the wrong place.
 */
export function replaceFirstText(model: TextModel, newText: string): void {
  model.applyEdits(editsTo(model, newText))
}

function editsTo(model: TextModel, newText: string) {
  const oldText = model.getValue()
  const text = newText.replace(/\r\n?|\n/g, model.getEOL())
  return findChanges(oldText, text).map((change) => {
    const { start, oldEnd, newEnd, shift } = trim(oldText, text, change)
    const range = Selection.fromPositions(model.getPositionAt(start), model.getPositionAt(oldEnd))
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
  const [oldLines, newLines] = [linesOf(oldText), linesOf(newText)]
  const changes = findChangedLines(oldLines, newLines)
  if (!changes) return [{ start: 0, oldEnd: oldText.length, newEnd: newText.length, shift: 0 }]
  const [oldOffsets, newOffsets] = [offsetsOf(oldLines), offsetsOf(newLines)]
  return changes.map((change) => {
    const start = oldOffsets[change.start]!
    return {
      start,
      oldEnd: oldOffsets[change.end]!,
      newEnd: newOffsets[change.newEnd]!,
      shift: newOffsets[change.newStart]! - start,
    }
  })
}

const linesOf = (text: string) => text.split(/(?<=\n)/)

/** Returns the offset of each line, and that of the end. */
function offsetsOf(lines: string[]): number[] {
  let offset = 0
  return [0, ...lines.map((line) => (offset += line.length))]
}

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
