/*
 * Table tests for the two path helpers: which relative paths count as designable, and how a path
 * is cut down to the part below a root.
 */
import { expect, test } from 'vitest'
import { isDesignablePath, relativeToRoot } from './designer-paths'

test.each([
  ['Fleet/Fleet/AxTable/Car.XML', true],
  ['Fleet\\Fleet\\AxFormExtension\\Car.Fleet.xml', true],
  ['export/axenum_Fuel.xml', true],
  ['export/AxEnum_.xml', false],
  ['Fleet/Fleet/AxTableExtension/Car.Fleet.xml', false],
  ['Fleet/Fleet/AxTable/notes.txt', false],
])('%s is designable: %s', (path, expected) => expect(isDesignablePath(path)).toBe(expected))

// `/home/aot2` begins with the text of its root but differs in the second segment, so it is
// outside. An empty root contains nothing.
test.each([
  ['C:\\Aot\\', 'c:/aot/Fleet/Car.xml', 'Fleet/Car.xml'],
  ['/home/aot', '/home/aot/Fleet/Car.xml', 'Fleet/Car.xml'],
  ['\\\\server\\aot', '//server/aot/Car.xml', 'Car.xml'],
  ['/home/aot', '/home/aot2/Car.xml', undefined],
  ['', '/Car.xml', undefined],
])('under the root %s, %s is %s', (root, path, expected) => expect(relativeToRoot(root, path)).toBe(expected))
