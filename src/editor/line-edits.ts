import { findChangedLines } from '@tarn-forge/common/changed-lines'
import type { TextModel } from './editor-types'

/** An edit that changed the number of lines in a document. */
export interface LineEdit {
  line: number
  /** 1 for an edit in the indentation, because it moves the line's statement as a whole. */
  column: number
  removedLineBreaks: number
  addedLineBreaks: number
}

/** The line edits that one change of the text has made, in the order in which they were applied. */
export interface LineChange {
  edits: LineEdit[]
  /** The model's version after the change. */
  versionId: number
  /** The model's alternative versions, to which Undo and Redo return. */
  before: number
  after: number
}

/** Calls the listener after every change that has moved lines. It is removed with the model. */
export function onLineChange(model: TextModel, listener: (change: LineChange) => void): void {
  let before = model.getAlternativeVersionId()
  model.onDidChangeContent(({ versionId, changes }) => {
    const after = model.getAlternativeVersionId()
    const edits = changes
      .map(({ range, text }) => ({
        line: range.startLineNumber,
        column: range.startColumn,
        removedLineBreaks: range.endLineNumber - range.startLineNumber,
        addedLineBreaks: text.split('\n').length - 1,
      }))
      .filter((edit) => edit.removedLineBreaks !== edit.addedLineBreaks)
      .map((edit, index, all) => {
        const line = all.slice(index + 1).reduce(lineAfterEdit, edit.line)
        const before =
          line <= model.getLineCount() ? model.getLineContent(line).slice(0, edit.column - 1) : ''
        return before.trim() === '' ? { ...edit, column: 1 } : edit
      })
    if (edits.length > 0) listener({ edits, versionId, before, after })
    before = after
  })
}

/**
 * Returns the change from a document to a text that it has never had, and that back to the document. Together they are
 * left out like an edit that was undone.
 */
export function changesToAndFrom(model: TextModel, text: string): [to: LineChange, from: LineChange] {
  const found = findChangedLines(model.getLinesContent(), text.split(/\r\n?|\n/)) ?? []
  // From the end, so that the lines of earlier edits stay valid.
  const to = found.toReversed().map(({ start, end, newStart, newEnd }) => ({
    line: start + 1,
    column: 1,
    removedLineBreaks: end - start,
    addedLineBreaks: newEnd - newStart,
  }))
  const from = found.toReversed().map(({ start, end, newStart, newEnd }) => ({
    line: newStart + 1,
    column: 1,
    removedLineBreaks: newEnd - newStart,
    addedLineBreaks: end - start,
  }))
  const versionId = model.getVersionId()
  const [present, other] = [model.getAlternativeVersionId(), -versionId]
  return [
    { edits: to, versionId, before: present, after: other },
    { edits: from, versionId, before: other, after: present },
  ]
}

/** More versions than a model ever has. */
const VERSIONS_OF_A_MODEL = 2 ** 32

/** Returns a document's changes for the model that replaces its present one, and counts versions from 1 again. */
export function changesBeforeNewModel(changes: readonly LineChange[]): LineChange[] {
  return changes.map(({ edits, before, after }) => ({
    edits,
    versionId: 0,
    before: before - VERSIONS_OF_A_MODEL,
    after: after - VERSIONS_OF_A_MODEL,
  }))
}

const lineAfterEdit = (line: number, edit: LineEdit) =>
  edit.line < line ? line + edit.addedLineBreaks - edit.removedLineBreaks : line

/** Maps a line number back to the text before the changes. An inserted line maps to where it was inserted. */
export function lineBeforeChanges(changes: readonly LineChange[], currentLine: number): number {
  return remainingEdits(changes).reduceRight(
    (line, { line: start, column, removedLineBreaks, addedLineBreaks }) => {
      const startsBeforeEdit = line < start || (line === start && column > 1)
      if (startsBeforeEdit) return line
      if (line < start + addedLineBreaks) return Math.min(line, start + removedLineBreaks)
      return line - addedLineBreaks + removedLineBreaks
    },
    currentLine,
  )
}

/** Maps a position in the text before the changes to its line after them. What was deleted maps to where it was. */
export function lineAfterChanges(
  changes: readonly LineChange[],
  position: { line: number; column: number },
): number {
  return remainingEdits(changes).reduce(
    (line, { line: start, column, removedLineBreaks, addedLineBreaks }) => {
      const isBefore = line < start || (line === start && position.column < column)
      if (isBefore) return line
      const isRemoved = line < start + removedLineBreaks
      return isRemoved ? start : line - removedLineBreaks + addedLineBreaks
    },
    position.line,
  )
}

/** Leaves out what Undo has reverted. Otherwise a deleted line would be lost, although it is there again. */
function remainingEdits(changes: readonly LineChange[]): LineEdit[] {
  const edits: LineEdit[] = []
  const lastReturnTo = new Map(changes.map(({ after }, index) => [after, index]))
  for (let index = 0; index < changes.length; index++) {
    const { before, edits: made } = changes[index]!
    const undone = lastReturnTo.get(before) ?? -1
    if (undone > index) index = undone
    else edits.push(...made)
  }
  return edits
}
