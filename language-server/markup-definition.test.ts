/*
 * Checks go-to-definition in element markup by running findInMarkup against an indexed sample
 * workspace and comparing each result with an expected string. Every case gives an element type
 * and XML with a `|` at the cursor; the XML is wrapped into a whole document, looked up, and each
 * location found is reduced to file, line and text. The sample elements share names on purpose, so
 * a lookup that ignores the type or the surrounding properties lands on a different file or line.
 * Line numbers in the expectations depend on the exact line breaks of the samples, so moving a
 * line there changes them.
 */
import { readFileSync } from 'node:fs'
import { fileURLToPath } from 'node:url'
import { tempFolder } from '@tarn-forge/testing/temp-folder'
import { expect, onTestFinished, test } from 'vitest'
import { TextDocument } from 'vscode-languageserver-textdocument'
import { findInMarkup } from './markup-definition'
import { axClass } from './testing/fleet'
import { openWorkspace } from './workspace'

const element = (type: string, xml = '', name = 'Car') =>
  `<${type}>\n<Name>${name}</Name>\n${xml}\n</${type}>`
/**
 * Each call gives an object with one path as its key, to be spread into the workspace. Two calls
 * with the same type and name would give the same key, and the later one would replace the
 * earlier.
 */
const files = (type: string, xml?: string, name = 'Car') => ({
  [`Fleet/Fleet/${type}/${name}.xml`]: element(type, xml, name),
})

// Elements of many types have the name "Car", and several things the name "Rate".
const ROOT = {
  ...files('AxTable', '<Fields><AxTableField>\n<Name>Rate</Name></AxTableField></Fields>', 'Vehicle'),
  ...files(
    'AxTable',
    `<SourceCode><Methods><Method><Name>rate</Name><Source>int rate() { }</Source></Method></Methods></SourceCode>
<FieldGroups><AxTableFieldGroup><Name>Overview</Name></AxTableFieldGroup></FieldGroups>
<Fields>
<AxTableField><Name>Rate</Name></AxTableField>
</Fields>
<Indexes>
<AxTableIndex><Name>RateIdx</Name></AxTableIndex>
</Indexes>`,
  ),
  ...files('AxEdt', '', 'Rate'),
  ...files('AxClass'),
  ...files('AxQuery'),
  ...files('AxReport'),
  ...files('AxMenuItemAction'),
  ...files('AxMenuItemDisplay'),
  ...files('AxSecurityPrivilege'),
  ...files(
    'AxForm',
    `<DataSources>
<AxFormDataSource><Name>Cars</Name><Table>Car</Table></AxFormDataSource>
</DataSources>
<Design><Controls>
<AxFormControl><Name>Grid</Name></AxFormControl>
</Controls></Design>`,
  ),
  'Fleet/Fleet/AxClass/Car_Extension.xml': axClass(
    'Car_Extension',
    'class Car_Extension {}',
    'static int half(Car _car) { }',
  ),
}

