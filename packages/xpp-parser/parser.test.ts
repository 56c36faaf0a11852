/*
 * Feeds `parseXpp` fixture files and short inline snippets and judges the trees it returns. Valid
 * text must give no errors in any tried layout, broken text must give the expected errors at the
 * expected place, and very long or deeply nested input must still yield a tree. Fixture names are
 * read when the module loads, since the test tables are built from them. Most checks turn nodes
 * into short strings first, so a failed comparison shows what was found and where.
 */
import { readdirSync, readFileSync } from 'node:fs'
import { describe, expect, test } from 'vitest'
import { macroDefinitions, parseXpp, type XppNode } from './index'

/**
 * The trailing slash matters: without it, `new URL(file, fixtures)` would replace the last path
 * segment instead of looking inside the folder.
 */
const fixtures = new URL('./fixtures/', import.meta.url)
/**
 * A file added to the folder joins the layout and line-end tests, which expect it to be free of
 * errors. It also joins the deletion test unless its name starts with "odd".
 */
const files = readdirSync(fixtures)
const read = (file: string) => readFileSync(new URL(file, fixtures), 'utf8')

const describeError = (node: XppNode) =>
  `${node.startOffset} ${node.isMissing ? `missing ${node.type}` : `error ${node.text}`}`

/** The leaves of the text's tree, without comments and macro directives. */
const tokensOf = (text: string) =>
  [...parseXpp(text).root.descendants()].filter(
    (node) => node.children.length === 0 && !node.is('comment') && !node.is('macro_directive'),
  )

