/*
 * Exercises the form builders from params to written XML. Most tests parse the generated XML again
 * and look at the design extracted from it, so they cover the writer as well as the model. A small
 * fixed set of types stands in for real metadata, and the last table lists params that must be
 * refused.
 */
import { extractFormStructure, type FormStructureNode } from '@tarn-forge/xml-metadata/form-structure'
import { parseXml } from '@tarn-forge/xml-metadata/object-tree'
import { expect, test } from 'vitest'
import type { GeneratedFile } from '../generators'
import type { Builder, DataType, ResolvedTypes } from './builder'
import { buildForm } from './form-builder'
import { buildDetailsForm, buildDialog, buildListPage } from './form-family-builders'
import type { Params } from './params'

/**
 * Serves both as the EDTs and as the fields of SalesTable. The two enums differ on purpose: NoYes
 * leads to a check box, any other enum here to a combo box.
 */
const DATA_TYPES: Record<string, DataType> = {
  Due: { baseType: 'date' },
  Count: { baseType: 'int' },
  Open: { baseType: 'enum', enumType: 'NoYes' },
  Status: { baseType: 'enum', enumType: 'SalesStatus' },
}
/**
 * A name or table that isn't listed resolves to undefined, which lets the tests reach the
 * fallbacks of the builders.
 */
const TYPES: ResolvedTypes = {
  edt: (name) => DATA_TYPES[name],
  field: (table, name) => (table === 'SalesTable' ? DATA_TYPES[name] : undefined),
  dataSourceFields: (table) => (table === 'SalesTable' ? ['Due', 'RecId'] : undefined),
  reportDesign: () => undefined,
}
const SALES = { name: 'Sales', table: 'SalesTable' }

/**
 * Reads only the first file, so it relies on the form coming before its menu item and controller.
 */
const designOf = ([file]: GeneratedFile[]) => extractFormStructure(parseXml(file!.xml))!
/**
 * Writes the control tree as names separated by spaces, with children in parentheses, as in
 * "Buttons(OKButton CancelButton)". Order and nesting are thus compared in one string.
 */
const outline = ({ children }: FormStructureNode): string =>
  children.map((child) => child.name + (child.children.length > 0 ? `(${outline(child)})` : '')).join(' ')

// The rows pass no data sources, so each scaffold must also work without them. Switching off
// quickFilter removes the filter group from a list page but not from a simple list. The details
// row shows how the tab name D becomes the prefix of DPage, DHeader, DGeneral and DGridPage.
test.each<[string, Params, string]>([
  ['dialog', {}, 'DialogContent Buttons(OKButton CancelButton)'],
  ['dialog', { grid: true, buttonSet: 'yesNo' }, 'DialogContent(Grid) Buttons(YesButton NoButton)'],
  ['listPage', { quickFilter: false }, 'ActionPane Grid'],
  ['simpleList', { quickFilter: false }, 'ActionPane CustomFilterGroup(QuickFilterControl) Grid'],
  [
    'detailsMaster',
    { detailsTabName: 'D' },
    'ActionPane NavigationList(NavigationListQuickFilterControl Grid) D(DPage(TitleGroup(HeaderTitle) DHeader(DGeneral)) DGridPage(CustomFilterGroup(QuickFilterControl) MainGrid MainGridDefaultAction))',
  ],
  ['lookupForm', {}, 'Grid'],
  [
    'workspace',
    {},
    'ActionPane WorkspaceSections(OverviewSection ListSection(ListTabs(ListPage)) LinkSection)',
  ],
  ['none', {}, ''],
])('the scaffold of %s with %j', (pattern, options, expected) => {
  expect(outline(designOf(buildForm({ name: 'F', pattern, options }, TYPES)))).toBe(expected)
})

test('the label stands in for caption and menu item label, and the first data source is the primary one', () => {
  const dataSources = [SALES, { name: 'Lines', table: 'SalesLine' }]
  // The empty menuItem asks for a menu item without naming it, so its name must come from the form
  // and its label from the form's label. The ampersand checks that the text survives being escaped
  // and parsed again.
  const params = { name: 'F', label: 'A & B', pattern: 'listPage', dataSources, menuItem: {} }
  const files = buildForm({ ...params, classDeclaration: ' extends Base ' }, TYPES)
  expect(designOf(files).properties).toEqual({
    Caption: 'A & B',
    DataSource: 'Sales',
    Pattern: 'ListPage',
    PatternVersion: 'UX7 1.0',
    Style: 'ListPage',
    TitleDataSource: 'Sales',
  })
  // The spaces around " extends Base " were in the params, yet exactly one remains before
  // "extends" and none before the line break.
  expect(files[0]?.declaration).toBe('\n[Form]\npublic class F extends Base\n{\n}\n')
  expect(parseXml(files[1]!.xml).AxMenuItemDisplay).toMatchObject({ Name: 'F', Label: 'A & B', Object: 'F' })
})

