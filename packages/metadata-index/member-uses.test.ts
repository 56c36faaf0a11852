import { tempFolder } from '@tarn-forge/testing/temp-folder'
import { expect, test } from 'vitest'
import { indexFolderTiered } from './indexing'
import { findDataSourceUses, findFieldUses } from './member-uses'
import { openIndex } from './store'

const element = (type: string, name: string, content: string) => ({
  [`Fleet/Fleet/${type}/${name}.xml`]: `<${type}>\n<Name>${name}</Name>\n${content}\n</${type}>`,
})
const code = (...sources: string[]) =>
  `<SourceCode><Methods>${sources
    .map((source, index) => `<Method><Name>m${index}</Name><Source><![CDATA[${source}]]></Source></Method>`)
    .join('')}</Methods></SourceCode>`
const relation = (table: string, field: string) =>
  `<AxTableRelation><RelatedTable>${table}</RelatedTable><RelatedField>${field}</RelatedField></AxTableRelation>`
const form = (name: string, table: string, field: string, ...sources: string[]) =>
  element(
    'AxForm',
    name,
    `${code(...sources)}<DataSources><AxFormDataSource><Name>Main</Name><Table>${table}</Table>
    <Fields><AxFormDataSourceField><DataField>${field}</DataField></AxFormDataSourceField></Fields></AxFormDataSource></DataSources>`,
  )

const FILES = {
  ...element('AxTable', 'Car', code('str title() { return this.Plate; }')),
  ...element('AxTable', 'Truck', relation('Truck', 'Load')),
  ...element('AxTable', 'Trip', relation('Car', 'Plate') + relation('Bus', 'Id')),
  ...element('AxTable', 'Ticket', relation('Car', 'Id') + relation('Bus', 'Plate')),
  ...element('AxTable', 'Van', `<Extends>Car</Extends>${code('')}`),
  ...element('AxTable', 'Bus', code('str title(Car _car) { return this.Plate; }')),
  ...element(
    'AxClass',
    'Reader',
    code('Car car; // car.Plate', 'Car car; info(car.PLATE);', 'Van::find(1).Plate;'),
  ),
  ...element('AxClass', 'Names', code('fieldNum(Car, Plate);')),
  ...element('AxClass', 'Query', code('Car c; select firstonly Plate from c where c.Id == 1;')),
  ...element('AxClass', 'Other', code('Car car; Bus bus; bus.Plate = "car.Plate"; car.plate();')),
  ...form(
    'Cars',
    'Car',
    'Plate',
    'void init() { Main_ds.research(); }',
    'int a() { return Main.Id; }',
    'Car main; main.Id;',
  ),
  ...form('Buses', 'Bus', 'Plate', 'void init() { Main_ds.research(); }'),
  ...element('AxClass', 'Cars_Extension', code('formControlStr(Cars, Ok); Main_ds.reread();', 'Main_dso;')),
  ...element('AxClass', 'Handler', code('formDataSourceStr(Cars, Main);')),
}

async function openFleet() {
  const index = openIndex()
  await indexFolderTiered(index, tempFolder(FILES))
  return index
}
const described = (uses: ReturnType<typeof findFieldUses>) =>
  uses.map(({ name, methods }) => `${name} ${methods.join(' ')}`.trim()).sort()

test("a field's uses are bindings, and code that reads it from a buffer of its table", async () =>
  expect(described(findFieldUses(await openFleet(), 'car', 'Plate'))).toEqual([
    'Car m0',
    'Cars',
    'Names m0',
    'Query m0',
    'Reader m1 m2',
    'Trip',
  ]))

test("a table's relations to itself don't count as uses", async () =>
  expect(findFieldUses(await openFleet(), 'Truck', 'Load')).toEqual([]))

test("a data source's uses are in the form and in code that names the form", async () =>
  expect(described(findDataSourceUses(await openFleet(), 'Cars', 'Main'))).toEqual([
    'Cars m0 m1',
    'Cars_Extension m0',
    'Handler m0',
  ]))
