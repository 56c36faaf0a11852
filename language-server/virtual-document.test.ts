/*
 * Checks that X++ embedded in element XML is found, parsed and reported at the right place in that
 * XML. The tests build a small class file with axClass, turn it into a virtual document and
 * compare diagnostics, symbols or folding ranges with fixed lines of the built text. Those
 * expected numbers depend on the exact line breaks in the template and in the sample methods, so a
 * change to either shifts them. The last test covers the cache of parsed documents.
 */
import { describe, expect, test } from 'vitest'
import { tryCreateXppParser, type XppSymbol } from './analyze'
import { extractXppRegions } from './cdata'
import { createParsedDocuments } from './parsed-documents'
import {
  createVirtualXppDocument,
  diagnosticsFromVirtual,
  extraMethodsIn,
  foldingFromVirtual,
  symbolsFromVirtual,
} from './virtual-document'

const parser = tryCreateXppParser()!

/**
 * The source follows the CDATA opening directly, so its first line shares an XML line with the
 * tags.
 */
const method = (source: string) => `<Method><Source><![CDATA[${source}]]></Source></Method>`
const axClass = (...methods: string[]) =>
  `<?xml version="1.0" encoding="utf-8"?>
<AxClass xmlns:i="http://www.w3.org/2001/XMLSchema-instance">
<Name>Demo</Name>
<SourceCode><Declaration><![CDATA[
public class Demo
{
    int size;
}
]]></Declaration>
<Methods>${methods.map(method).join('\n')}</Methods>
</SourceCode></AxClass>`

const run =
  '\n    public void run()\n    {\n        if (size)\n        {\n            this.go();\n        }\n    }\n\n'
const go = '\n    void go()\n    {\n    }\n\n'

/** The diagnostics as "message @ line: rest of the line". */
function found(xml: string): string[] {
  const lines = xml.split('\n')
  // No method is prescribed here, so findings about a missing `next` can't appear in these
  // results.
  return diagnosticsFromVirtual(createVirtualXppDocument(xml, parser))
    .flatMap(({ syntax, bestPractices }) => [...syntax, ...bestPractices])
    .map(
      ({ message, start }) => `${message} @ ${start.line + 1}: ${lines[start.line]?.slice(start.character)}`,
    )
}

describe('regions', () => {
  test('are the declaration and every method, in order', () => {
    const kinds = extractXppRegions(axClass(run, go)).map(({ kind }) => kind)
    expect(kinds).toEqual(['declaration', 'method', 'method'])
  })

  // In the split section, the 12 characters of `]]><![CDATA[` become 12 spaces, so offsets after
  // the split still match the XML. A section without its end stops before the next one instead of
  // swallowing it.
  test.each([
    ['white space before the section', '<Source>\n  <![CDATA[a]]>', ['a']],
    ['attributes on the tag', '<Source x="1"><![CDATA[a]]>', []],
    ['an empty section', '<Source><![CDATA[]]>', ['']],
    ['no end yet', '<Source><![CDATA[a]]><Source><![CDATA[b', ['a', 'b']],
    ['no end yet, before others', '<Source><![CDATA[a\n]]\n\t<Method>\n<Source><![CDATA[b]]>', ['a', 'b']],
    ['a section split at "]]>"', '<Source><![CDATA[a[b[1]]]]><![CDATA[>2]]>', ['a[b[1]]            >2']],
    ['X++ that writes such XML', '<Source><![CDATA["<Source><![CDATA["]]>', ['"<Source><![CDATA["']],
  ])('%s', (_name, xml, texts) => expect(extractXppRegions(xml).map(({ text }) => text)).toEqual(texts))
})

test('in an element file, wrappers are checked in <Methods>, and methods in <Declaration> are reported', () => {
  const xml = axClass('void insert() { }', 'void added() { }').replace(
    'public class Demo\n{',
    '[ExtensionOf(tableStr(DemoTable))]\nfinal class Demo_Extension\n{ void update() { }',
  )
  // Neither `insert` nor `added` calls next. Only `insert` counts as a wrapper, so `added` must
  // give no finding.
  const isWrapper = (method: string) => method !== 'added'
  const findings = diagnosticsFromVirtual(createVirtualXppDocument(xml, parser), isWrapper)
  expect(findings.flatMap(({ bestPractices }) => bestPractices.map(({ message }) => message))).toEqual([
    "Method 'update' is unknown in <Declaration>; it needs a <Method> in <Methods>",
    "CoC method 'insert' never calls next — it breaks the chain for this method",
  ])
})

test('a second method in one <Source> gets a warning, in every type of element', () => {
  const message =
    "Method 'go' needs a <Method> of its own; only the first method of a <Source> is known @ 20: go()"
  const xml = axClass(run + go, go)
  expect(found(xml)).toEqual([message])
  const table = xml.replaceAll('AxClass', 'AxTable')
  expect(extraMethodsIn(table, parser).map(({ start }) => start.line + 1)).toEqual([20])
  expect(extraMethodsIn(axClass(run, go), parser)).toEqual([])
  const form = `<AxForm><Source><![CDATA[\n[Form]\npublic class Demo extends FormRun\n{\n    ${go}\n}]]></Source></AxForm>`
  expect(extraMethodsIn(form, parser).map(({ start }) => start.line + 1)).toEqual([6])
})

