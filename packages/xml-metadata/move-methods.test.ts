/*
 * Runs moveMethods on small class documents and compares the whole XML that comes back, so white
 * space and order count as well as the place of each method. Input and expected text come from the
 * same helpers, which write the layout that moveMethods itself produces. The tables cover code
 * that gets its own <Method>, code that stays, names taken from edited code, and very long input.
 * A null result means that there was nothing to change.
 */
import { expect, test } from 'vitest'
import { moveMethods } from './move-methods'

/**
 * The empty line before the end of the CDATA section is part of the layout: a method that is moved
 * out, and the one that it leaves behind, both have to end with it.
 */
const method = (name: string, code: string) =>
  `\t\t\t<Method>\n\t\t\t\t<Name>${name}</Name>\n\t\t\t\t<Source><![CDATA[\n${code}\n\n]]></Source>\n\t\t\t</Method>`
/**
 * Without methods the list is self-closed, so the first method that moves there has to replace the
 * whole tag by an opening and a closing one.
 */
const element = (declaration: string, ...methods: string[]) =>
  `<AxClass>\n\t<Name>X</Name>\n\t<SourceCode>\n\t\t<Declaration><![CDATA[\n${declaration}\n]]></Declaration>\n\t\t` +
  `${methods.length > 0 ? `<Methods>\n${methods.join('\n')}\n\t\t</Methods>` : '<Methods />'}\n\t</SourceCode>\n</AxClass>`
const old = '    void old()\n    {\n    }'
const run = '    public void run()\n    {\n        this.two();\n    }'
/** Code as it is indented between elements. */
const asMarkup = (code: string) => code.replaceAll('    ', '\t').replace(/^/gm, '\t\t')
/**
 * Has the parts that must travel with a method: the comment and the attribute above it, and the
 * comment behind its closing brace.
 */
const two =
  '    /// <summary>\n    /// Two.\n    /// </summary>\n    [Hookable(true)]\n    void two() { } // end'

// Each row has a title, the input and the result. In a <Source> with several methods, the one that
// matches its <Name> stays, wherever it stands, and the others go behind it. A <Method> whose code
// was cut gives up its name and disappears. Between elements, the unfinished "int half(a < b"
// stays where it is, and its "<" must not make the document count as damaged. Each input needs the
// text "run()", which the offset check looks up.
test.each([
  ['the first method', element(`class X\n{\n${run}\n}`), element('class X\n{\n}', method('run', run))],
  [
    'methods with their comments, behind those that exist',
    element(`class X\n{\n    int a;\n\n${run}\n\n${two}\n}`, method('old', '    void old() { }')),
    element(
      'class X\n{\n    int a;\n}',
      method('old', '    void old() { }'),
      method('run', run),
      method('two', two),
    ),
  ],
  [
    'a method on the line of the class',
    element('class X { void run() { } }'),
    element('class X { }', method('run', '    void run() { }')),
  ],
  [
    'a method below the class',
    element(`class X\n{\n${two}\n}\n\n${run}`),
    element('class X\n{\n}', method('two', two), method('run', run)),
  ],
  [
    'a second method of a <Source>',
    element('class X\n{\n}', method('old', `${old}\n\n${run}`), method('two', two)),
    element('class X\n{\n}', method('old', old), method('run', run), method('two', two)),
  ],
  [
    'a method in the empty line below another',
    element('class X\n{\n}', method('old', `${old}\n${run}`).replace('\n\n]]', '\n]]')),
    element('class X\n{\n}', method('old', old), method('run', run)),
  ],
  [
    'a method with more empty lines below it',
    element('class X\n{\n}', method('old', `${old}\n\n${run}\n\n`)),
    element('class X\n{\n}', method('old', old), method('run', run)),
  ],
  [
    'a method below that of one line',
    element('class X\n{\n}', method('two', `${two}\n\n${run}`)),
    element('class X\n{\n}', method('two', two), method('run', run)),
  ],
  [
    'a method above that of its <Source>',
    element('class X\n{\n}', method('old', `${run}\n\n${old}`)),
    element('class X\n{\n}', method('old', old), method('run', run)),
  ],
  [
    'a method that was cut from its own <Source>',
    element('class X\n{\n}', method('run', ''), method('old', `${old}\n${run}`)),
    element('class X\n{\n}', method('old', old), method('run', run)),
  ],
  [
    'a method that was cut from the last <Source>',
    element('class X\n{\n}', method('old', `${old}\n${run}`), method('run', '')),
    element('class X\n{\n}', method('old', old), method('run', run)),
  ],
  [
    "a method in a form's class",
    element('', method('classDeclaration', `/// X.\n[Form]\npublic class X extends FormRun\n{\n${run}\n}`)),
    element(
      '',
      method('classDeclaration', '/// X.\n[Form]\npublic class X extends FormRun\n{\n}'),
      method('run', run),
    ),
  ],
  [
    'a method between elements',
    element(
      'class X\n{\n}',
      method('old', '    void old() { }'),
      method('last', '    void last() { }'),
    ).replace('</Method>', `</Method>\n\n${two}\n\n${asMarkup(run)}\n\n    int half(a < b`),
    element(
      'class X\n{\n}',
      method('old', '    void old() { }'),
      method('two', two),
      `${method('run', run)}\n\n    int half(a < b`,
      method('last', '    void last() { }'),
    ),
  ],
  [
    'a method below the list',
    element(`class X\n{\n${two}\n}`).replace('<Methods />', `<Methods />\n${run}`),
    element('class X\n{\n}', method('two', two), method('run', run)),
  ],
])('%s is moved to <Methods>, also with the line ends of Windows', (_name, xml, expected) => {
  const moved = moveMethods(xml)!
  expect(moved.xml).toBe(expected)
  // The offset points into the moved name, one past the "r", so it has to follow the code to its
  // new place and find the "u" there.
  expect(moved.xml[moved.newOffset(xml.indexOf('run()') + 1)]).toBe('u')
  // The inserted lines must take the line ends of the input; a single bare LF would fail here.
  expect(moveMethods(xml.replaceAll('\n', '\r\n'))!.xml).toBe(expected.replaceAll('\n', '\r\n'))
})

