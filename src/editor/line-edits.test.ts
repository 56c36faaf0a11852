/*
 * Maps lines through lists of changes in both directions and expects each pair to lead back to its
 * start.
 */
import { expect, test } from 'vitest'
import { type LineChange, lineAfterChanges, lineBeforeChanges } from './line-edits'

/** Replaces `removed` line breaks, from the start of the line on. Undo returns to the version `after`. */
const change = (before: number, after: number, line: number, removed: number, added: number): LineChange => ({
  before,
  after,
  versionId: after,
  edits: [{ line, column: 1, removedLineBreaks: removed, addedLineBreaks: added }],
})

/**
 * These two lead from version 1 to 2 and back to 1, which marks the second as an Undo of the
 * first.
 */
const deleted = change(1, 2, 10, 5, 0)
const restored = change(2, 1, 10, 0, 5)

test.each([
  ['inserted above', [change(1, 2, 3, 0, 2)], 12, 14],
  ['deleted and inserted above', [change(1, 2, 3, 2, 0), change(3, 4, 3, 0, 1)], 12, 11],
  ['deleted, then restored by Undo', [deleted, restored], 12, 12],
  ['deleted, restored and deleted again by Redo', [deleted, restored, deleted], 20, 15],
  ['restored text that was deleted before a save', [restored], 12, 17],
])('a line moves: %s', (_what, changes, before, after) => {
  expect(lineAfterChanges(changes, { line: before, column: 5 })).toBe(after)
  expect(lineBeforeChanges(changes, after)).toBe(before)
})
