/*
 * Runs the wizard builders from `BUILDERS` against a small fixed set of existing types, then tests
 * the merge of a menu item into an existing menu. The first table lists parameters that must be
 * refused, the second the XML that accepted parameters must produce. The merge works on a whole
 * menu text instead, which the helpers near the end assemble line by line, so that a change
 * anywhere outside the new entry shows up.
 */
import type { WizardId } from '@tarn-forge/common/wizards'
import { withoutLayout } from '@tarn-forge/testing/without-layout'
import { expect, test } from 'vitest'
import type { ResolvedTypes } from './builder'
import { mergeMenuItemIntoMenu } from './menu-builder'
import type { Params } from './params'
import { BUILDERS } from './registry'

/**
 * "Qty" is an EDT over a real, "Paint" an EDT over the enum "Color", and "Color" is the enum
 * itself, found by the same lookup. Any other element counts as not found, except the design of
 * the report "Sales".
 */
const types: ResolvedTypes = {
  edt: (name) => {
    const paint = { baseType: 'enum', enumType: 'Color' }
    return { Qty: { baseType: 'real' }, Paint: paint, Color: { ...paint, isEnum: true as const } }[name]
  },
  field: () => undefined,
  dataSourceFields: () => undefined,
  reportDesign: (report) => (report === 'Sales' ? 'Report' : undefined),
}
/**
 * The parameters come after the default name, so a case can replace it, for example with a blank
 * one.
 */
const build = (wizardId: WizardId, params: Params) => BUILDERS[wizardId]({ name: 'X', ...params }, types)

// Each message is only a part of the full error. Paths such as `params.methods[1]` count from 0
// and include entries that aren't objects, whereas "element #2" counts from 1. System field names
// are matched without regard to case, but values such as "main", "Display" and "read" are refused
// for their case. The key "constructor" exists on every object through its prototype, so it must
// not pass as a known one.
test.each<[WizardId, Params, string]>([
  ['table', { fields: [{ name: 'RECID', type: 'int64' }] }, 'every table already has a field "RecId"'],
  [
    'table',
    { fields: [{ name: 'createdBy', type: 'string' }] },
    '"CreatedBy" is a system field, which a table has if its property CreatedBy is Yes',
  ],
  ['class', { name: ' ' }, 'classBuilder: params.name is required'],
  [
    'class',
    { Name: 'X', other: 1 },
    'unknown params key "Name" — did you mean "name"? (valid keys: name, methods, flavor, attribute)',
  ],
  [
    'class',
    { methods: ['text', { sorce: '' }] },
    'unknown params.methods[1] key "sorce" — did you mean "source"?',
  ],
  ['edt', { co: 1 }, 'did you mean "configurationKey"?'],
  ['table', { relations: [] }, 'params key "relations" is not supported — relations are added'],
  ['table', { constructor: 1 }, 'unknown params key "constructor"'],
  ['table', { fields: [1, { newEdt: { size: 1 } }] }, 'unknown params.fields[1].newEdt key "size"'],
  ['table', { tableGroup: 'main' }, 'invalid TableGroup "main"'],
  [
    'table',
    { fields: [{ name: 'F', type: 'enum', edt: 'New' }] },
    'field "F" has the type enum, but names no',
  ],
  ['table', { fields: [{ name: 'F', newEdt: { name: 'E', baseType: 'enum' } }] }, 'names no enum'],
  ['edt', { baseType: 'enum' }, 'needs extraProperties.EnumType'],
  ['edt', { extends: 'Color' }, '"Color" is an enum'],
  ['enum', {}, 'must contain at least one element'],
  ['enum', { elements: [{ name: 'A' }, { name: ' ' }] }, 'element #2 has an empty name'],
  ['enum', { elements: [{ name: 'A' }], useEnumValue: true }, 'useEnumValue must be false'],
  ['menu', { object: 'O', kind: 'Display' }, 'params.kind must be one of display, action, output'],
  [
    'menu',
    { object: 'O', kind: 'display', objectType: 'Class' },
    'contradicts the fixed mapping for kind "display" (Form)',
  ],
  [
    'menu',
    { object: 'O', kind: 'display', placement: { mode: 'existing' } },
    'requires params.placement.menu',
  ],
  [
    'query',
    { rootTable: 'T', ranges: [{}], dataSources: [1, []] },
    'joined data source #1 has an empty table',
  ],
  ['query', { rootTable: 'T', ranges: [{ field: 'F' }] }, 'range "F" has an empty value'],
  [
    'security',
    { entryPoints: [{ objectName: 'O', grant: 'read' }] },
    'entry point "O" has an invalid grant "read"',
  ],
  ['security', { duty: {} }, 'duty.name is required'],
])('%s refuses %j', (wizardId, params, message) => {
  expect(() => build(wizardId, params)).toThrow(message)
})

