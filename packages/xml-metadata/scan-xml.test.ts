/*
 * Checks the offsets that the scanner returns and the place that its errors report, then that
 * `renameElementName` passes such refusals on.
 */
import { expect, test } from 'vitest'
import { renameElementName } from './index'
import { scanXml, XmlError } from './scan-xml'

test('elements are found beside comments, instructions and code', () => {
  // The comment, the quoted attribute value, the CDATA section and the second instruction contain
  // characters that would open or close a tag if they weren't skipped as a unit.
  const text = "\uFEFF<?xml?><!-- <x> --><!DOCTYPE a><a b='>'><![CDATA[</a>]]><?p >?><c /></a> anything"
  const a = text.indexOf('<a b')
  const c = text.indexOf('<c')
  expect(scanXml(text)).toEqual({
    tag: 'a',
    start: a,
    openEnd: text.indexOf('<![CDATA'),
    end: text.indexOf(' anything'),
    selfClosed: false,
    children: [{ tag: 'c', start: c, openEnd: c + 5, end: c + 5, selfClosed: true, children: [] }],
  })
})

// Unterminated markup is reported where it starts, not where the text ends: the attribute value
// that is never closed gives column 6, its opening quote.
test.each([
  ['', 'no root element', 'line 1, column 1'],
  ['text', 'no root element', 'line 1, column 1'],
  ['<a>\n < b/></a>', 'empty tag name', 'line 2, column 2'],
  ['<a b="1"', 'unterminated start tag <a>', 'line 1, column 1'],
  ['<a b="1>', 'unterminated attribute value', 'line 1, column 6'],
  ['<a>\r\n<b>', 'unclosed element <b>', 'line 2, column 1'],
  ['<a>\n</b>', 'mismatched close tag </b> for <a>', 'line 2, column 1'],
  ['<a><!-- </a>', 'unterminated comment', 'line 1, column 4'],
  ['<a><![CDATA[</a>', 'unterminated CDATA', 'line 1, column 4'],
  ['<a><?b </a>', 'unterminated processing instruction', 'line 1, column 4'],
  ['<a></a', 'unterminated close tag', 'line 1, column 4'],
  ['<a><!b', 'unterminated declaration', 'line 1, column 4'],
])('%j is refused with line and column', (text, message, place) => {
  // Stays undefined if nothing is thrown, which then fails the class check.
  let error: unknown
  try {
    scanXml(text)
  } catch (thrown) {
    error = thrown
  }
  expect(error).toBeInstanceOf(XmlError)
  expect(error).toMatchObject({ message, place })
})

// `scanXml` would ignore the stray "<" after the root; it is refused here because a rename reads
// the whole document.
test.each([
  ['<!DOCTYPE a [<!ENTITY x "y">]><a><Name>&x;</Name></a>', 'document type declarations are not accepted'],
  ['<a><Name>&x;</Name></a>', 'unknown entity &x; at line 1, column 10'],
  ['<a><Name>n</Name></a><', 'empty tag name'],
  [`${'<a>'.repeat(100_000)}`, 'elements nested too deep'],
])('a document is refused before anything is written: %.50s', (text, message) => {
  expect(() => renameElementName(text, 'New')).toThrow(message)
})
