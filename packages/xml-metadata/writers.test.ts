/*
 * Checks that records and bare trees are written to exact XML text, so indentation, escaping and
 * the order of children are all part of the expected result. A record built by hand has no source
 * text and is serialized from scratch. A record that comes from readMetadata carries its source
 * text, and a test then changes a field through a spread copy and expects the rest of that text to
 * survive character for character.
 */
import { expect, test } from 'vitest'
import {
  emitDocument,
  type MethodEntry,
  readMetadata,
  writeAxEdt,
  writeAxMenu,
  writeMetadata,
  type XmlNode,
} from './index'

const declaration = '<?xml version="1.0" encoding="utf-8"?>\n'
const i = 'xmlns:i="http://www.w3.org/2001/XMLSchema-instance"'

test('a new class is indented except for its code', () => {
  const record = {
    type: 'AxClass',
    name: 'A&B',
    declaration: 'class\r\nA',
    methods: [{ name: 'm', source: ']]>' }],
  }
  // The declaration's CRLF comes out as a plain line feed, and code lines get no indentation
  // because that would become part of the code. A "]]>" in code would end its CDATA section early,
  // so it is split over two sections.
  const text = writeMetadata(record)
  expect(text).toBe(`${declaration}<AxClass ${i}>
	<Name>A&amp;B</Name>
	<SourceCode>
		<Declaration><![CDATA[class
A]]></Declaration>
		<Methods>
			<Method>
				<Name>m</Name>
				<Source><![CDATA[]]]]><![CDATA[>]]></Source>
			</Method>
		</Methods>
	</SourceCode>
</AxClass>`)
  // Reading joins the two sections to "]]>" again. The declaration is not compared, since its CRLF
  // is now a line feed.
  expect(readMetadata(text).methods).toEqual(record.methods)
})

test('a new document has its children in the order that the platform reads', () => {
  const value = { Name: 'N', Value: '1', Label: 'L' }
  const tree = {
    AxEnum: { IsExtensible: 'true', EnumValues: { AxEnumValue: [value] }, Label: 'E\r\n', Name: 'E' },
  }
  // Outside CDATA a carriage return becomes a reference, because an XML parser would turn a
  // literal CRLF into a line feed.
  expect(emitDocument(tree)).toBe(`${declaration}<AxEnum>
	<Name>E</Name>
	<Label>E&#xD;
</Label>
	<EnumValues>
		<AxEnumValue>
			<Name>N</Name>
			<Label>L</Label>
			<Value>1</Value>
		</AxEnumValue>
	</EnumValues>
	<IsExtensible>true</IsExtensible>
</AxEnum>`)
})

test('an unknown property of a new element comes before its lists, wherever the tree has it', () => {
  const tree = { AxTable: { Name: 'T', Fields: { AxTableField: [{ Name: 'F' }] }, Newer: '1' } }
  expect(emitDocument(tree)).toMatch(/<Name>T<.*<Newer>.*<Fields>/s)
})

test('a class keeps the children that its record does not model', () => {
  const text = (source: string) => `<AxClass a="1">
	<Name>C</Name>
	<Extra>
		<More />
	</Extra>
	<SourceCode>
		<Methods>
			<Method b="2">
				<Name>m</Name>
				<Source c="3">${source}</Source>
				<Other>x</Other>
			</Method>
		</Methods>
	</SourceCode>
</AxClass>`
  const record = readMetadata(text('<![CDATA[old]]>'))
  const methods = [{ name: 'm', source: 'new' }]
  // The method keeps its place by name and its Source node is copied with new code, so b, c and
  // Other stay.
  expect(writeMetadata({ ...record, methods })).toBe(text('<![CDATA[new]]>'))
  // Declaration is added to the object after Methods, yet must be written before it.
  expect(writeMetadata({ ...record, declaration: 'class C' })).toContain(
    '\t<SourceCode>\n\t\t<Declaration><![CDATA[class C]]></Declaration>\n\t\t<Methods>\n',
  )
  // An empty list removes the methods but keeps their container, while a missing list, as below,
  // changes nothing.
  expect(writeMetadata({ ...record, methods: [] })).toContain('\t\t<Methods />\n')
  const { type, name, sourceText } = record
  expect(writeMetadata({ type, name, sourceText })).toBe(sourceText)
  const [{ source: _, ...method }] = record.methods as [MethodEntry]
  // JSON drops undefined fields but keeps null, and both must leave the stored code alone.
  const fromOutside = JSON.parse(JSON.stringify({ ...record, declaration: null, methods: [method] }))
  expect(writeMetadata(fromOutside)).toBe(sourceText)
})

