/*
 * Checks which parts of an element's XML count as stray, by cutting the found ranges out of the
 * text.
 */
import { expect, test } from 'vitest'
import { findStrayText } from './stray-text'

/**
 * The "<!--" belongs to the code in the section, so it must not start a comment.
 */
const method = '<Method><Name>a</Name><Source><![CDATA[ void a() { } // <!-- ]]></Source></Method>'
/**
 * The "<" of the condition and the tags in the string and the comments must not end the stray
 * text.
 */
const run =
  '/// <summary>\n/// Runs.\n/// </summary>\nvoid run(int _a)\n{\n if (a < _a && "</b>") { } /* <b> */\n}'

test.each([
  ['code and properties', `<Label>a &lt; b</Label>${method}<Text\n\ti:nil="true" /><Empty></Empty>`, []],
  ['names of service operations', '<Method>rent</Method>', []],
  ['code between methods', `<Methods>${method}\n${run}\n${method}</Methods>`, [run]],
  ['code in an empty list', `<Methods>${run}</Methods>`, [run]],
  ['code beside a section', '<Source><![CDATA[a]]> b</Source>', ['b']],
  ['a comment', `<!-- ${method} --><Label>a</Label>`, [`<!-- ${method} -->`]],
  ['text without an end', `${method}/* ${method}`, [`/* ${method}</AxClass>`]],
])('%s', (_name, content, expected) => {
  const xml = `\uFEFF<?xml version="1.0"?>\n<AxClass xmlns:i="x">${content}</AxClass>`
  expect(findStrayText(xml).map(({ start, end }) => xml.slice(start, end))).toEqual(expected)
  // The same content under a root that doesn't start with "Ax" gives nothing.
  expect(findStrayText(xml.replaceAll('AxClass', 'Project'))).toEqual([])
})

test('a long text that is no XML is read to its end', () => {
  const text = `"a" <b ${'c="" "\\'.repeat(500_000)}`
  // A single result means that the text wasn't split at any quote or "<".
  expect(findStrayText(`<AxClass>${text}`)).toHaveLength(1)
})
