/*
 * Runs `renameElementName` on small documents. Successful renames are compared as whole strings,
 * so that an unwanted change elsewhere shows, and refusals by their message.
 */
import { expect, test } from 'vitest'
import { renameElementName } from './index'

test('only the name of the element changes', () => {
  const text = (name: string) =>
    `<AxClass>\r\n\t${name}\r\n\t<SourceCode><Declaration><![CDATA[class Old]]></Declaration></SourceCode>\r\n</AxClass>`
  expect(renameElementName(text('<Name>Old</Name>'), ' A&B ')).toBe(text('<Name>A&amp;B</Name>'))
  // An empty `Name` is read as a string as well, so it gets filled in rather than refused.
  expect(renameElementName(text('<Name />'), 'New')).toBe(text('<Name>New</Name>'))
})

test.each([
  ['<a><Name>x</Name></a>', ' ', 'the new name is empty'],
  ['<a>\n<b></a>', 'x', 'input is not parseable XML (mismatched close tag </a> for <b> at line 2, column 4)'],
  ['<a/><b/>', 'x', 'expected exactly one root element'],
  ['<a/>', 'x', '<a> has no plain-text <Name> child'],
  ['<a><Name><![CDATA[x]]></Name></a>', 'x', '<a> has no plain-text <Name> child'],
  ['<a><Name>x</Name><Name>y</Name></a>', 'x', '<a> has no plain-text <Name> child'],
])('%j to %j is refused', (text, name, message) => {
  // An `Error` object has to match the message in full; a string would also accept a part of it.
  expect(() => renameElementName(text, name)).toThrow(new Error(message))
})
