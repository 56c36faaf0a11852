import { expect, test } from 'vitest'
import { allSources, readElement } from './element-xml'

const FORM = `<?xml version="1.0" encoding="utf-8"?>
<!-- <AxClass> -->
<AxForm xmlns:i="http://www.w3.org/2001/XMLSchema-instance" xmlns="Microsoft.Dynamics.AX.Metadata.V6">
	<Name>Cars</Name>
	<SourceCode>
		<Methods xmlns="">
			<Method>
				<Name>classDeclaration</Name>
				<Source><![CDATA[
public class Cars extends FormRun { str s = "</Source><Name>no</Name>"; }
]]></Source>
			</Method>
		</Methods>
		<DataSources xmlns="">
			<DataSource>
				<Name>CarTable</Name>
				<Methods>
					<Method>
						<Name>active</Name>
						<Source><![CDATA[a[b[1]]]]><![CDATA[>2]]></Source>
					</Method>
				</Methods>
			</DataSource>
		</DataSources>
	</SourceCode>
	<Design>
		<Caption xmlns="">Cars &amp; vans&#x21;</Caption>
		<Controls xmlns="">
			<AxFormControl xmlns=""
				i:type="AxFormGridControl" title="a > b">
				<Visible>No</Visible>
				<Name>Grid</Name>
				<FormControlExtension
					i:nil="true" />
			</AxFormControl>
		</Controls>
	</Design>
</AxForm>`

test('reads the methods, controls and properties of a form with their positions', () => {
  const properties: string[] = []
  const element = readElement(FORM, (name, value, container) =>
    properties.push(`${container.tag} ${name}=${value}`),
  )!
  expect({ ...element, methods: element.methods.map(({ name, line, at }) => ({ name, line, at })) }).toEqual({
    type: 'AxForm',
    name: 'Cars',
    at: { line: 4, column: 8 },
    declaration: null,
    declarationStart: null,
    isAllCdata: false,
    methods: [
      { name: 'classDeclaration', line: 7, at: { line: 8, column: 11 } },
      { name: 'active', line: 18, at: { line: 19, column: 13 } },
    ],
    parts: [{ type: 'AxFormControl', name: 'Grid', at: { line: 32, column: 11 } }],
    enumValues: [],
  })
  expect(properties).toEqual([
    'AxForm Name=Cars',
    'Design Caption=Cars & vans!',
    'AxFormControl Visible=No',
    'AxFormControl Name=Grid',
    'AxFormControl FormControlExtension=',
  ])
  expect(element.methods[1]?.source).toBe('a[b[1]]>2')
  const { source, sourceStart } = element.methods[0]!
  expect(FORM.startsWith(source, sourceStart!)).toBe(true)
})

test('field groups are not classified as fields', () => {
  const element = readElement(`<AxTable><Name>T</Name>
    <FieldGroups><AxTableFieldGroup><Name>AutoReport</Name></AxTableFieldGroup></FieldGroups>
    <Fields><AxTableField i:type="AxTableFieldString"><Name>Id</Name></AxTableField></Fields></AxTable>`)
  expect(element?.parts.map(({ name, type }) => `${type} ${name}`)).toEqual([
    'AxTableGroup AutoReport',
    'AxTableField Id',
  ])
})

test.each([
  [
    'an escaped source',
    '<AxClass><Name>A</Name><Method><Name>m</Name><Source>if (a &lt; b)</Source></Method></AxClass>',
    'if (a < b)',
  ],
  [
    'a file cut off in a method',
    '<AxClass><Name>A</Name><Method><Name>m</Name><Source><![CDATA[void m()\n{',
    'void m()\n{',
  ],
  [
    'a file with unmatched end tags',
    '<AxClass></X><Name>A</Name></Y><Method><Name>m</Name><Source>x</Source></AxClass>',
    'x',
  ],
  [
    'a file with merge conflict markers',
    '<AxClass><Name>A</Name>\n<<<<<<< HEAD\n<Method><Name>m</Name><Source>x</Source>\n>>>>>>> theirs</AxClass>',
    'x',
  ],
])('%s is read as far as possible', (_, text, source) => {
  const element = readElement(text)!
  expect([element.name, element.methods.length, allSources(element).trim()]).toEqual(['A', 1, source])
})

test.each([
  '',
  'plain text',
  '<Project><Name>A</Name></Project>',
  '<AxClass',
  '<',
  '<AxClass/>',
  '<AxClass><Name',
])('%j has no name', (text) => expect(readElement(text)?.name || null).toBeNull())