test('a position in the parsed text maps to the XML, with any line ends', () => {
  for (const xml of [axClass(run, go), axClass(run, go).replaceAll('\n', '\r\n')]) {
    const document = createVirtualXppDocument(xml, parser)
    // Region 0 is the declaration, so region 1 is `run`.
    const parsed = document.regions[1]!
    const position = parsed.tree.lines.positionAt(parsed.virtual.text.indexOf('go();'))
    const { line, character } = document.mapRangeToXml(parsed, { start: position, end: position })!.start
    // Splitting at the line feed leaves a carriage return in the second variant, which trim
    // removes.
    expect(xml.split('\n')[line]?.slice(character).trim()).toBe('go();')
  }
})

describe('diagnostics', () => {
  // An empty rest after "@ 15: " means that the error sits at the very end of that line. The valid
  // `go` after each source shows that an error doesn't spill into the next method.
  test.each([
    ['none in valid code', run, []],
    [
      'on the first line of a section',
      ' int = 1; void a() { }',
      ['Missing identifier @ 10:  = 1; void a() { }]]></Source></Method>'],
    ],
    ['a missing ";"', run.replace('go();', 'go()'), ['Missing ; @ 15: ']],
    ['a missing inner "}"', run.replace('        }\n', ''), ['Missing } @ 15: ']],
    [
      'a best practice',
      run.replace('this.go();', 'info("x");'),
      ['Use a label (@Labels:Code) instead of a string literal in info() @ 15: "x");'],
    ],
  ])('%s', (_name, source, expected) => expect(found(axClass(source, go))).toEqual(expected))

  test.each([
    ['indented', run],
    ['not indented', 'void run()\n{\n    go();\n}\n'],
    ['on one line', '    void run() { }\n'],
  ])("a method's missing last brace is shown once, at the method's last character: %s", (_name, source) => {
    const cut = source.slice(0, source.lastIndexOf('}'))
    const xml = axClass(cut, go)
    // White space after the last character doesn't count: in the one-line case the cut text ends
    // in `{ `, and the error must cover the `{`.
    const end = xml.indexOf(cut) + cut.trimEnd().length
    const diagnostics = diagnosticsFromVirtual(createVirtualXppDocument(xml, parser)).flatMap(
      ({ syntax }) => syntax,
    )
    // The text before the last character gives its position: the number of line breaks is the
    // zero-based line, and the length of the final piece is the column.
    const before = xml.slice(0, end - 1).split('\n')
    const start = { line: before.length - 1, character: before.at(-1)!.length }
    expect(diagnostics).toEqual([
      { message: 'Missing }', start, end: { ...start, character: start.character + 1 } },
    ])
  })
})

test('the methods are children of the class, with their positions in the XML', () => {
  const xml = axClass(run, go)
  const [demo, ...others] = symbolsFromVirtual(createVirtualXppDocument(xml, parser))
  const place = ({ name, start }: XppSymbol) => [name, xml.split('\n')[start.line]?.slice(start.character)]
  // The methods must not appear a second time at the top level.
  expect(others).toEqual([])
  expect(demo?.children.map(place)).toEqual([
    ['size', 'int size;'],
    ['run', 'public void run()'],
    ['go', 'void go()'],
  ])
  // Without a class header there is no class symbol to hold the methods, so they move to the top
  // level instead of being lost.
  const withoutHeader = xml.replace('public class Demo', '')
  expect(
    symbolsFromVirtual(createVirtualXppDocument(withoutHeader, parser)).map(({ name }) => name),
  ).toContain('run')
})

test('folding omits the body of the wrapper class', () => {
  // Lines are zero-based: 5 to 7 are the braces of Demo, 10 to 12 the whole of `go`, and 11 to 12
  // its body.
  expect(foldingFromVirtual(createVirtualXppDocument(axClass(go), parser))).toEqual([
    { startLine: 5, endLine: 7, kind: 'region' },
    { startLine: 10, endLine: 12, kind: 'region' },
    { startLine: 11, endLine: 12, kind: 'region' },
  ])
})

test('a document is parsed once per version, and again when a version is reused for another text', () => {
  const documents = createParsedDocuments(parser)
  // Every call makes a new object with version 1, so a cache that compared only the URI and
  // version would return the wrong tree for the second text.
  const open = (text: string, uri = 'file:///Demo.xml') => ({ uri, version: 1, getText: () => text })
  const first = documents.virtualDocumentFor(open(axClass(run)))
  // toBe compares identity, which proves that the earlier result was reused and not merely parsed
  // to an equal one.
  expect(documents.virtualDocumentFor(open(axClass(run)))).toBe(first)
  const second = documents.virtualDocumentFor(open(axClass(go)))!
  expect(symbolsFromVirtual(second)[0]?.children.map(({ name }) => name)).toEqual(['size', 'go'])
  expect(documents.virtualDocumentFor(open('<AxTable>'))).toBeNull()
  expect(documents.treeFor(open(axClass(run)))).toBeNull()
  // The upper-case extension checks that letter case doesn't matter for plain X++ files.
  expect(documents.treeFor(open('a();', 'file:///Demo.XPP'))?.errorCount).toBe(0)
})
