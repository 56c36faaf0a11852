/*
 * Checks how symbol replies are parsed, flattened and searched by line, and how a file's URI
 * becomes breadcrumbs. The same symbols are given once nested and once flat, and both shapes must
 * lead to the same symbol for a line.
 */
import { expect, test } from 'vitest'
import { breadcrumbSegments } from './breadcrumb-segments'
import { flattenSymbols, innermostSymbolAtLine, readSymbols } from './symbols'

const range = (line: number, endLine: number) => ({
  start: { line, character: 4 },
  end: { line: endLine, character: 0 },
})
const tree = [
  {
    name: 'Service',
    kind: 5,
    range: range(0, 20),
    children: [
      { name: 'open', kind: 6, range: range(2, 8) },
      { name: '', kind: 6, range: range(3, 4) },
      { name: 'close', kind: 6, range: range(8, 14) },
    ],
  },
]
/**
 * Drops the nesting and moves each range under location, as in a flat reply.
 */
const flat = tree
  .flatMap((symbol) => [symbol, ...symbol.children])
  .map(({ name, kind, range }) => ({ name, kind, location: { uri: 'file:///a.xpp', range } }))

test('hierarchical and flat replies are parsed; symbols without a range are skipped', () => {
  const names = (reply: unknown) =>
    flattenSymbols(readSymbols(reply)).map(({ symbol, depth }) => `${depth} ${symbol.name}`)
  expect(names(tree)).toEqual(['0 Service', '1 open', '1 ', '1 close'])
  expect(names(flat)).toEqual(['0 Service', '0 open', '0 ', '0 close'])
  expect(names([{ name: 'lost' }, null, ...tree])).toEqual(names(tree))
  expect(names({ ok: true })).toEqual([])
})

test.each([
  [1, 'Service'],
  [3, 'open'],
  [8, 'close'], // both methods contain the line and have the same length
  [21, undefined],
])('line %i is in %s', (line, name) => {
  for (const reply of [tree, flat]) expect(innermostSymbolAtLine(readSymbols(reply), line)?.name).toBe(name)
})

// An XML file counts as an element from three folders up, so plan.xml keeps its extension.
test.each([
  ['file', '/c:/Aot/Pkg/Model/AxClass/MyClass.xml', ['Pkg', 'Model', 'AxClass', 'MyClass']],
  ['file', '/C:/docs/notes/readme.md', ['docs', 'notes', 'readme.md']],
  ['file', '/notes/plan.xml', ['notes', 'plan.xml']],
  ['untitled', 'Untitled-1', ['Untitled-1']],
])('a %s URI with the path %s has the breadcrumbs %o', (scheme, path, segments) =>
  expect(breadcrumbSegments({ scheme, authority: '', path }, [])).toEqual(segments),
)