describe('valid text', () => {
  // Takes the tokens apart and joins them again with other white space, so a rule that depends on
  // line starts cannot turn valid code into an error.
  test.each(files)('%s has no errors in any layout', (file) => {
    const text = read(file)
    const tokens = tokensOf(text)
    // The third layout cycles by token index: token 0 is followed by a line break, token 1 by a
    // space, token 2 by a line break with an indent, and so on. This mixes tokens that start a
    // line with tokens that do not.
    const layouts = [() => ' ', () => '\n', (index: number) => ['\n', ' ', '\n    '][index % 3]]
    for (const separator of layouts) {
      const parts = tokens.map((token, index) => {
        // A gap that holds a comment or directive is kept as it is, because `tokensOf` leaves
        // those out and their line ends matter. An empty gap does get a separator, so `a.b`
        // becomes `a . b`. After the last token the slice runs to the end of the text.
        const gap = text.slice(token.endOffset, tokens[index + 1]?.startOffset)
        return token.text + (gap.trim() === '' ? separator(index) : gap)
      })
      expect([...parseXpp(parts.join('')).errors()].map(describeError)).toEqual([])
    }
  })

  // In most of these cases an unexpanded macro could supply what seems to be missing. In `if
  // (b(#Arguments && c) d();`, `#Arguments` has no definition, so it may hold the second ")". In
  // `x = #Size\ny = 2;`, the `y` comes directly after the macro, which may end with the ";".
  test.each([
    'try { a(); } #Retry catch (b) { } catch { } finally { }',
    'try { a(); }\n#Retry\nfinally { }',
    '#If(a) b(); else c();',
    'while #Select(a) { b(); }',
    'while #Select t\nb();',
    'while #Select(a) where t.a == 1\nb();',
    '#Select(a)\nexists join t where t.a == 1\njoin u;',
    '#Select(a)\nt.a == 1\norder by b desc, c;',
    'select t\n#Rest\nx = 1;',
    'update_recordset t #Setting where t.a;',
    'b(A, #More\nB);',
    'if (b(#Arguments && c) d();',
    'for (#Start i < 5; i++) { }',
    'x = #Size\ny = 2;',
    '#localmacro.L\na, b\nENDMACRO\nx = 1;\n#localmacro.M c #endmacro',
    '#localmacro.L\n// up to endmacro\n) (\n#endmacro',
    'if (a == #MacroLib.Limit) { x = #MacroLib.Limit; }\n#macrolib.Demo\n#MacroLib.Check(a, b)',
    '/* a /* b */ c */ x = 1;',
    '/* a /* b */ x = 1; /* c */',
    '/* a /* b */ accept("*/*");',
  ])('%j is valid in a method', (code) => {
    // The code gets lines of its own, so its first token starts a line and a directive at its end
    // cannot swallow the closing brace.
    const tree = parseXpp(`class A\n{\nvoid f()\n{\n${code}\n}\n}`)
    expect([...tree.errors()].map(describeError)).toEqual([])
  })

  // Here the macros stand in for parts of declarations: attributes, modifiers, a parent class, a
  // method name or a body.
  test.each([
    '[#Defs\nHookable(false)]\nclass A { void f() { } }',
    '[Attr]\n#Lib\nclass A { void f() { } }',
    '[Attr]\n#Lib\n[Other]\npublic class A { [Attr] #Lib\npublic void f(int a, #More\nint b) { } }',
    'class A #Extends B { #Modifiers void f() { } }',
    'class A { void #Name() { } void f() #Body }',
  ])('%j is valid and keeps its class and method', (text) => {
    const tree = parseXpp(text)
    expect([...tree.errors()].map(describeError)).toEqual([])
    const declarations = tree.root.descendants('class_declaration', 'method_declaration')
    // The match allows extra names, because the last case declares `void #Name()` beside `f`.
    expect([...declarations].map((node) => node.field('name')?.text)).toEqual(
      expect.arrayContaining(['A', 'f']),
    )
  })

  test.each(files)('%s has no errors, with any line ends', (file) => {
    // Line ends are first reduced to "\n", so the result does not depend on how the fixture is
    // stored and the later replacement cannot produce "\r\r\n".
    const text = read(file).replaceAll('\r\n', '\n')
    expect([...parseXpp(text).errors()].map(describeError)).toEqual([])
    expect(parseXpp(text.replaceAll('\n', '\r\n')).errorCount).toBe(0)
  })

  // Text without an enclosing class or method must parse too. In the last two cases `isMacroText`
  // returns true: one starts with `join` and has `%2` after a word that is not a value, the other
  // is names separated by a comma.
  test.each([
    ['nothing', ''],
    ['a comment', '// nothing but a comment'],
    ['a class header without its braces', 'public final class DemoPrice extends DemoBase'],
    ['a method', '\n    public static void main(Args _args)\n    {\n    }\n\n'],
    ['statements', 'DemoTable demo;\nselect firstonly demo;\n[a, b] = demo.pack();\ninfo(demo.Id);'],
    ['a macro library', '#define.First(1)\n#define.Second(2)'],
    ['a macro body with placeholders', 'join Id from %2\n    where %2.Id == %1 || ! %3'],
    ['a macro body that is a list', 'fromDate,\ntoDate'],
  ])('%s is valid by itself', (_name, text) => expect(parseXpp(text).errorCount).toBe(0))
})