// One excerpt is given per generated file. A type that was looked up wins over the given one: a
// "string" field with the EDT "Qty" becomes a real. An EDT created for one field also types a
// later field, as "E" does for "G". Enum values count only as strings: "7" is kept, but the number
// 9 is ignored and B gets 1. An explicit "0" is reserved and not written, so A, though first, gets
// 1. Repeated names get a number, as in "T1" and "F1".
test.each<[WizardId, Params, ...string[]]>([
  [
    'class',
    { flavor: 'final', attribute: 'A' },
    '[CDATA[\n[A]\nfinal class X\n{\n}\n]]></Declaration><Methods />',
  ],
  ['class', { flavor: 'runnable' }, '<Name>main</Name>'],
  [
    'edt',
    { baseType: 'text', stringSize: 60, extraProperties: { Name: 'Y' } },
    'i:type="AxEdtString"><Name>X</Name>',
  ],
  [
    'enum',
    {
      isExtensible: false,
      elements: [
        { name: 'A', value: '7' },
        { name: 'B', value: 9 },
      ],
    },
    '<Value>7</Value></AxEnumValue><AxEnumValue><Name>B</Name><Value>1</Value>',
  ],
  [
    'enum',
    { elements: [{ name: 'A' }, { name: 'B', value: '0' }] },
    '<Name>A</Name><Value>1</Value></AxEnumValue><AxEnumValue><Name>B</Name></AxEnumValue>',
  ],
  ['edt', { extends: 'Qty', baseType: 'string', stringSize: 10 }, '"AxEdtReal"><Name>X</Name><Extends>Qty'],
  ['edt', { extends: 'Paint' }, '<TableReferences /><EnumType>Color</EnumType></AxEdt>'],
  [
    'table',
    { saveDataPerCompany: true, tableGroup: 'Main' },
    '<TableGroup>Main</TableGroup><DeleteActions />',
  ],
  ['table', { fields: [{ name: 'F', type: 'string', edt: 'Qty' }] }, '"AxTableFieldReal"'],
  ['table', { fields: [{ name: 'F', type: 'string', edt: 'Paint' }] }, '<EnumType>Color</EnumType>'],
  [
    'table',
    { fields: [{ name: 'F', type: 'string', edt: 'Color' }] },
    '"AxTableFieldEnum"><Name>F</Name><EnumType>Color</EnumType>',
  ],
  ['table', { fields: [{ name: 'F' }] }, '<StringSize>10</StringSize>'],
  ['table', { primaryIndex: { fields: ['F'] } }, '<PrimaryIndex>XIdx</PrimaryIndex>'],
  [
    'table',
    {
      fields: [
        { name: 'F', newEdt: { name: 'E', baseType: 'boolean' } },
        { name: 'G', edt: 'E' },
      ],
    },
    '<Name>G</Name><ExtendedDataType>E</ExtendedDataType><EnumType>NoYes</EnumType>',
    '<TableReferences /><EnumType>NoYes</EnumType>',
  ],
  ['menu', { object: 'O', kind: 'display' }, '<Object>O</Object></AxMenuItemDisplay>'],
  ['menu', { object: 'Sales', kind: 'output' }, '<ReportDesign>Report</ReportDesign></AxMenuItemOutput>'],
  [
    'menu',
    { object: 'O', kind: 'action', placement: { mode: 'new', menuName: 'M' } },
    '<ObjectType>Class</ObjectType>',
    '<MenuItemName>X</MenuItemName><MenuItemType>Action</MenuItemType>',
  ],
  [
    'query',
    {
      rootTable: 'T',
      rootDataSourceName: 'R',
      dataSources: [{ table: 'J', relation: { field: 'A', relatedField: 'B' } }],
    },
    '<Name>A</Name><Field>A</Field><JoinDataSource>R</JoinDataSource><RelatedField>B</RelatedField>',
  ],
  [
    'query',
    { rootTable: 'T', dataSources: [{ table: 'T' }, { table: 'J', joinMode: 'ExistsJoin' }] },
    '<Name>T1</Name><DynamicFields>Yes</DynamicFields><Table>T</Table>',
  ],
  [
    'query',
    { rootTable: 'T', ranges: ['1', '2'].map((value) => ({ field: 'F', value })) },
    '<Name>F1</Name><Field>F</Field><Value>2</Value>',
  ],
  [
    'security',
    { entryPoints: [{ objectName: 'O', grant: 'Create' }] },
    '<Grant><Create>Allow</Create><Read>Allow</Read><Update>Allow</Update></Grant>',
  ],
])('%s builds %j', (wizardId, params, ...excerpts) => {
  // Comparing whole arrays also checks the number and order of the files: a table with a new EDT
  // must give exactly two.
  expect(build(wizardId, params).map(({ xml }) => withoutLayout(xml))).toEqual(
    excerpts.map((text) => expect.stringContaining(text)),
  )
})

