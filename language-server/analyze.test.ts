/*
 * Parses short X++ snippets and compares diagnostics, symbols, folds and hover text with exact
 * values; large foreign texts are only held against upper limits. One parser, created at load,
 * serves all tests but the last. That one imports the module afresh, because the parser is cached
 * per module instance.
 */
import { afterEach, expect, test, vi } from 'vitest'
import {
  computeDiagnostics,
  computeFoldingRanges,
  extractSymbols,
  nodeInfoAt,
  tryCreateXppParser,
  type XppSymbol,
} from './analyze'

const parser = tryCreateXppParser()!

afterEach(() => vi.unstubAllEnvs())

test('a missing ";" gets a zero-width diagnostic, and stray text one over its range', () => {
  const tree = parser.parse('void run()\n{\n    a = 1\n    b = 2 $ 3;\n}')
  expect(computeDiagnostics(tree)).toEqual([
    { message: 'Missing ;', start: { line: 2, character: 9 }, end: { line: 2, character: 9 } },
    { message: 'Syntax error', start: { line: 3, character: 10 }, end: { line: 3, character: 13 } },
  ])
})

test('an export in another format gives a limited number of errors', () => {
  // 37 characters repeated 20,000 times make 740,000, below `MAX_PARSED_LENGTH`, so the text is
  // really parsed instead of being replaced by an empty one.
  const text = '***Element: CLS\n  #public void run()\n'.repeat(20_000)
  expect(computeDiagnostics(parser.parse(text)).length).toBeLessThanOrEqual(1000)
})

test('symbols nest as the declarations do, and leave out what is inside methods', () => {
  const text =
    'class Demo\n{\n    int a, b;\n    str c;\n    void run() { int local; }\n}\nenum Colour { Red, Blue }\ninterface DemoI { }'
  const outline = (symbols: XppSymbol[]): unknown[] =>
    symbols.map(({ kind, name, children }) => [kind, name, ...outline(children)])
  // `int a, b;` gives one symbol, since `symbolName` takes a single name per declaration.
  expect(outline(extractSymbols(parser.parse(text)))).toEqual([
    ['class', 'Demo', ['field', 'a'], ['field', 'c'], ['method', 'run']],
    ['enum', 'Colour', ['enumMember', 'Red'], ['enumMember', 'Blue']],
    ['interface', 'DemoI'],
  ])
})

test('the symbols of text that is not X++ stay few enough to be sent', () => {
  expect(extractSymbols(parser.parse('word\n'.repeat(50_000))).length).toBeLessThanOrEqual(10_000)
})

test('comments, classes, methods and blocks over several lines fold', () => {
  const tree = parser.parse('/* a\n b */\nclass Demo\n{\n    void run()\n    {\n    }\n    void go() { }\n}')
  expect(computeFoldingRanges(tree)).toEqual([
    { startLine: 0, endLine: 1, kind: 'comment' },
    { startLine: 3, endLine: 8, kind: 'region' },
    { startLine: 4, endLine: 6, kind: 'region' },
    { startLine: 5, endLine: 6, kind: 'region' },
  ])
})

// Long snippets are cut to 60 characters: the opening quote and 56 x's make 57, then "..."
// follows. Whitespace runs become one space before the cut. The fence has one backtick more than
// the longest run inside, so two need three.
test.each([
  ['ttsBegin;', 2, '`tts_statement` — `ttsBegin;`'],
  ['IF (a) b();', 0, '`if` — `IF`'],
  ['a = b;   ', 8, '`source_file` — `a = b;`'],
  ['//`[f](file:///a)', 0, '`comment` — ``//`[f](file:///a)``'],
  ['// ``a`', 0, '`comment` — ``` // ``a` ```'],
  ['', 0, '`source_file`'],
  [`f(\n  "${'x'.repeat(70)}");`, 7, `\`string_literal\` — \`"${'x'.repeat(56)}...\``],
  [`x =\n   ${'a +   '.repeat(30)} b;`, 2, '`=` — `=`'],
  [`g(${'a,  '.repeat(30)} b);`, 4, `\`argument_list\` — \`(${'a, '.repeat(18)}a,...\``],
])('hover over %j at %i', (text, offset, expected) => {
  const tree = parser.parse(text)
  const { line, character } = tree.lines.positionAt(offset)
  expect(nodeInfoAt(tree, line, character)).toBe(expected)
})

test('XPP_PARSER_DISABLE disables the parser and is logged once', async () => {
  vi.stubEnv('XPP_PARSER_DISABLE', '1')
  // Without the reset, the import would return the module that cached its parser at load, and the
  // variable would not be read again.
  vi.resetModules()
  const write = vi.spyOn(process.stderr, 'write').mockReturnValue(true)
  const fresh = await import('./analyze')
  expect([fresh.tryCreateXppParser(), fresh.tryCreateXppParser()]).toEqual([null, null])
  expect(write.mock.calls.flat().filter((text) => String(text).includes('XPP_PARSER_DISABLE'))).toHaveLength(
    1,
  )
  write.mockRestore()
})
