/*
 * Checks which scopes the tokenizer gives to pieces of X++ code. The helpers feed it a source line
 * by line, handing the end state of each line to the next, as an editor does. That is how
 * comments, verbatim strings and queries can continue over a line break. Expected values are texts
 * rather than offsets, and white space is dropped.
 */
import { expect, test } from 'vitest'
import { tokenizeXppLine, XppLineState } from './xpp-tokens'

/** Each token as `text|scopes`, without white space, over all lines. */
function tokensOf(source: string): string[] {
  let state = new XppLineState()
  return source.split('\n').flatMap((line) => {
    const { tokens, endState } = tokenizeXppLine(line, state)
    state = endState
    return tokens
      .map(({ startIndex, scopes }, index) => {
        // A token has only a start, so it ends where the next one starts. The last has no
        // successor, and `slice` with undefined runs to the end of the line.
        const text = line.slice(startIndex, tokens[index + 1]?.startIndex)
        return `${text}|${scopes}`
      })
      .filter((token) => !token.endsWith('|white'))
  })
}

/** Returns the texts of the tokens with these scopes. */
const textsOf = (scopes: string, source: string) =>
  tokensOf(source)
    .filter((token) => token.endsWith(`|${scopes}`))
    .map((token) => token.slice(0, -scopes.length - 1))

test('a declaration is split into types, names and punctuation', () => {
  expect(tokensOf('public Amount total(str 10 _id)')).toEqual([
    'public|keyword',
    'Amount|type.identifier',
    'total|identifier.function',
    '(|delimiter.parenthesis',
    'str|type',
    '10|number',
    '_id|identifier',
    ')|delimiter.parenthesis',
  ])
})

// Scopes are compared as a whole, so `#define` counts for `keyword.directive` but not for
// `keyword`. Words after `.` or `::`, such as `delete` and `Class`, aren't keywords.
test.each([
  ['number', '42 0x1F 0x80000000u', ['42', '0x1F', '0x80000000u']],
  ['number.float', '3.14 1.2345e+03 a=.5 1e-3 b=1.;', ['3.14', '1.2345e+03', '.5', '1e-3', '1.']],
  ['number.date', '21\\11\\2025 2025-07-20T13:34:45', ['21\\11\\2025', '2025-07-20T13:34:45']],
  ['string', String.raw`'it''s' "say 'no'" @'\'`, ['it', 's', "say 'no'", '\\']],
  ['string.escape', String.raw`'\'' "\n"`, ["\\'", '\\n']],
  ['string.invalid', String.raw`"C:\Data"`, ['\\D']],
  ['keyword.directive', '#define.Version(2) #Version', ['#define', '#Version']],
  ['keyword', 'TTSBegin; IF (a) Return;', ['TTSBegin', 'IF', 'Return']],
  ['keyword', 'map.delete(k); Types::Class; this.next()', ['this']],
  ['type.identifier', 'NoYes::Yes; DemoTable buffer; new DemoCar();', ['NoYes', 'DemoTable', 'DemoCar']],
  ['type.identifier', 'System.Byte[] bytes, DemoRates rates[12]', ['Byte', 'DemoRates']],
  ['type.identifier', '[ExtensionOf(tableStr(DemoTable))]', ['ExtensionOf', 'DemoTable']],
])('%s: %s', (scopes, source, texts) => expect(textsOf(scopes, source)).toEqual(texts))

test('query words are keywords only inside data statements', () => {
  // `count` is a keyword only in `count(RecId)`, not as a variable or after a dot. The first query
  // ends at `{`, so `order` is a plain name there, and the second at its closing parenthesis,
  // before the last `from`.
  const source = `int count = list.count();
    while select firstonly Name, count(RecId) from customer
        order by customer.Group
        where customer.Count > max(1, 2)
    { order = index; }
    name = (select Name from customer where customer.Id == id).Name + from;`
  expect(textsOf('keyword', source)).toEqual(
    'while select firstonly count from order by where select from where'.split(' '),
  )
})

test('comments and verbatim strings span lines', () => {
  expect(tokensOf('/* one\ntwo */ a = @"x // \' {\ny"; // end')).toEqual([
    '/*|comment.quote',
    ' one|comment',
    'two |comment',
    '*/|comment.quote',
    'a|identifier',
    '=|operator',
    '@"|string.quote',
    "x // ' {|string",
    'y|string',
    '"|string.quote',
    ';|delimiter',
    '// end|comment',
  ])
})

test('a line state equals another one with the same content', () => {
  // The query has no end yet, so its state must differ from the initial one. Monaco compares
  // states to decide whether the following lines need new tokens.
  const { endState } = tokenizeXppLine('select customer', new XppLineState())
  expect(endState.equals(new XppLineState('code', 0))).toBe(true)
  expect(endState.equals(new XppLineState())).toBe(false)
})

test.each([
  '/* a /* b */ c */ code',
  '/* a /* b */ code',
  '/* a /* b */\ncode',
  '/*\n  a(); /* b */\n  c();\n*/ code',
  '/* a\n  folder/*.xml */ code',
  '/* a\n/* b\n*/ code',
])('only the last word of %j is outside the comment', (source) =>
  expect(textsOf('identifier', source)).toEqual(['code']),
)
