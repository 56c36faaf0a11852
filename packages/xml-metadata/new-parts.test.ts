/*
 * Feeds small XML documents to `listNewParts` and compares the fields and references that come
 * back. With null as the current text everything counts as new, so most cases need just one
 * document; the first test also passes a stored one to get a difference.
 */
import { expect, test } from 'vitest'
import { listNewParts } from './new-parts'

const field = (name: string, edt: string) =>
  `<AxTableField><Name>${name}</Name><ExtendedDataType>${edt}</ExtendedDataType></AxTableField>`

test('only what was added is listed, with the types of the elements that it names', () => {
  const table = (...fields: string[]) =>
    `<AxTableExtension><Name>Cust.Fleet</Name><Fields>${fields.join('')}</Fields></AxTableExtension>`
  const stored = table(field('Id', 'CustId'))
  // `Cust` comes from the part of the name before the dot, its type from the root tag without
  // `Extension`.
  expect(listNewParts(null, stored)).toEqual({
    fields: ['Id'],
    references: [
      { name: 'Cust', types: ['AxTable'] },
      { name: 'CustId', types: ['AxEdt'] },
    ],
  })
  // `ID` and `custid` differ from the stored names only in letter case, so they count as known.
  expect(listNewParts(stored, table(field('ID', 'custid'), field('Paid', 'PaidDate')))).toEqual({
    fields: ['Paid'],
    references: [{ name: 'PaidDate', types: ['AxEdt'] }],
  })
})

// The line with `extends C` yields nothing because only blanks and modifiers may precede `class`,
// not slashes.
test.each([
  ['<AxMenuItemAction><Object>Job</Object></AxMenuItemAction>', ['Job']],
  // A table can open a form of a model that is built on its own one.
  ['<AxTable><FormRef>Cars</FormRef><ConfigurationKey>Fleet</ConfigurationKey></AxTable>', []],
  ['<AxEdt><FormHelp>CarLookup</FormHelp><PresenceClass>CarPresence</PresenceClass></AxEdt>', []],
  ['<AxConfigurationKey><ParentKey>Fleet</ParentKey></AxConfigurationKey>', []],
  ['<AxMenu><constructor><Name>A</Name></constructor><constructor>B</constructor></AxMenu>', []],
  [
    '<AxClass><SourceCode><Declaration>/// class A extends C\npublic final class A extends B {}</Declaration></SourceCode></AxClass>',
    ['B'],
  ],
  ['<AxForm><DataSources><S><Name>A</Name><Table>Cust</Table></S></DataSources></AxForm>', ['Cust']],
  [
    `<AxClass><SourceCode><Declaration><![CDATA[
[ExtensionOf(tableStr(Cust))]
final class A_Extension {}]]></Declaration><Methods><Method><Source><![CDATA[
    // classStr(None)
    [DataEventHandler(tableStr(Vend), DataEventType::Inserted)]]]></Source></Method></Methods></SourceCode></AxClass>`,
    ['Cust', 'Vend'],
  ],
])('%s names %j', (xml, names) =>
  expect(listNewParts(null, xml).references.map(({ name }) => name)).toEqual(names),
)

test('attributes tell the types of what they extend or handle', () => {
  const attribute = (text: string) => `<AxClass><Declaration>${text}</Declaration></AxClass>`
  // Table functions give all of `RECORD_TYPES`, so only the first type is compared.
  const typesOf = (text: string) =>
    listNewParts(null, attribute(text)).references.map(({ types }) => types?.[0])
  expect(typesOf('[ExtensionOf(tableStr(Cust))]')).toEqual(['AxTable'])
  expect(typesOf('[ExtensionOf(formDataSourceStr(Cust, Cust))]')).toEqual(['AxForm'])
  expect(typesOf('[SubscribesTo(classStr(Cust), delegateStr(Cust, posted))]')).toEqual(['AxClass'])
})

test('blank lines take linear time', () => {
  // The patterns begin with `[ \t]*`, which stops at a line break; `\s*` would rescan the
  // remaining blank lines from each line start.
  const xml = `<AxClass><Declaration>${'\n'.repeat(1_000_000)}class A extends B {}</Declaration></AxClass>`
  expect(listNewParts(null, xml).references).toEqual([{ name: 'B', types: ['AxClass'] }])
})