test.each([
  '<AxClass>\n\t<Name>C</Name>\n</AxClass>',
  '<AxClass><SourceCode><Declaration><b />code</Declaration><Methods><Method /></Methods></SourceCode></AxClass>',
  '<AxEnum>\n\t<Name>E</Name>\n</AxEnum>',
  '<AxEdt>\n\t<Label>L</Label>\n</AxEdt>',
])('an unusual element is written as it was: %j', (text) => {
  // Writing must not add what the text lacks, such as SourceCode or a default i:type.
  expect(writeMetadata(readMetadata(text))).toBe(text)
})

test('enum values keep their other properties and their container', () => {
  const text = `<AxEnum>
	<Name>E</Name>
	<EnumElements>
		<AxEnumElement>
			<Name>A</Name>
			<ConfigurationKey>K</ConfigurationKey>
		</AxEnumElement>
	</EnumElements>
</AxEnum>`
  const record = readMetadata(text)
  // With equal counts, a stored name that is gone from the new list means a rename, so A becomes X
  // and keeps its ConfigurationKey.
  expect(writeMetadata({ ...record, elements: [{ name: 'X' }] })).toBe(text.replace('>A<', '>X<'))
  const elements = [{ name: 'A', value: '0', label: 'L' }, { name: 'B' }]
  // With one stored element and two entries, matching is by name: A is found and extended, B
  // starts empty.
  expect(writeMetadata({ ...record, elements })).toBe(
    text.replace(
      '</ConfigurationKey>\n\t\t</AxEnumElement>',
      '</ConfigurationKey>\n\t\t\t<Label>L</Label>\n\t\t\t<Value>0</Value>\n\t\t</AxEnumElement>\n' +
        '\t\t<AxEnumElement>\n\t\t\t<Name>B</Name>\n\t\t</AxEnumElement>',
    ),
  )
})

test.each([
  [
    '<AxEdt i:type="AxEdtString"><Name>E</Name><StringSize>3</StringSize></AxEdt>',
    '<AxEdt i:type="AxEdtInt"><Name>E</Name><Label>L</Label></AxEdt>',
  ],
  [
    '<AxEdt><Name>E</Name><AxEdtString><StringSize>3</StringSize></AxEdtString></AxEdt>',
    '<AxEdt><Name>E</Name><AxEdtInt><Label>L</Label></AxEdtInt></AxEdt>',
  ],
])('a data type changes in the form in which it is stored: %s', (text, expected) => {
  // Leaving out stringSize counts as an edit here and deletes the StringSize child, unlike missing
  // code, which is kept.
  const { stringSize: _, ...record } = readMetadata(text)
  expect(writeAxEdt({ ...record, baseType: 'int', label: 'L' })).toBe(expected)
})

test('edits to the fields of a record and to its tree are both written', () => {
  const text = (name: string, label: string, code: string) =>
    `<AxTable><Name>${name}</Name><SourceCode><Methods><Method><Name>m</Name><Source>${code}</Source></Method></Methods></SourceCode><Label>${label}</Label></AxTable>`
  const record = readMetadata(text('T', 'L', 'old'))
  const raw = { AxTable: { ...(record.raw!.AxTable as XmlNode), Name: 'X', Label: 'new' } }
  const methods = [{ name: 'm', source: 'new' }]
  // The name field still equals the source's T, so the tree's X wins; the methods field differs
  // from the source, so it beats the tree.
  expect(writeMetadata({ ...record, raw, methods })).toBe(text('X', 'new', '<![CDATA[new]]>'))
  expect(writeMetadata({ ...record, name: 'Y' })).toBe(text('Y', 'L', 'old'))
})

test('a record without an element is never written', () => {
  const broken = readMetadata('<AxMenu>\n<Name')
  expect(() => writeMetadata(broken)).toThrow('unterminated start tag <Name> at line 2, column 1')
  expect(() => writeAxMenu({ type: 'AxMenu', name: 'M' })).toThrow("can't be written")
  // The first name would open a second element and the other a comment.
  for (const tag of ['a><b', '!--']) expect(() => emitDocument({ [tag]: '' })).toThrow('not a valid XML name')
})