// One workspace serves all cases, because a case only builds a document in memory and writes no
// file.
test('a name in markup leads to what its property names', async () => {
  const root = tempFolder(ROOT)
  const { workspace, indexed } = openWorkspace(root, new Map())
  // Registered before the wait, so that the workspace is closed even if indexing or the assertion
  // fails.
  onTestFinished(workspace.close)
  // Names in other files are looked up in the index, so no case may run before it is filled.
  await indexed
  const define = (type: string, xml: string, name?: string) => {
    const marked = element(type, xml, name)
    // Only the first `|` is removed. Nothing before it changes, so its index in the marked text is
    // also the cursor's offset in the document.
    const document = TextDocument.create('file:///New.xml', 'xml', 1, marked.replace('|', ''))
    const found = findInMarkup(document, marked.indexOf('|'), workspace)
    // A null result becomes undefined here, which keeps two outcomes apart: undefined if the
    // property refers to nothing, and an empty array if it does refer to something that isn't
    // found.
    return found?.map(({ uri, range: { start } }) => {
      // The document exists only in memory under its own URI, so its text can't be read from disk
      // like that of the other files.
      const text = uri === document.uri ? document.getText() : readFileSync(fileURLToPath(uri), 'utf8')
      const line = text.split('\n')[start.line]!.slice(start.character).replace(/<.*/, '')
      // Positions count lines from 0, the expectations from 1. Only the type's folder and the file
      // name are kept, as in `AxTable/Car:6 Rate`, or just `New:4 Price` for the document itself.
      return `${/(?:Ax\w+\/)?\w+(?=\.xml$)/.exec(uri)![0]}:${start.line + 1} ${line}`
    })
  }
  // The name comes before the given XML, so replacing the first `New` in the result renames the
  // control itself.
  const control = (xml: string) =>
    `<Controls><AxFormControl><Name>New</Name>${xml}</AxFormControl></Controls>`
  // The data source and its table have different names, so a result in the table Car shows that
  // `Cars` was resolved through its Table property. Replacing `>Car<` touches the table only,
  // since `>Cars<` doesn't match.
  const carSource =
    '<DataSources><AxFormDataSource><Name>Cars</Name><Table>Car</Table></AxFormDataSource></DataSources>'
  const cases: [type: string, xml: string, expected: string[] | undefined, name?: string][] = [
    ['AxMenuItemDisplay', '<Object>Ca|r</Object>', ['AxForm/Car:2 Car']],
    ['AxMenuItemAction', '<Object>|Car</Object><ObjectType>Class</ObjectType>', ['AxClass/Car:2 Car']],
    ['AxMenuItemOutput', '<Object>Car|</Object><ObjectType>SSRSReport</ObjectType>', ['AxReport/Car:2 Car']],
    ['AxForm', control('<MenuItemName>C|ar</MenuItemName>'), ['AxMenuItemDisplay/Car:2 Car']],
    [
      'AxForm',
      control('<MenuItemName>C|ar</MenuItemName><MenuItemType>Action</MenuItemType>'),
      ['AxMenuItemAction/Car:2 Car'],
    ],
    ['AxTable', '<FormRef>C|ar</FormRef>', ['AxMenuItemDisplay/Car:2 Car']],
    [
      'AxTableExtension',
      '<PropertyModifications><AxPropertyModification><Name>FormRef</Name><Value>C|ar</Value></AxPropertyModification></PropertyModifications>',
      ['AxMenuItemDisplay/Car:2 Car'],
      'Car.Fleet',
    ],
    ['AxView', '<Query>C|ar</Query>', ['AxQuery/Car:2 Car']],
    [
      'AxService',
      '<Class>Car_Extension</Class><ServiceOperations><AxServiceOperation><Method>ha|lf</Method></AxServiceOperation></ServiceOperations>',
      ['AxClass/Car_Extension:10 half'],
    ],
    ['AxForm', carSource.replace('>Car<', '>C|ar<'), ['AxTable/Car:2 Car']],
    [
      'AxSecurityDuty',
      '<Privileges><AxSecurityPrivilegeReference><Name>C|ar</Name></AxSecurityPrivilegeReference></Privileges>',
      ['AxSecurityPrivilege/Car:2 Car'],
    ],
    ['AxTableExtension', '', ['AxTable/Car:2 Car'], 'C|ar.Fleet'],
    // The fields of the table itself, of an unsaved one too
    [
      'AxTable',
      '<Indexes><AxTableIndex><Fields><AxTableIndexField><DataField>Ra|te[2]</DataField></AxTableIndexField></Fields></AxTableIndex></Indexes>',
      ['AxTable/Car:6 Rate'],
    ],
    [
      'AxTable',
      '<TitleField1>Pri|ce</TitleField1>\n<Fields><AxTableField><Name>Price</Name></AxTableField></Fields>',
      ['New:4 Price'],
      'New',
    ],
    [
      'AxTable',
      '<Relations><AxTableRelation><RelatedTable>Vehicle</RelatedTable><Constraints><AxTableRelationConstraint><RelatedField>Ra|te</RelatedField></AxTableRelationConstraint></Constraints></AxTableRelation></Relations>',
      ['AxTable/Vehicle:4 Rate'],
    ],
    ['AxTable', '<PrimaryIndex>Rate|Idx</PrimaryIndex>', ['AxTable/Car:9 RateIdx']],
    ['AxTable', '<PrimaryIndex>Ra|te</PrimaryIndex>', []],
    // A form names its data sources, controls and their fields
    [
      'AxForm',
      carSource.replace(
        '</Table>',
        '</Table><Fields><AxFormDataSourceField><DataField>Ra|te</DataField></AxFormDataSourceField></Fields>',
      ),
      ['AxTable/Car:6 Rate'],
    ],
    [
      'AxForm',
      carSource + control('<DataField>Ra|te</DataField><DataSource>Cars</DataSource>'),
      ['AxTable/Car:6 Rate'],
    ],
    [
      'AxForm',
      carSource +
        control(
          '<DataSource>Other</DataSource><FilterDataSource>Cars</FilterDataSource><FilterField>Ra|te</FilterField>',
        ),
      ['AxTable/Car:6 Rate'],
    ],
    [
      'AxForm',
      carSource + control('<GroupBy>Ra|te</GroupBy><DataSource>Cars</DataSource>'),
      ['AxTable/Car:6 Rate'],
    ],
    [
      'AxForm',
      `${carSource}\n${control(`<Controls>${control('').replace('New', 'Rate')}</Controls><GroupBy>Ra|te</GroupBy><DataSource>Cars</DataSource>`)}`,
      ['New:4 Rate'],
    ],
    [
      'AxForm',
      `${carSource}\n${control('').replace('New', 'Rate')}${control('<GroupBy>Ra|te</GroupBy><DataSource>Cars</DataSource>')}`,
      ['AxTable/Car:6 Rate'],
    ],
    [
      'AxForm',
      carSource + control('<DataMethod>ra|te</DataMethod><DataSource>Cars</DataSource>'),
      ['AxTable/Car:3 rate'],
    ],
    [
      'AxForm',
      carSource + control('<DataGroup>Over|view</DataGroup><DataSource>Cars</DataSource>'),
      ['AxTable/Car:4 Overview'],
    ],
    ['AxForm', control('<DataMethod>Car_Extension.ha|lf</DataMethod>'), ['AxClass/Car_Extension:10 half']],
    ['AxForm', `${carSource}\n${control('<DataSource>Ca|rs</DataSource>')}`, ['New:3 Cars']],
    ['AxFormExtension', control('<DataSource>Ca|rs</DataSource>'), ['AxForm/Car:4 Cars'], 'Car.Fleet'],
    [
      'AxFormExtension',
      '<Controls><AxFormExtensionControl><Parent>Gr|id</Parent></AxFormExtensionControl></Controls>',
      ['AxForm/Car:7 Grid'],
      'Car.Fleet',
    ],
    [
      'AxFormExtension',
      `<ControlModifications><AxExtensionModification><PropertyModifications><AxPropertyModification><Name>GroupBy</Name><Value>Wid|th</Value></AxPropertyModification></PropertyModifications></AxExtensionModification></ControlModifications>\n${control('').replace('New', 'Width')}`,
      ['New:4 Width'],
      'Car.Fleet',
    ],
    ['AxForm', control('').replace('New', 'Ne|w'), ['New:3 New']],
    ['AxForm', '<Label>@Fleet:C|ar</Label>', []],
    ['AxForm', '<Label>C|ar</Label>', undefined],
    ['AxReport', '<Query>SELECT * FROM C|ar</Query>', undefined],
  ]
  // All cases are compared at once, so one failure doesn't hide the others, and the type, XML and
  // name in each row tell which case differs.
  expect(cases.map(([type, xml, , name]) => [type, xml, define(type, xml, name), name])).toEqual(
    cases.map(([type, xml, expected, name]) => [type, xml, expected, name]),
  )
})