describe('the tree', () => {
  /** The node types from the root's first child down to the first node with the text. */
  function path(source: string, text: string): string {
    const tree = parseXpp(source)
    const types: string[] = []
    // Climbs from the node at the offset and stops at the root, which has no parent and is
    // therefore left out. Adding each type at the front puts the outermost first. Only the first
    // occurrence of the text is looked up.
    for (
      let node: XppNode | null = tree.nodeAtOffset(source.indexOf(text));
      node?.parent;
      node = node.parent
    ) {
      types.unshift(node.type)
    }
    return types.join(' ')
  }

  // Some words depend on their position: `next` after "=" gives a `next_expression`, but at the
  // start of a statement with a plain name it gives a `next_record_statement`.
  test.each([
    ['ttsBegin;', 'ttsBegin', 'tts_statement'],
    ['a || b && c;', '&&', 'expression_statement binary_expression &&'],
    ['a = b like c;', 'like', 'expression_statement assignment binary_expression like'],
    ['info("x");', '"x"', 'expression_statement call_expression argument_list string_literal'],
    ['x = next run(1);', 'run', 'expression_statement assignment next_expression identifier'],
    ['next record;', 'record', 'next_record_statement identifier'],
    ['class A { B b; }', 'B b', 'class_declaration class_body field_declaration type type_identifier'],
    ['class A { int b; }', 'int', 'class_declaration class_body field_declaration type primitive_type'],
    [
      'void f(B b) { C c = 1; }',
      'c =',
      'method_declaration block variable_declaration init_declarator identifier',
    ],
    ['void f(B b) { }', 'b)', 'method_declaration parameter_list parameter identifier'],
    ['[Old("x")] void f() { }', 'Old', 'method_declaration attribute identifier'],
    ['enum A { B, C }', 'C', 'enum_declaration enum_member identifier'],
    [
      'if (a) b(); else if (c) d();',
      'd',
      'if_statement if_statement expression_statement call_expression identifier',
    ],
  ])('%s: %s is %s', (source, text, expected) => expect(path(source, text)).toBe(expected))

  test('nodes expose their fields, children, parents and positions', () => {
    const tree = parseXpp('// c\r\n[A]\r\nclass B extends C.D\r\n{\r\n    void e(int f) { }\r\n}')
    const [comment, type] = tree.root.children
    expect([comment?.type, type?.start, type?.end]).toEqual([
      'comment',
      { line: 1, character: 0 },
      { line: 5, character: 1 },
    ])
    expect([type?.field('name')?.text, type?.field('superclass')?.text]).toEqual(['B', 'C.D'])
    const [method] = tree.root.descendants('method_declaration')
    expect(method?.namedChildren.map((node) => node.type)).toEqual([
      'type',
      'identifier',
      'parameter_list',
      'block',
    ])
    expect(method?.field('body')?.text).toBe('{ }')
    expect(method?.parent?.parent?.index).toBe(type?.index)
    expect(tree.nodeAt(4, 13).closest('method_declaration')?.index).toBe(method?.index)
  })

  test('nodes are found quickly, however deeply they are nested', () => {
    const text = `class A { void run() { a${'.b'.repeat(30_000)}; } }`
    const tree = parseXpp(text)
    // The clock starts after parsing, so the limit covers the 30,000 lookups and not the parse. No
    // ancestor is a string literal, so no search can end early with a match.
    const started = performance.now()
    const names = [...text.matchAll(/(?<=\.)b/g)]
    expect(names.filter(({ index }) => tree.nodeAtOffset(index).closest('string_literal'))).toEqual([])
    // A walk through all the levels for each name takes ten times as long.
    expect(performance.now() - started).toBeLessThan(3000)
  })

  test('"&&" and "||" group from the left, comparisons bind tighter', () => {
    const [outer] = parseXpp('x = a || b == 1 && c;').root.descendants('binary_expression')
    // If "&&" bound tighter than "||", as in many languages, the outer node would have the
    // children `a` and `b == 1 && c`.
    expect(outer?.namedChildren.map((node) => node.text)).toEqual(['a || b == 1', 'c'])
  })
})

