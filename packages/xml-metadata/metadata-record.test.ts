/*
 * Feeds short element documents to `readMetadata` and compares the records, from classes and their
 * methods to data types, enums, tables and text that can't be read.
 */
import { expect, test } from 'vitest'
import { readMetadata } from './index'

test('a class reads with its methods, their modifiers and its declaration', () => {
  // The source of "a" holds `]]>`, which one CDATA section can't contain, so it is split over two
  // that are read as one text. Its CR LF is read as LF, while `sourceText` keeps the text
  // unchanged, byte-order mark included.
  const text = `\uFEFF<?xml version="1.0" encoding="utf-8"?>
<AxClass>
	<Name>Demo</Name>
	<SourceCode>
		<Declaration><![CDATA[class Demo {}]]></Declaration>
		<Methods>
			<Method><Name>a</Name><Source><![CDATA[\r\n Public static void a() { t = "x]]]]><![CDATA[>"; }]]></Source></Method>
			<Method><Name>b</Name><Source>[Hook] void b() {}</Source></Method>
		</Methods>
	</SourceCode>
</AxClass>`
  expect(readMetadata(text)).toEqual({
    type: 'AxClass',
    name: 'Demo',
    declaration: 'class Demo {}',
    methods: [
      { name: 'a', source: '\n Public static void a() { t = "x]]>"; }', modifiers: ['public', 'static'] },
      { name: 'b', source: '[Hook] void b() {}' },
    ],
    sourceText: text,
  })
})

const method = (source: string) =>
  `<SourceCode><Methods><Method><Name>m</Name><Source>${source}</Source></Method></Methods></SourceCode>`

// `ExtensionOf(` makes a class an extension when it is in a method's source, not in the
// declaration. The empty `EnumValues` has no items, so the values come from `EnumElements`. A root
// that isn't known or has no content gives "Unknown" but keeps its tree.
test.each([
  ['<AxClass><Name>Demo_EXTENSION</Name></AxClass>', { type: 'AxClassExtension', methods: [] }],
  [`<AxClass><Name>D</Name>${method('[ExtensionOf(x)]')}</AxClass>`, { type: 'AxClassExtension' }],
  [
    '<AxClass><Name>D</Name><SourceCode><Declaration>[ExtensionOf(x)]</Declaration></SourceCode></AxClass>',
    { type: 'AxClass' },
  ],
  ['<AxEdt i:type="AxEdtReal"><Name>E</Name></AxEdt>', { baseType: 'real' }],
  [
    '<AxEdt><Name>E</Name><AxEdtString><StringSize>30</StringSize></AxEdtString></AxEdt>',
    { baseType: 'string', stringSize: '30' },
  ],
  ['<AxEdt><Name>E</Name></AxEdt>', { baseType: 'unknown' }],
  [
    '<AxEnum><EnumValues /><EnumElements><AxEnumElement><Name xmlns="">N</Name><Value>007</Value></AxEnumElement></EnumElements></AxEnum>',
    { name: '', elements: [{ name: 'N', value: '007' }] },
  ],
  ['<AxTile><Name>T</Name></AxTile>', { type: 'Unknown', name: '', raw: { AxTile: { Name: 'T' } } }],
  ['<AxEnum />', { type: 'Unknown', raw: { AxEnum: '' } }],
  ['<AxEnum><Name>cut', { type: 'Unknown', name: '', raw: {} }],
])('%s', (text, expected) => expect(readMetadata(text)).toMatchObject({ ...expected, sourceText: text }))

test('a table without methods has none, and keeps its texts as they are', () => {
  const record = readMetadata(
    '<AxTable><Name>T</Name><Label> a&#xD;\r\n&lt;b </Label><Fields><Field>x</Field></Fields></AxTable>',
  )
  expect(record).not.toHaveProperty('methods')
  // The reference `&#xD;` stays a carriage return, whereas the literal CR LF behind it becomes LF,
  // so `a&#xD;\r\n` is read as `a\r\n`. The spaces at both ends of the label are kept.
  expect(record.raw).toEqual({ AxTable: { Name: 'T', Label: ' a\r\n<b ', Fields: { Field: 'x' } } })
})