test('a column has the control type of its field', () => {
  // Unknown has no entry in DATA_TYPES and must end up as a String control instead of failing.
  const gridFields = ['Due', 'Count', 'Open', 'Status', 'Unknown']
  // The grid is the third child, after the action pane and the quick filter group that a list page
  // has by default.
  const grid = designOf(buildListPage({ name: 'F', dataSources: [SALES], gridFields }, TYPES)).children[2]!
  expect(grid.children.map(({ properties }) => properties.Type)).toEqual([
    'Date',
    'Integer',
    'CheckBox',
    'ComboBox',
    'String',
  ])
  expect(grid.children[0]?.properties).toMatchObject({ DataSource: 'Sales', DataField: 'Due' })
})

test('the New and Delete boxes of a list page hide the platform buttons', () => {
  const propertiesWith = (actionPane: Params) =>
    designOf(buildListPage({ name: 'F', actionPane }, TYPES)).properties
  expect(propertiesWith({ new: false, delete: true })).toMatchObject({ ShowNewButton: 'No' })
  // A ticked box leaves the property out altogether; it doesn't write "Yes".
  expect(propertiesWith({ new: true, delete: true })).not.toHaveProperty('ShowNewButton')
})

test('a dialog has a control per complete field, and its controller comes last', () => {
  // B has no EDT and is skipped. C has no label, so its name is used.
  const fields = [{ name: 'A', edt: 'Status' }, { name: 'B' }, { name: 'C', edt: 'Open' }]
  const files = buildDialog(
    { name: 'F', fields, menuItem: { name: 'M' }, controller: { name: 'Run' } },
    TYPES,
  )
  expect(files.map(({ fileName }) => fileName)).toEqual(['F.xml', 'M.xml', 'Run.xml'])
  expect(designOf(files).children[0]?.children.map(({ properties }) => properties)).toMatchObject([
    { Name: 'A', Type: 'ComboBox', ExtendedDataType: 'Status', EnumType: 'SalesStatus' },
    { Name: 'C', Type: 'CheckBox', Label: 'C' },
  ])
})

test('detail sections are fast tabs, with a grid if their table is a data source', () => {
  // The lower-case table must still match the SalesTable of the Sales data source, which gives S a
  // grid. No data source has the table Other, so Notes gets a page without one.
  const detailSections = [
    { name: 'S', table: 'salestable' },
    { name: 'Notes', table: 'Other' },
  ]
  const params = { name: 'F', dataSources: [SALES], gridFields: ['Due'], detailSections }
  // The third child is the tab, after the action pane and the navigation list. Its pages are the
  // details first and the grid second.
  const [details, grid] = designOf(buildDetailsForm(params, TYPES)).children[2]!.children
  expect(outline(details!)).toMatch(/DetailsTabHeader\(DetailsTabGeneral S\(SGrid\) Notes\)$/)
  // Columns of the main grid carry its name as a prefix, because the grid in the navigation list
  // has a column for the same field.
  expect(outline(grid!)).toBe(
    'CustomFilterGroup(QuickFilterControl) MainGrid(MainGrid_Due) MainGridDefaultAction',
  )
})

test.each([
  ['lookupForm', { Pattern: 'LookupGridOnly', PatternVersion: '1.1', Style: 'Lookup', WindowType: 'Popup' }],
  ['workspace', { Pattern: 'WorkspaceOperational', PatternVersion: '1.1', Style: 'Workspace' }],
])('%s has the name, version and style of the platform', (pattern, expected) =>
  expect(designOf(buildForm({ name: 'F', pattern }, TYPES)).properties).toMatchObject(expected),
)

test('a data source lists the fields of its table', () => {
  const [form] = buildForm({ name: 'F', pattern: 'none', dataSources: [SALES] }, TYPES)
  // Searches the XML text itself, since the outline covers controls and not data sources. The
  // match also fixes the order of the fields.
  expect(form!.xml.match(/<DataField>\w+/g)).toEqual(['<DataField>Due', '<DataField>RecId'])
})

// Each message is a part of the expected error. The rows show that pattern keys are
// case-sensitive, so "ListPage" is refused, while the names of data sources and controls collide
// even if only their case differs.
test.each<[string, Builder, Params]>([
  ['invalid pattern "ListPage"', buildForm, { pattern: 'ListPage' }],
  ['unknown params.options key "grids"', buildForm, { options: { grids: true } }],
  ['invalid buttonSet "ok"', buildDialog, { options: { buttonSet: 'ok' } }],
  ['must be an array of { name, table }', buildListPage, { dataSources: null }],
  [
    'data source #1 needs BOTH a name and a table (got name=A, table=undefined)',
    buildListPage,
    { dataSources: [{ name: 'A' }] },
  ],
  [
    'duplicate data source name "sales"',
    buildListPage,
    { dataSources: [SALES, { name: 'sales', table: 'T' }] },
  ],
  ['at least one detail section', buildDetailsForm, { detailSections: [{ table: 'T' }] }],
  [
    'two controls named "details"',
    buildDetailsForm,
    { options: { detailsTabName: 'Details' }, detailSections: [{ name: 'details' }] },
  ],
  ['two controls named "Buttons"', buildDialog, { fields: [{ name: 'Buttons', edt: 'Name' }] }],
])('refuses with: %s', (message, build, params) => {
  // The params are spread over a valid name, so a row needs only the entries that cause its error.
  expect(() => build({ name: 'F', ...params }, TYPES)).toThrow(message)
})
