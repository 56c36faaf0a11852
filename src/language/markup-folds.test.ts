/*
 * Checks which elements fold, which one a text leaves open, and that damaged input is scanned
 * quickly.
 */
import { expect, test } from 'vitest'
import { lineOfOpenElement, markupFolds } from './markup-folds'

test('multi-line elements fold; CDATA, comments and unclosed tags are ignored', () => {
  const text = `<AxClass>
  <Name>One</Name>
  <!-- <Methods> -->
  <Methods>
    <Method><Source><![CDATA[
      if (a < b) { x = '</Method>'; }
    ]]></Source>
    </Method>
    <Method />
    <Unfinished>
  </Methods>
</AxClass>`
  expect(markupFolds(text)).toEqual([
    { start: 5, end: 6 },
    { start: 5, end: 7 },
    { start: 4, end: 10 },
    { start: 1, end: 11 },
  ])
})

test.each(['<a>', '<a ', '<!--', '<![CDATA['])('a text that repeats %s is scanned in linear time', (text) => {
  expect(markupFolds(text.repeat(200_000))).toEqual([])
})

test.each([
  ['<a>\n<b>\n<c />\n<d>]]></d>\n', 2],
  ['<a>\n<b><![CDATA[\nif (x -->', undefined],
  ['<a></a>\n', undefined],
])('after %j, the line of the open element is %s', (text, line) => expect(lineOfOpenElement(text)).toBe(line))
