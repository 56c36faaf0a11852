/*
 * Runs search texts through parsing and matching together, against items with and without an
 * origin.
 */
import { expect, test } from 'vitest'
import { type CanvasSearchItem, matchesCanvasSearch, parseCanvasSearchQuery } from './canvas-search'

const ITEMS: CanvasSearchItem[] = [
  { name: 'Main', typeLabel: 'Grid' },
  { name: 'Edited', typeLabel: 'Grid', origin: 'customization' },
  { name: 'Added', typeLabel: 'String', origin: 'extension' },
]

// With nothing after it, a prefix matches every item of its origin, so "c:" finds Edited. "x:" is
// no prefix and is searched for literally, which finds nothing.
test.each([
  [' ', ['Main', 'Edited', 'Added']],
  ['GRID', ['Main', 'Edited']],
  ['c:', ['Edited']],
  [' E: add', ['Added']],
  ['e:grid', []],
  ['x:main', []],
])('%j finds %j', (text, names) => {
  const query = parseCanvasSearchQuery(text)
  const found = ITEMS.filter((item) => matchesCanvasSearch(query, item))
  expect(found.map(({ name }) => name)).toEqual(names)
})