describe('syntax errors', () => {
  /** A class with `line` and `next` as the body of its middle method. */
  const typed = (line: string, next: string) =>
    `class Demo\n{\n    void before() { }\n\n    void typed()\n    {\n        ${line}\n        ${next}\n    }\n\n    public void after() { }\n}\n`

  // Each line is tried with several following lines, because what comes next decides how tempting
  // a wrong reading is. The empty one puts the method's "}" right after the unfinished code.
  test.each([
    ['stray', 'error stray'],
    ['salesTable.', 'missing identifier'],
    ['select salesTable where salesTable.', 'missing identifier'],
    ['salesTable.insert()', 'missing ;'],
    ['salesTable.insert(', 'missing )'],
    ['salesTable.insert(a,', 'missing expression'],
    ['int total = ;', 'missing expression'],
    ['SalesTable salesTable', 'missing ;'],
    ['if (a', 'missing )'],
    ['if (a) {', 'missing }'],
    ['for (int i = 0; i < 5', 'missing ;'],
    ['return total', 'missing ;'],
    ['ttsbegin', 'missing ;'],
    ['info("hello);', 'missing "'],
    ['/* comment', 'missing */'],
    ['#define.Size(3', 'missing )'],
    ['foo());', 'error )'],
    ['x = 5 5;', 'error 5'],
    ['}', 'error }'],
    ['else', 'error else'],
    ['$%!', 'error $%!'],
    ['public void half()', 'error public void half()'],
    ['select firstonly a wher a.b == c && a.d;', 'error wher'],
    ['while select a jion firstonly b where b.c == a.c { d(); }', 'error jion'],
    ['selct firstonly a where a.b == c && a.d;', 'error selct'],
    ['slect sum(a) from b where b.c == d;', 'error slect'],
    ['while selet a order by b where a.c == d { e(); }', 'error selet'],
    ['x = (selectt a where a.b == c).d;', 'error selectt'],
    ['insert_recordset a (b, c) selec b, sum(c) from d group by b;', 'error selec'],
    ['while select a where a.b exist join c order by c.d { e(); }', 'error exist'],
  ])('%s reports one error on its line and keeps all methods', (line, expected) => {
    for (const next of ['x = 5;', 'info("x");', 'int y = 1;', 'if (a) { b(); }', '']) {
      // These combine into valid code, such as `stray x = 5;` and `salesTable.info("x");`.
      if ((line === 'stray' && next === 'x = 5;') || (line.endsWith('.') && /^(x|in)/.test(next))) continue
      const tree = parseXpp(typed(line, next))
      const found = [...tree.errors()]
      // The offset is cut off here and the position is checked by line instead. In the text from
      // `typed`, the tested line has index 6.
      expect(found.map((node) => describeError(node).replace(/^\d+ /, ''))).toEqual([expected])
      expect(found[0]?.start.line).toBe(6)
      const methods = [...tree.root.descendants('method_declaration')].map((node) => node.field('name')?.text)
      // Finding all three methods shows that recovery ended inside the broken body and did not
      // consume the declaration after it.
      expect(methods).toEqual(['before', 'typed', 'after'])
    }
  })

  // The macro comes earlier in these cases, but the next statement starts a line, so
  // `isStatementBoundary` rules the macro out. In the `switch` case the label's colon ends the
  // macro's reach, so `x = 1 break` is judged without it.
  test.each([
    'info(#Message)',
    'x = #Size + 1',
    '#Library\nx = 1',
    '#Library\nselect t where t.a',
    'select #Fields from t where t.a',
    'switch (a) { case #First: x = 1 break; }',
  ])('a macro does not hide the missing ";" in %j', (line) => {
    const errors = [...parseXpp(typed(line, 'y = 2;')).errors()]
    expect(errors.map((node) => node.type)).toEqual([';'])
  })

  // What is known of the macro's text decides. `("Sales")` is a value and `a, b` is balanced, so
  // neither can supply a bracket. `a)` has a closer without an opener, so its text counts as
  // unknown, as does a macro without a definition.
  test.each([
    ['#define.Name("Sales")', 'run(#Name;', ')'],
    ['#define.Size(5)', 'if (a < #Size { b(); }', ')'],
    ['#define.Size(5)', 'x = (#Size + 1;', ')'],
    ['#localmacro.List a, b #endmacro', 'x = [c, #List;', ']'],
    // These macros may hold the bracket.
    ['#localmacro.Rest a) #endmacro', 'run(#Rest;', undefined],
    ['', 'run(#Name;', undefined],
  ])('with %s, %j lacks %j', (definition, line, expected) => {
    const inText = parseXpp(`class A { ${definition}\n void f() { ${line} } }`)
    expect([...inText.errors()].map((node) => node.type)).toEqual(expected ? [expected] : [])
    // The same definition must work when it comes from another text and is passed to the parser as
    // a map.
    const outer = macroDefinitions(parseXpp(`class A {\n${definition}\n}`))
    expect(parseXpp(`void f() { ${line} }`, outer).errorCount).toBe(expected ? 1 : 0)
  })

  test('an error does not turn the layout of other statements into errors', () => {
    const text =
      'class A\n{\nMyType\nb()\n{\nq.ds(1).\naddRange(2);\nrun()\n[c, d] = e;\nMyType\nx = 0;\n}\n}'
    // Only `run()` lacks its ";". The other line breaks split valid code, such as a type from its
    // name or a call chain after the dot.
    expect([...parseXpp(text).errors()].map(describeError)).toEqual([
      `${text.indexOf('run()') + 5} missing ;`,
    ])
  })

  /** Whether a macro use, which could hold a ";", ends before the offset or is the next token after it. */
  function isNextToMacro(tokens: XppNode[], at: number): boolean {
    // `closest` also recognises a token inside a macro's arguments, such as the ")" of `#M(a)`.
    const index = tokens.findIndex((token) => token.startOffset === at)
    return [tokens[index - 1], tokens[index + 1]].some((token) => token?.closest('macro_use'))
  }

  test.each(files.filter((file) => !file.startsWith('odd')))(
    '%s: a deleted ";" or "}" is reported where it was',
    (file) => {
      const text = read(file)
      const tokens = tokensOf(text)
      const misplaced: string[] = []
      for (const node of parseXpp(text).root.descendants()) {
        // These semicolons may be left out, so deleting one need not cause an error.
        const isOptional = node.type === ';' && /macro_statement|class_body/.test(node.parent!.type)
        if ((node.type !== ';' && node.type !== '}') || isOptional) continue
        const at = node.startOffset
        if (node.type === ';' && isNextToMacro(tokens, at)) continue
        const found = [...parseXpp(text.slice(0, at) + text.slice(at + 1)).errors()]
        const [first] = found
        // The error may lie anywhere from the end of the preceding text up to the deleted
        // character. If "}" is deleted from "a();\n}", offsets 4 and 5 both count. Finding no
        // error counts as misplaced.
        const isThere =
          first && first.startOffset >= text.slice(0, at).trimEnd().length && first.startOffset <= at
        if (!isThere || found.length > 1)
          misplaced.push(`${node.start.line + 1}: ${found.map(describeError)}`)
      }
      expect(misplaced).toEqual([])
    },
  )

  test('a missing "}" is attributed to the method, not the class', () => {
    const text =
      'class A\n{\n    void b()\n    {\n        c();\n        // done\n\n    void d()\n    {\n    }\n}\n'
    // The error belongs after the comment, which is the last text of `b`, and not at the end of
    // the class, where the braces finally fail to add up.
    expect([...parseXpp(text).errors()].map(describeError)).toEqual([`${text.indexOf('done') + 4} missing }`])
  })
})

