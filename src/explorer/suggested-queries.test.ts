import { expect, test } from 'vitest'
import { suggestedQueries } from './suggested-queries'

test.each([
  ['return null', ['code:"return null"']],
  // A label is used in properties more often than in code.
  ['@Fleet:Branch', ['property:Label=@Fleet:Branch', 'code:"@Fleet:Branch"']],
  ['"a "b" c"', ['code:"a "b" c"']],
  ['gear type:table', []],
])('for %s, other searches are suggested: %o', (text, queries) =>
  expect(suggestedQueries(text).map(({ query }) => query)).toEqual(queries),
)