// These are shapes that make it hard to tell where the upper method ends: odd indentation, braces
// and semicolons inside comments and strings, or no body at all. The upper one must stay unchanged
// while run moves.
test.each([
  ['the first line is indented deeper', '        void old()\n    {\n    }'],
  ['the first line is indented less', 'void old()\n    {\n    }'],
  ['a closing brace is indented otherwise', '    void old()\n    {\n  }'],
  ['a brace is on the line of the method', '    void old() {\n        if (a) {\n        }\n    }'],
  ['comments and attributes have braces', '/* {\n} */\n// {0}\n    [A("{")]\n    void old()\n    {\n    }'],
  ['it is abstract', '    abstract void old(str a = ";");'],
  ['parameters are on several lines', '    void old(\n        int a,\n        str b = @"{\\")\n    {\n    }'],
])('a method is moved from below another: %s', (_name, code) => {
  const [before, after] = [[method('old', `${code}\n\n${run}`)], [method('old', code), method('run', run)]]
  expect(moveMethods(element('class X\n{\n}', ...before))?.xml).toBe(element('class X\n{\n}', ...after))
})

// Names are compared without regard to case, so Run can't move while a run with code exists. Code
// with #if or #endif stays as a whole, because a method moved out of it would lose its condition.
test.each([
  ['a method that is not complete', element('class X\n{\n    void run()\n    {\n        int a\n    }\n}')],
  ['a method without its end', element('class X\n{\n    void run()\n    {\n}')],
  ['a method that exists', element('class X\n{\n    void Run() { }\n}', method('run', run))],
  ['a class without methods', element('[ExtensionOf(tableStr(T))]\nfinal class X\n{\n    int a;\n}')],
  ['a method in damaged XML', element(`class X\n{\n${run}\n}`).replace('</Name>', '')],
  ['a call', element('class X\n{\n    super();\n}')],
  ['conditional code', element('class X\n{\n#if.Y\n    void run() { }\n#endif\n}')],
])('%s stays', (_name, xml) => expect(moveMethods(xml)).toBeNull())

const inList = (...methods: [name: string, code: string][]) =>
  element('class X\n{\n}', ...methods.map(([name, code]) => method(name, code)))

// A new name is refused if another method keeps it, but names that are given up in the same edit
// are free, so two methods can exchange theirs. If two ask for the same name, the first gets it: a
// and b, both with run in their code, become run and b. An expected undefined stands for a null
// result.
test.each([
  ['a new name', inList(['old', two]), inList(['two', two])],
  ['a new letter case', inList(['Two', two]), inList(['two', two])],
  ['exchanged names', inList(['two', run], ['run', two]), inList(['run', run], ['two', two])],
  ['one name given twice', inList(['a', run], ['b', run]), inList(['run', run], ['b', run])],
  [
    'the old name for a new method',
    inList(['two', `${run}\n\n    void old() { }`], ['old', two]),
    inList(['run', run], ['old', '    void old() { }'], ['two', two]),
  ],
  ['a name that another method has', inList(['a', run], ['run', run]), undefined],
  ['a name that is still missing', inList(['a', 'public void ()\n{\n}']), undefined],
  ['a method with a syntax error', inList(['a', 'void b()\n{\n    int c\n}']), undefined],
  ['the class of a form', inList(['classDeclaration', 'class X extends FormRun\n{\n}']), undefined],
])('%s in edited code', (_name, xml, expected) => {
  // The range spans the whole text, so each method counts as edited.
  expect(moveMethods(xml, { edited: [{ start: 0, end: xml.length }] })?.xml).toBe(expected)
})

test('only edited methods get the names in their code', () => {
  const xml = inList(['a', run], ['b', two])
  // An empty range, like a cursor, is enough to mark the method around it as edited. The first
  // method keeps the name a although its code declares run.
  const start = xml.indexOf('void two')
  expect(moveMethods(xml, { edited: [{ start, end: start }] })?.xml).toBe(inList(['a', run], ['two', two]))
})

// In quadratic time, each of these takes longer than a test may.
test.each([
  ['open braces', '{'.repeat(1_000_000), false],
  ['sections without an end', '<Source><![CDATA['.repeat(100_000), false],
  ['methods', Array.from({ length: 20_000 }, (_, at) => `//\nvoid a${at}() {}\n`).join(''), true],
])('many %s take linear time', (_, code, hasMethods) =>
  expect(moveMethods(element(`class X\n{\n${code}}`)) !== null).toBe(hasMethods),
)
