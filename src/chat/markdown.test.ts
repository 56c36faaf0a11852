/*
 * Checks the block and inline parsers and the X++ tokenizer on short inputs where markup, code and
 * plain text are easily confused. The inline and token tests flatten their results to strings such
 * as `<bold c>`, so that one comparison covers kinds, texts and order. Several block tests stop in
 * the middle of a reply or leave out a closing fence.
 */
import { expect, test } from 'vitest'
import { parseMarkdownBlocks, parseMarkdownInline } from './markdown'
import { tokenizeXppForChat } from './xpp-highlight'

const plain = (text: string) => [{ kind: 'text', text }]

// Text without angle brackets in the expected string must stay plain: products, names with
// underscores, escaped markers, and links that are unclosed or not web addresses.
test.each([
  ['a `*b*` **c** __d__ *e* (_f_)', 'a <code *b*> <bold c> <bold d> <italic e> (<italic f>)'],
  [
    'CustTable_Fleet_Extension a__b__ _sender and _args',
    'CustTable_Fleet_Extension a__b__ _sender and _args',
  ],
  ['**a\nb**', '**a\nb**'],
  ['Qty*Price*2 f(x)*a*b \\*c\\* C:\\_d_ 中**e**文', 'Qty*Price*2 f(x)*a*b \\*c\\* C:\\_d_ 中<bold e>文'],
  ['**`a*b`** *`c` d*', '**<code a*b>** <italic `c` d>'],
  ['Qty * Price * 2 ``a * b * c`` `` `d` `` ``e', 'Qty * Price * 2 <code a * b * c> <code `d`> ``e'],
  ['[x] [a]( HTTPS://b ) [c](javascript:d) [e](http://f', '[x] <link a> [c](javascript:d) [e](http://f'],
])('inline spans of %j', (text, expected) => {
  const spans = parseMarkdownInline(text).map(({ kind, text }) =>
    kind === 'text' ? text : `<${kind} ${text}>`,
  )
  expect(spans.join('')).toBe(expected)
})

// The fence tagged js ends the code "f" but opens none itself, because the next fence is tagged
// too. The x++ fence then runs to the end.
test('splits blocks, and runs an unclosed fence to the end', () => {
  expect(parseMarkdownBlocks('## a\n#b\n ``\n3) c\n- d\n  + e\n\n```\nf\n```js\n```x++\n# g')).toEqual([
    { kind: 'heading', level: 2, spans: plain('a') },
    { kind: 'paragraph', spans: parseMarkdownInline('#b\n ``') },
    { kind: 'list', start: 3, items: [plain('c')] },
    { kind: 'list', start: null, items: [plain('d'), plain('e')] },
    { kind: 'code', lang: null, code: 'f' },
    { kind: 'code', lang: 'x++', code: '# g' },
  ])
})

/**
 * Asterisks, underscores, a blank line and two kinds of indentation show up any markup parsing or
 * excessive unindenting.
 */
const SOURCE = 'this.Qty * this.Price * 2; // _x_\n\n    if (a)\n\tb();'
/**
 * The lookahead skips empty lines, so the blank line gets no indentation.
 */
const indented = (indentation: string) => SOURCE.replace(/^(?=.)/gm, indentation)

test.each([
  ['in a step', `1. Do\n   \`\`\`xpp\n${indented('   ')}\n   \`\`\`\n2. Go`, 'xpp'],
  ['after a marker', `1. \`\`\`xpp\n${indented('   ')}\n   \`\`\`\nGo`, 'xpp'],
  ['indented by tabs', `\t\t\`\`\`\n${indented('\t\t')}\n\t\t\`\`\`\nGo`, null],
  ['less indented than its fence', `   \`\`\`\n${SOURCE}\n\`\`\`\nGo`, null],
  ['with an info string', `\`\`\` c# title="a b"\n${SOURCE}\n\`\`\`\nGo`, 'c#'],
  ['with text behind the fence', `~~~\n${SOURCE}\n~~~ Go`, null],
  ['in a quote', `> \`\`\`xpp\n${indented('> ')}\n> \`\`\`\nGo`, 'xpp'],
])('code %s is complete, and the text goes on behind it', (_case, text, lang) => {
  const blocks = parseMarkdownBlocks(text)
  const at = blocks.findIndex(({ kind }) => kind === 'code')
  expect(blocks[at]).toEqual({ kind: 'code', lang, code: SOURCE })
  // Fails if the code block swallows the text after it.
  expect(JSON.stringify(blocks.slice(at + 1))).toContain('Go')
})

test('a longer or another fence contains fences, and code in one line is no fence', () => {
  // Four backticks are closed by five, not by three or by tildes. The last line has backticks
  // behind its opening run, so it is a paragraph.
  const text = '````md\n```xpp\na\n```\n~~~\n`````\n~~~~\n```\n~~~\n~~~~\n```b```'
  expect(parseMarkdownBlocks(text)).toMatchObject([
    { kind: 'code', lang: 'md', code: '```xpp\na\n```\n~~~' },
    { kind: 'code', lang: null, code: '```\n~~~' },
    { kind: 'paragraph' },
  ])
})

// In markdown the xpp fence nests, so the code ends at the second bare fence. In other code it
// ends "a" and opens its own block.
test.each([
  ['in markdown', '```markdown\n# T\n```xpp\n_x_\n```\n```\n_b_', ['# T\n```xpp\n_x_\n```']],
  ['after unclosed code', '```\na\n```xpp\n_x_\n```\n_b_', ['a', '_x_']],
])('a tagged fence %s opens code', (_case, text, codes) => {
  const blocks = parseMarkdownBlocks(text)
  expect(blocks).toEqual([
    ...codes.map((code) => expect.objectContaining({ code })),
    { kind: 'paragraph', spans: [{ kind: 'italic', text: 'b' }] },
  ])
})

test('the text behind a tagged fence can still become code', () => {
  const offsets: number[] = []
  expect(parseMarkdownBlocks('```\na\n```xpp\nb\n\nc', offsets)).toHaveLength(3)
  // A closing fence yet to come would turn "b" and "c" into one code block, so only the first
  // offset is final.
  expect(offsets).toEqual([0])
})

test('a long list continues in another block with the next number', () => {
  // One line more than a block may hold.
  const lines = Array.from({ length: 501 }, (_, index) => `${index + 1}. a`)
  expect(parseMarkdownBlocks(lines.join('\n'))).toMatchObject([{ start: 1 }, { start: 501 }])
})

// An unclosed comment or string start stays plain, and the tokens behind it are still recognized.
test.each([
  ['SELECT Cust a1 1.5 "b\\"" // c', '<kw SELECT> <type Cust> a1 <num 1.5> <str "b\\""> <com // c>'],
  ['/* a\n*/ /* if " 2', '<com /* a\n*/> /* <kw if> " <num 2>'],
])('X++ tokens of %j', (code, expected) => {
  const tokens = tokenizeXppForChat(code).map(({ cls, text }) => (cls ? `<${cls} ${text}>` : text))
  expect(tokens.join('')).toBe(expected)
})