describe('pathological input', () => {
  // Each `do` nests another statement. If every level parsed its body twice after a failure, 100
  // levels would need 2^100 attempts.
  test('errors in nested statements do not cause exponential retries', () =>
    expect(parseXpp('do '.repeat(100)).errorCount).toBe(1))

  test.each([
    '(',
    '[',
    '{',
    '}',
    '"',
    '/*',
    '@"',
    'a.',
    '!',
    'if (a) ',
    'if (a) b(); else ',
    'class a{',
    'a ? ',
    'a<',
    '#if.a ',
    '/* /* */',
    '#macro.a endmacro ',
    '#a ) ',
    '} ) ( { ; class ',
    '\0\u0001é',
  ])('%j repeated 100,000 times neither hangs nor overflows the stack', (fragment) => {
    const text = fragment.repeat(100_000)
    const tree = parseXpp(text)
    // The number of errors is left open. The root must reach the end of the text, so parsing may
    // not stop halfway.
    expect(tree.root.endOffset).toBe(text.length)
  })

  // Such a line can begin an attribute or a bracketed list, and only what follows the last one can
  // settle it. Rereading the rest from each line would mean about five billion line visits.
  test.each(['', '} }'])('100,000 lines of attributes before %j take linear time', (end) => {
    const text = `class A { void b() { ${'[A(b)]\n'.repeat(100_000)}! ${end}`
    expect(parseXpp(text).root.endOffset).toBe(text.length)
  })
})
