/*
 * Checks which lines a preview shows and leaves out, and whether a write keeps the edits made to
 * its file meanwhile.
 */
import { expect, test } from 'vitest'
import { keepsEdits, writePreview } from './approval-preview'

const numbered = (count: number, prefix = '') =>
  Array.from({ length: count }, (_, index) => `${prefix}${index}`)
const diff = (current: string[], proposed: string[]) =>
  writePreview(current.join('\n'), proposed.join('\n')).split('\n')

test('every change is shown with the lines around it, however far apart', () => {
  const lines = numbered(20_000)
  // Of the 14990 lines between the changes, three stay at either end, which hides 14984; the outer
  // runs keep three at one end only.
  const changed = lines.with(9, 'new').toSpliced(15_000, 1)
  expect(diff(lines, changed).join('|')).toBe(
    '… (6 unchanged lines)| 6| 7| 8|-9|+new| 10| 11| 12|… (14984 unchanged lines)' +
      '| 14997| 14998| 14999|-15000| 15001| 15002| 15003|… (4996 unchanged lines)',
  )
})

test('long changes are shown whole', () => {
  expect(diff(numbered(3000, 'a'), numbered(4000, 'b'))).toHaveLength(7000)
  expect(writePreview(null, numbered(9000).join('\n')).split('\n')).toHaveLength(9000)
})

// In the second case both versions become the same text, so the edit "mine" is missing from the
// written difference.
test.each([
  ['another line', 'a\nb\nc\nd\nmine', 'a\nNEW\nc\nd\nmine', true],
  ['the written line', 'a\nmine\nc\nd\ne', 'a\nNEW\nc\nd\ne', false],
])('an edit of %s', (_, edited, written, isKept) =>
  expect(keepsEdits(['a\nb\nc\nd\ne', edited], ['a\nNEW\nc\nd\ne', written])).toBe(isKept),
)
