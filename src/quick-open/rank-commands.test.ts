/*
 * Pins down the scores and the order of the command ranking: first the points of a single fuzzy
 * match, then whole lists in which recency, category, id and word boundaries compete. The expected
 * orders depend on the exact weights, so changing a weight can break several tables at once.
 */
import { expect, test } from 'vitest'
import { containsWords, fuzzyScore, rankCommands } from './rank-commands'

// A matched letter gives 1 point, plus 8 at a word start and 5 right after the previous match.
// "sa" in "Save All" is 9 + 6 = 15; "bp" in "Toggle Breakpoint" is 9 + 1 = 10.
test.each([
  ['Save All', 'sa', 15],
  ['Toggle Zen Mode', ' TZM ', 27],
  ['X++: Build Model…', 'build', 33],
  ['Toggle Breakpoint', 'bp', 10],
  ['Save', 'sx', null],
  ['Save', '', 0],
])('"%s" for "%s" scores %s', (text, query, score) => expect(fuzzyScore(text, query)).toBe(score))

const commands = [
  { id: 'run.b', title: 'Build', category: 'Run' },
  { id: 'file.c', title: 'Close', category: 'File' },
  { id: 'file.b', title: 'Browse', category: 'File' },
  { id: 'other.x', title: 'Zoom' },
]

test.each([
  ['', [], ['Zoom', 'Browse', 'Close', 'Build']],
  ['', ['run.b'], ['Build', 'Zoom', 'Browse', 'Close']],
  ['b', [], ['Browse', 'Build']],
  ['b', ['run.b'], ['Build', 'Browse']],
  // The category counts half, the id a quarter.
  ['file', [], ['Browse', 'Close']],
  ['other', [], ['Zoom']],
  ['file: cl', [], ['Close']],
])('"%s" after %o lists %o', (query, recent, titles) => {
  expect(rankCommands(commands, query, recent).map(({ title }) => title)).toEqual(titles)
  // A limit below the number of matches takes the insertion path of `sortedPrefix` instead of the
  // full sort, and both must agree.
  expect(rankCommands(commands, query, recent, 2).map(({ title }) => title)).toEqual(titles.slice(0, 2))
})

test.each([
  ['deploy', ['X++: Deploy (Build + Sync)', 'X++: Create Deployable Package…']],
  ['wiz', ['New Menu Item (Wizard)…', 'Reset Suggest Widget Size']],
  ['coc', ['New CoC Method Wrapper', 'Change All Occurrences']],
])('"%s" prefers the title that contains it as a word', (query, titles) => {
  // Reversed, so that the input order can't produce the expected result by itself.
  const commands = titles.toReversed().map((title) => ({ id: title, title }))
  expect(rankCommands(commands, query, []).map(({ title }) => title)).toEqual(titles)
})

test('the actions of the editor come after other commands that match equally well', () => {
  const commands = [
    { id: 'cursorUndo', title: 'Cursor Undo', category: 'Editor' },
    { id: 'edit.undo', title: 'Undo', category: 'Edit' },
  ]
  expect(rankCommands(commands, 'undo', []).map(({ title }) => title)).toEqual(['Undo', 'Cursor Undo'])
})

test('an abbreviation that ends the id finds the command', () => {
  const commands = [
    { id: 'view.split', title: 'Split Editor Right' },
    { id: 'xpp.wizard.edt', title: 'New Extended Data Type' },
  ]
  // The id ending gives 30 points, against 16 for the letters of "edt" scattered over "Editor".
  expect(rankCommands(commands, 'edt', []).map(({ id }) => id)).toEqual(['xpp.wizard.edt', 'view.split'])
})

test.each([
  ['lines sort', true],
  ['', true],
  ['slash', false],
])('"Sort Lines Ascending" contains the words of "%s": %s', (query, contained) =>
  expect(containsWords('Sort Lines Ascending', query)).toBe(contained),
)