/**
 * Gives the lines of one menu entry. The type attribute is on a line of its own, and children are
 * indented one tab deeper than the entry.
 */
const entry = (type: string, indent: string, ...children: string[]) =>
  [
    '<AxMenuElement xmlns=""',
    `\ti:type="AxMenuElement${type}">`,
    ...children.map((line) => `\t${line}`),
    '</AxMenuElement>',
  ].map((line) => indent + line)
const item = (name: string) =>
  entry('MenuItem', '\t', `<Name>${name}</Name>`, `<MenuItemName>${name}</MenuItemName>`)
/**
 * The byte order mark, the CR LF line breaks and the tabs are there to be preserved by a merge.
 * Indents add up: an item has one tab of its own, one as a child of the submenu and two from the
 * submenu, so it starts at four. Without items the list is a self-closing element, which a merge
 * has to open.
 */
const menuWith = (...items: string[]) =>
  [
    '\uFEFF<?xml version="1.0" encoding="utf-8"?>',
    '<AxMenu xmlns:i="http://www.w3.org/2001/XMLSchema-instance" xmlns="Microsoft.Dynamics.AX.Metadata.V1">',
    '\t<Name>Fleet</Name>',
    '\t<Elements>',
    ...entry(
      'SubMenu',
      '\t\t',
      '<Name>Setup</Name>',
      ...(items.length > 0 ? ['<Elements>', ...items.flatMap(item), '</Elements>'] : ['<Elements />']),
    ),
    '\t</Elements>',
    '</AxMenu>',
  ].join('\r\n')

// Each row wraps its list once more, because `test.each` spreads a row into arguments. The slashes
// and spaces around "Setup" must not matter. The result is compared as an exact string with a menu
// built with the entry from the start.
test.each([[[]], [['Cars']]])('a merge into a submenu with %j adds only the entry', (items: string[]) => {
  expect(mergeMenuItemIntoMenu(menuWith(...items), 'Trips', '/ Setup /')).toBe(menuWith(...items, 'Trips'))
})

// Item names are compared without regard to case, so "CARS" blocks "Cars", but the submenu path is
// case-sensitive. The last text is an unclosed element and not a readable menu.
test.each([
  [menuWith('CARS'), 'Setup', 'menu item "Cars" is already present in menu "Fleet" (submenu "Setup")'],
  [menuWith(), 'setup', 'submenu "setup" not found'],
  ['<AxMenu>', '', 'read as "Unknown"'],
])('a merge is refused, case %#', (text, path, message) => {
  expect(() => mergeMenuItemIntoMenu(text, 'Cars', path)).toThrow(message)
})
