import { expect, test } from 'vitest'
import { parseMarkdownBlocks, parseMarkdownInline } from './markdown'
import { tokenizeXppForChat } from './xpp-highlight'

const plain = (text: string) => [{ kind: 'text', text }]

test.each([
  ['a `*b*` **c** __d__ *e* (_f_)', 'a <code *b*> <bold c> <bold d> <italic e> (<italic f>)'],
  [
    'CustTable_Fleet_Extension a__b__ _sender and _args',
    'CustTable_Fleet_Extension a__b__ _sender and _args',
  ],
  ['**a\nb**', '**a\nb**'],
  ['[x] [a]( HTTPS://b ) [c](javascript:d) [e](http://f', '[x] <link a> [c](javascript:d) [e](http://f'],
])('inline spans of %j', (text, expected) => {
  const spans = parseMarkdownInline(text).map(({ kind, text }) =>
    kind === 'text' ? text : `<${kind} ${text}>`,
  )
  expect(spans.join('')).toBe(expected)
})

test('splits blocks, and runs an unclosed fence to the end', () => {
  expect(parseMarkdownBlocks('## a\n#b\n ```\n3) c\n- d\n  + e\n\n```\nf\n```js\n```x++\n# g')).toEqual([
    { kind: 'heading', level: 2, spans: plain('a') },
    { kind: 'paragraph', spans: parseMarkdownInline('#b\n ```') },
    { kind: 'list', start: 3, items: [plain('c')] },
    { kind: 'list', start: null, items: [plain('d'), plain('e')] },
    { kind: 'code', lang: null, code: 'f' },
    { kind: 'code', lang: 'x++', code: '# g' },
  ])
})

test('a long list continues in another block with the next number', () => {
  const lines = Array.from({ length: 501 }, (_, index) => `${index + 1}. a`)
  expect(parseMarkdownBlocks(lines.join('\n'))).toMatchObject([{ start: 1 }, { start: 501 }])
})

test.each([
  ['SELECT Cust a1 1.5 "b\\"" // c', '<kw SELECT> <type Cust> a1 <num 1.5> <str "b\\""> <com // c>'],
  ['/* a\n*/ /* if " 2', '<com /* a\n*/> /* <kw if> " <num 2>'],
])('X++ tokens of %j', (code, expected) => {
  const tokens = tokenizeXppForChat(code).map(({ cls, text }) => (cls ? `<${cls} ${text}>` : text))
  expect(tokens.join('')).toBe(expected)
})
