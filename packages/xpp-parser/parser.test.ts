import { readdirSync, readFileSync } from 'node:fs'
import { describe, expect, test } from 'vitest'
import { parseXpp, type XppNode } from './index'

const fixtures = new URL('./fixtures/', import.meta.url)
const files = readdirSync(fixtures)
const read = (file: string) => readFileSync(new URL(file, fixtures), 'utf8')

const describeError = (node: XppNode) =>
  `${node.startOffset} ${node.isMissing ? `missing ${node.type}` : `error ${node.text}`}`

describe('valid text', () => {
  test.each(files)('%s has no errors, with any line ends', (file) => {
    const text = read(file).replaceAll('\r\n', '\n')
    expect([...parseXpp(text).errors()].map(describeError)).toEqual([])
    expect(parseXpp(text.replaceAll('\n', '\r\n')).errorCount).toBe(0)
  })

  test.each([
    ['nothing', ''],
    ['a comment', '// nothing but a comment'],
    ['a class header without its braces', 'public final class DemoPrice extends DemoBase'],
    ['a method', '\n    public static void main(Args _args)\n    {\n    }\n\n'],
    ['statements', 'DemoTable demo;\nselect firstonly demo;\n[a, b] = demo.pack();\ninfo(demo.Id);'],
    ['a macro library', '#define.First(1)\n#define.Second(2)'],
    ['the code that a macro holds', 'join Id from %2\n    where %2.Id == %1 || ! %3'],
    ['the list that a macro holds', 'fromDate,\ntoDate'],
  ])('%s is a text of its own', (_name, text) => expect(parseXpp(text).errorCount).toBe(0))
})

describe('the tree', () => {
  /** The node types from the root's first child down to the first node with the text. */
  function path(source: string, text: string): string {
    const tree = parseXpp(source)
    const types: string[] = []
    for (
      let node: XppNode | null = tree.nodeAtOffset(source.indexOf(text));
      node?.parent;
      node = node.parent
    ) {
      types.unshift(node.type)
    }
    return types.join(' ')
  }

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

  test('nodes give their fields, children, parents and positions', () => {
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

  test('"&&" and "||" group from the left, comparisons bind tighter', () => {
    const [outer] = parseXpp('x = a || b == 1 && c;').root.descendants('binary_expression')
    expect(outer?.namedChildren.map((node) => node.text)).toEqual(['a || b == 1', 'c'])
  })
})

describe('mistakes', () => {
  /** The text as someone types it into a method, between others. */
  const typed = (line: string, next: string) =>
    `class Demo\n{\n    void before() { }\n\n    void typed()\n    {\n        ${line}\n        ${next}\n    }\n\n    public void after() { }\n}\n`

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
  ])('%s gives one error on its line, and every method stays', (line, expected) => {
    for (const next of ['x = 5;', 'info("x");', 'int y = 1;', 'if (a) { b(); }', '']) {
      const tree = parseXpp(typed(line, next))
      const found = [...tree.errors()]
      expect(found.map((node) => describeError(node).replace(/^\d+ /, ''))).toEqual([expected])
      expect(found[0]!.start.line).toBe(6)
      const methods = [...tree.root.descendants('method_declaration')].map((node) => node.field('name')?.text)
      expect(methods).toEqual(['before', 'typed', 'after'])
    }
  })

  test.each(files.filter((file) => !file.startsWith('odd')))(
    '%s: a lost ";" or "}" is missed at its place',
    (file) => {
      const text = read(file)
      const misplaced: string[] = []
      for (const node of parseXpp(text).root.descendants()) {
        const isOptional = node.type === ';' && /macro_statement|class_body/.test(node.parent!.type)
        if ((node.type !== ';' && node.type !== '}') || isOptional) continue
        const at = node.startOffset
        const found = [...parseXpp(text.slice(0, at) + text.slice(at + 1)).errors()]
        const isThere =
          found[0]?.startOffset >= text.slice(0, at).trimEnd().length && found[0]!.startOffset <= at
        if (!isThere || found.length > 1)
          misplaced.push(`${node.start.line + 1}: ${found.map(describeError)}`)
      }
      expect(misplaced).toEqual([])
    },
  )

  test('a missing class end is told from a missing method end', () => {
    const text =
      'class A\n{\n    void b()\n    {\n        c();\n        // done\n\n    void d()\n    {\n    }\n}\n'
    expect([...parseXpp(text).errors()].map(describeError)).toEqual([`${text.indexOf('done') + 4} missing }`])
  })
})

describe('hostile text', () => {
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
    '\0\u0001é',
  ])('%j a hundred thousand times over is parsed in no time', (piece) => {
    const text = piece.repeat(100_000)
    const start = performance.now()
    const tree = parseXpp(text)
    expect(performance.now() - start).toBeLessThan(2000)
    expect(tree.root.endOffset).toBe(text.length)
  })
})
