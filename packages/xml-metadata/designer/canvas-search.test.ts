import { expect, test } from 'vitest'
import { type CanvasSearchItem, filterCanvasSearch } from './canvas-search'

const ITEMS: CanvasSearchItem[] = [
  { name: 'Main', typeLabel: 'Grid' },
  { name: 'Edited', typeLabel: 'Grid', origin: 'customization' },
  { name: 'Added', typeLabel: 'String', origin: 'extension' },
]

test.each([
  [' ', ['Main', 'Edited', 'Added']],
  ['GRID', ['Main', 'Edited']],
  ['c:', ['Edited']],
  [' E: add', ['Added']],
  ['e:grid', []],
  ['x:main', []],
])('%j finds %j', (text, names) =>
  expect(filterCanvasSearch(text, ITEMS).map(({ name }) => name)).toEqual(names),
)
