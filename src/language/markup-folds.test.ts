import { expect, test } from 'vitest'
import { markupFolds } from './markup-folds'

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
