import type * as Monaco from 'monaco-editor/editor.js'

/** An edit that changed the number of lines in a document. */
export interface LineEdit {
  /** The model's version after the edit. */
  versionId: number
  line: number
  column: number
  removedLineBreaks: number
  addedLineBreaks: number
}

/** Returns the line edits of a content change, in the order in which they were applied. */
export function lineEditsOf({ versionId, changes }: Monaco.editor.IModelContentChangedEvent): LineEdit[] {
  return changes
    .map(({ range, text }) => ({
      versionId,
      line: range.startLineNumber,
      column: range.startColumn,
      removedLineBreaks: range.endLineNumber - range.startLineNumber,
      addedLineBreaks: text.split('\n').length - 1,
    }))
    .filter((edit) => edit.removedLineBreaks !== edit.addedLineBreaks)
}

/** Maps a line number back to the text before the edits. An inserted line maps to where it was inserted. */
export function lineBeforeEdits(edits: readonly LineEdit[], currentLine: number): number {
  return edits.reduceRight((line, { line: start, column, removedLineBreaks, addedLineBreaks }) => {
    const startsBeforeEdit = line < start || (line === start && column > 1)
    if (startsBeforeEdit) return line
    if (line < start + addedLineBreaks) return Math.min(line, start + removedLineBreaks)
    return line - addedLineBreaks + removedLineBreaks
  }, currentLine)
}

/** Maps a position in the text before the edits to its line after them. What was deleted maps to where it was. */
export function lineAfterEdits(
  edits: readonly LineEdit[],
  position: { line: number; column: number },
): number {
  return edits.reduce((line, { line: start, column, removedLineBreaks, addedLineBreaks }) => {
    const isBefore = line < start || (line === start && position.column < column)
    if (isBefore) return line
    const isRemoved = line < start + removedLineBreaks
    return isRemoved ? start : line - removedLineBreaks + addedLineBreaks
  }, position.line)
}
