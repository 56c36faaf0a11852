/*
 * Runs the generators through the package's index and checks what they write. Generated classes
 * are read back with the metadata reader and their code is parsed as X++, so a case fails on
 * broken syntax as well as on missing text. The XML of a table extension is compared in full.
 */
import { readMetadata } from '@tarn-forge/xml-metadata'
import { parseXpp } from '@tarn-forge/xpp-parser'
import { expect, test } from 'vitest'
import {
  chooseHandlerStub,
  cocWrapper,
  type GeneratedFile,
  generateClassExtension,
  generateEventHandler,
  generateTableExtension,
  type HandledMethod,
  TABLE_EVENTS,
} from './index'

/**
 * The signature passes through `cocWrapper` first, and the resulting method is then placed in an
 * extension of Car.
 */
const wrapper = (signature: string) =>
  generateClassExtension({ targetClass: 'Car', methods: [{ source: cocWrapper(signature) }] })
const delegates = [
  { name: 'moved', params: [{ type: 'Amount', name: '_due' }] },
  { name: 'parked', params: [] },
]
/**
 * The two delegates above are offered in every case, so "Moved" and "parked" become subscribers
 * before any table event is considered. Leaving out `methods` stands for a table whose methods
 * aren't known.
 */
const handler = (targetKind: 'table' | 'class', delegate: string, ...methods: HandledMethod[]) =>
  generateEventHandler({
    targetClass: 'Car',
    methodSource: chooseHandlerStub({ targetClass: 'Car', targetKind, delegate, methods }, delegates),
  })

// For a table, a declared method without an obstacle gets a pre or post handler. If `insert` is
// private or isn't among the methods, the same name leads to the data event Inserted instead. A
// name that matches neither a delegate nor an event, such as "constructor", ends in a post
// handler. The last rows check that each table event is found by its own name when no methods are
// known.
test.each<[expected: string, file: GeneratedFile]>([
  ['[ExtensionOf(formStr(Car))]', generateClassExtension({ targetClass: 'Car', targetKind: 'form' })],
  [
    'next run(_a, _b);',
    wrapper(`[Hookable(true), Note('a], b(')] /* c */ void run(str _a = f(1, 2), int _b)`),
  ],
  ['next run(_path, _b);', wrapper(String.raw`void run(str _path = @'c:\', /* a, b */ boolean _b = 1 < 2)`)],
  ['next run(_values, _code);', wrapper('void run(int _values [10], str 20 _code)')],
  ['    boolean ret1 = next run(ret);', wrapper('Public boolean run(boolean ret)')],
  ['    protected Color paint()\n', wrapper('protected abstract Color paint()')],
  ['Car_pre_insert(XppPrePostArgs _args)', handler('table', 'onInserting', { name: 'Insert' })],
  [
    '[PreHandlerFor(tableStr(Car), tableMethodStr(Car, delete))]',
    handler('table', 'ONDELETING', { name: 'delete' }),
  ],
  [
    'tableStaticMethodStr(Car, find))]\n        public static void Car_post_find(XppPrePostArgs _args)\n        {\n            //',
    handler('table', 'find', { name: 'find', isStatic: true }),
  ],
  ['DataEventType::Inserted)', handler('table', 'insert', { name: 'insert', obstacle: 'private' })],
  ['DataEventType::Inserted)', handler('table', 'insert', { name: 'update' })],
  ['Car_post_constructor(XppPrePostArgs _args)', handler('table', 'constructor')],
  ['Car_moved(Amount _due)', handler('table', 'Moved')],
  ['Car_parked()', handler('class', 'parked')],
  ['Car_onDefaultedRow(Common _sender, DataEventArgs _args)', handler('class', 'onDefaultedRow')],
  ...TABLE_EVENTS.map(({ name, eventType }): [string, GeneratedFile] => [
    `[DataEventHandler(tableStr(Car), DataEventType::${eventType})]`,
    handler('table', name),
  ]),
])('a generated class parses and contains %s', (expected, { xml, fileName }) => {
  const { name, declaration = '', methods = [] } = readMetadata(xml)
  expect(xml).toContain(expected)
  expect(fileName).toBe(`${name}.xml`)
  // The code is passed as the assertion's message, so a failure shows the text that didn't parse.
  for (const code of [declaration, ...methods.map(({ source }) => source)])
    expect(parseXpp(code).errorCount, code).toBe(0)
  // The name in the metadata has to be the one that the source declares.
  for (const method of methods) expect(method.source).toContain(` ${method.name}(`)
})

test('a table extension has the order and layout of the platform', () => {
  // The size 0 has to be written and not dropped as a falsy value. The boolean field is written as
  // an enum field over NoYes, and the ampersand in its label has to be escaped.
  const fields = [
    { name: 'Note', type: 'string', stringSize: 0 },
    { name: 'Active', type: 'boolean', label: '@Fleet:A&B', edt: 'NoYesId' },
  ]
  // The comparison is exact, so it also fixes the order of the lists, the tabs, the line break
  // before `i:type` and the missing line break at the end.
  expect(
    generateTableExtension({ tableName: 'Car', fields }).xml,
  ).toBe(`<?xml version="1.0" encoding="utf-8"?>
<AxTableExtension xmlns:i="http://www.w3.org/2001/XMLSchema-instance">
	<Name>Car.Extension</Name>
	<FieldGroupExtensions />
	<FieldGroups />
	<FieldModifications />
	<Fields>
		<AxTableField xmlns=""
			i:type="AxTableFieldString">
			<Name>Note</Name>
			<StringSize>0</StringSize>
		</AxTableField>
		<AxTableField xmlns=""
			i:type="AxTableFieldEnum">
			<Name>Active</Name>
			<ExtendedDataType>NoYesId</ExtendedDataType>
			<Label>@Fleet:A&amp;B</Label>
			<EnumType>NoYes</EnumType>
		</AxTableField>
	</Fields>
	<FullTextIndexes />
	<Indexes />
	<Mappings />
	<PropertyModifications />
	<Relations />
</AxTableExtension>`)
})
