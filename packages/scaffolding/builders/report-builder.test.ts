/*
 * Runs the whole report builder and checks fragments of the generated XML and X++ instead of
 * complete files. The build helper lays a test's parameters over a small valid report, passes
 * stubbed type lookups and returns the contents keyed by file name. The tests cover data sets,
 * enum columns, menu items, escaping, column widths and the messages for refused input.
 */
import { expect, test } from 'vitest'
import type { ResolvedTypes } from './builder'
import type { Params } from './params'
import { buildReportSuite } from './report-builder'

/**
 * Only the type Qty can be resolved, to a real. The other lookups find nothing, so results depend
 * on the parameters alone.
 */
const TYPES: ResolvedTypes = {
  edt: (name) => (name === 'Qty' ? { baseType: 'real' } : undefined),
  field: () => undefined,
  dataSourceFields: () => undefined,
  reportDesign: () => undefined,
}

function build(params: Params): Record<string, string> {
  // The test's parameters are spread last and replace a default as a whole: passing fields drops
  // the Id column. Menu items are off unless a test asks for them.
  const files = buildReportSuite(
    { name: 'abc', table: 'Tmp', fields: [{ name: 'Id' }], menuItem: false, ...params },
    TYPES,
  )
  return Object.fromEntries(files.map(({ fileName, xml }) => [fileName.replace('.xml', ''), xml]))
}

test('a further data set gets a table, a getter and typed fields, but no columns in the design', () => {
  const files = build({
    dataSets: [{ name: 'Lines', fields: [{ name: 'Qty', edt: 'Qty' }] }],
    menuItem: { name: 'M', label: 'Go' },
  })
  // Object keys keep their insertion order here, so this also pins the order of the files: tables,
  // classes, report, menu items.
  expect(Object.keys(files).join(' ')).toBe('Tmp Lines abcContract abcDP abcController abc M MPreview')
  expect(files.Tmp).toContain('<StringSize>40</StringSize>')
  expect(files.Lines).toContain('i:type="AxTableFieldReal"')
  expect(files.abcDP).toContain('<Name>getLines</Name>')
  expect(files.abcController).toContain('menuItemOutputStr(MPreview)')
  expect(files.MPreview).toContain('<Label>Go (preview)</Label>')
  expect(files.abc).toContain('<DataType>System.Double</DataType>')
  // Only the primary table has columns in the design, so Qty from Lines must not show up.
  expect(files.abc!.match(/=Fields!\w+/g)).toEqual(['=Fields!Id'])
  // Each of the two data sets passes the record id on, hence two matches.
  expect(files.abc!.match(/<Parameter>RecordRecId</g)).toHaveLength(2)
  // The id is derived from the report's name. This fixed value fails if the hash or its formatting
  // changes, which would give the same report another id.
  expect(files.abc).toContain('9eeb65d8-5076-44e4-a577-f2c4b6ede330')
})

test('an enum has a column for its label and one for its name, and label ids can be looked up', () => {
  const { abc = '', MPreview } = build({
    fields: [
      { name: 'Blocked', type: 'boolean', label: '@Fleet:Blocked' },
      { name: 'At', type: 'time' },
    ],
    menuItem: { name: 'M', label: '@Fleet:Cars' },
  })
  expect(MPreview).toContain('<Label>@Fleet:Cars</Label>')
  // Collects the alias, data type and flag of each data set column, leaving out elements that
  // aren't written.
  const columns = [...abc.matchAll(/<AxReportDataSetField>.*?<\/AxReportDataSetField>/gs)].map(([xml]) =>
    [...xml.matchAll(/<(?:Alias|DataType|DisableAutoCreateInDataRegion)>([^<]*)/g)].map(([, text]) => text),
  )
  // A boolean counts as the enum NoYes and gives two columns without a data type. The second is
  // flagged so that new data regions skip it.
  expect(columns).toEqual([
    ['Tmp.1.Blocked:LABEL(NoYes)'],
    ['Tmp.1.Blocked:NAME(NoYes)', 'true'],
    ['Tmp.1.At', 'System.Int32'],
  ])
  // The header row comes before the detail row. The caption At is plain text, so it gives no
  // expression in the header.
  expect(abc.match(/=(Fields|Labels)!@?[\w:]+/g)).toEqual([
    '=Labels!@Fleet:Blocked',
    '=Fields!BlockedLabel',
    '=Fields!At',
  ])
})

test('without menu items the controller names none', () => {
  const files = build({ menuItem: false })
  expect(Object.keys(files).at(-1)).toBe('abc')
  expect(files.abcController).not.toMatch(/preview/i)
})

test('labels are escaped for X++ and twice for the design', () => {
  const files = build({ label: 'a "b" \\', fields: [{ name: 'Id', label: 'R&D' }] })
  expect(files.abcController).toContain('parmDialogCaption("a \\"b\\" \\\\");')
  // The definition is XML stored as text inside XML. R&D is escaped once for the definition and
  // again when the report is written.
  expect(files.abc).toContain('&lt;Value&gt;R&amp;amp;D&lt;/Value&gt;')
})

test.each([
  [1, '7.25in'],
  [3, '2.41667in'],
  [16, '0.45313in'],
])('%i columns are %s wide', (length, width) => {
  const fields = Array.from({ length }, (_, index) => ({ name: `F${index}` }))
  // The 7.25 inches are divided evenly and rounded to five decimals: 7.25 / 16 = 0.453125 becomes
  // 0.45313.
  expect(/TablixColumn&gt;\s+&lt;Width&gt;([^&]+)/.exec(build({ fields }).abc!)?.[1]).toBe(width)
})

test.each<[string, Params]>([
  ['params.table is required', { table: ' ' }],
  ['invalid TableType "tempdb"', { tableType: 'tempdb' }],
  ['invalid pattern "null"', { pattern: null }],
  ['params.fields field #1 must be an object', { fields: [[]] }],
  ['params.fields has the duplicate field "a"', { fields: [{ name: 'A' }, { name: 'a' }] }],
  ['dataSets entry #1 has an empty name', { dataSets: [{}] }],
  ['data set "D" requires at least one field', { dataSets: [{ name: 'D', fields: [] }] }],
  ['duplicate temp-table name "TMP"', { dataSets: [{ name: 'TMP', fields: [{ name: 'A' }] }] }],
])('refuses with: %s', (message, params) => {
  // toThrow with a string looks for it anywhere in the message, so endings such as the list of
  // supported values aren't pinned.
  expect(() => build(params)).toThrow(`reportBuilder: ${message}`)
})
