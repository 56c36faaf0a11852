/*
 * Checks which URIs a rename changes, and to what; undefined means that the document keeps its
 * URI.
 */
import { expect, test } from 'vitest'
import { toRename } from './rename'

// Older stays because paths are compared with a slash at the end: /aot/Older/Car.xml/ doesn't
// start with /aot/Old/.
test.each([
  ['/aot/Old', '/aot/New', 'file:///aot/Old/Car.xml', 'file:///aot/New/Car.xml'],
  ['/aot/Old', '/aot/New', 'file:///aot/old/Car.xml', undefined],
  ['/aot/Old', '/aot/New', 'file:///aot/Older/Car.xml', undefined],
  ['C:\\AOT\\Car.xml', 'C:\\AOT\\Van.xml', 'file:///c%3A/aot/Car.xml', 'file:///c%3A/AOT/Van.xml'],
  ['C:\\AOT\\Car.xml', 'C:\\AOT\\car.xml', 'file:///c%3A/AOT/Car.xml', 'file:///c%3A/AOT/car.xml'],
  ['C:\\AOT\\Car.xml', 'C:\\AOT\\car.xml', 'file:///c%3A/AOT/car.xml', undefined],
])('after a rename from %s to %s, %s is %s', (from, to, uri, newUri) =>
  expect(toRename({ from, to }).newUriOf(uri)).toBe(newUri),
)
