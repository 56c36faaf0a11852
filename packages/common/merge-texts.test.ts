/*
 * Checks mergeTexts with words that stand for lines, then with whole methods, which can be added
 * and removed side by side if their names differ.
 */
import { expect, test } from 'vitest'
import { mergeTexts } from './merge-texts'

test.each([
  ['a b c d', 'A b c d', 'a b c D', 'A b c D'],
  ['a b c', 'a x b c', 'a b y c', 'a x b y c'],
  ['a b c', 'A b c', 'a B c', undefined],
  ['a b c', 'a c', 'a b c d', 'a c d'],
  ['a b c', 'a X c', 'a X c d', 'a X c d'],
  ['a b c', 'a X c', 'a Y c', undefined],
  ['a b c', 'a x b c', 'a y b c', undefined],
  ['a b c', 'a c', 'a b x c', undefined],
  ['a b c', 'c', 'a B c', undefined],
])('%j changed to %j and to %j becomes %j', (base, one, other, merged) => {
  const lines = (text: string) => text.replaceAll(' ', '\n')
  const expected = merged && lines(merged)
  // Only the base has CR LF: without normalized line ends, its lines wouldn't match the others.
  expect(mergeTexts(lines(base).replaceAll('\n', '\r\n'), lines(one), lines(other))).toBe(expected)
  // Swapping the two sides must not change the result.
  expect(mergeTexts(lines(base), lines(other), lines(one))).toBe(expected)
})

// Of two methods added at the same place, the other side's comes first, because it is spliced in
// last.
test.each([
  ['a d', 'a b d', 'a c d', 'a c b d'],
  ['a', 'a b', 'a b', 'a b'],
  ['a', 'a b', 'a b c', undefined],
  ['a b', 'a', 'a b c', 'a c'],
  ['a b', 'a', 'a b2', undefined],
])('methods %j changed to %j and to %j become %j', (base, one, other, merged) => {
  // A digit is the method's source: "b2" is method b with source 2.
  const methods = (names: string) =>
    names.replace(/(\w)(\d?) ?/g, '<Method>\n<Name>$1</Name>\n<Source>$2</Source>\n</Method>\n')
  expect(mergeTexts(methods(base), methods(one), methods(other))).toBe(merged && methods(merged))
})
