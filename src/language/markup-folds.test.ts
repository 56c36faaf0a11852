import { expect, test } from 'vitest'
import { markupFolds } from './markup-folds'

test('elements fold over their lines; code, comments and unfinished tags do not mislead', () => {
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

test.each(['<a ', '<!--', '<![CDATA['])(
  'a text full of %s is read in one go',
  (text) => {
    expect(markupFolds(text.repeat(200_000))).toEqual([])
  },
  5000,
)
