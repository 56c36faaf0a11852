/*
 * Builds a small metadata root from XML strings, indexes it and checks which elements
 * findMemberUses reports for a single field, data source, control or enum value. The helpers write
 * the XML, FILES merges their results into one root, and each row of the first test queries that
 * same root, so an element added for one row can change what another expects. The second test
 * leaves the results unchecked and measures only how long a search takes over text made to provoke
 * repeated matching.
 */
import { tempFolder } from '@tarn-forge/testing/temp-folder'
import { expect, test } from 'vitest'
import { indexFolderTiered } from './indexing'
import { findMemberUses } from './member-uses'
import type { MemberKind } from './rows'
import { openIndex } from './store'

/**
 * Returns an object with one path and its content, so calls can be spread into one folder. A
 * second element with the same type and name would replace the first.
 */
const element = (type: string, name: string, content: string) => ({
  [`Fleet/Fleet/${type}/${name}.xml`]: `<${type}>\n<Name>${name}</Name>\n${content}\n</${type}>`,
})
/**
 * Methods are named by position, so "Query m0 m1" in an expected list means the first and second
 * source passed here. CDATA lets a source contain quotes and angle brackets unescaped.
 */
const code = (...sources: string[]) =>
  `<SourceCode><Methods>${sources
    .map((source, index) => `<Method><Name>m${index}</Name><Source><![CDATA[${source}]]></Source></Method>`)
    .join('')}</Methods></SourceCode>`
/**
 * Table and field must match within the same relation. Trip relates to Car by Plate and counts,
 * while Ticket names Car with Id and Bus with Plate, and doesn't.
 */
const relation = (table: string, field: string) =>
  `<AxTableRelation><RelatedTable>${table}</RelatedTable><RelatedField>${field}</RelatedField></AxTableRelation>`
const form = (name: string, table: string, field: string, ...sources: string[]) =>
  element(
    'AxForm',
    name,
    `${code(...sources)}<DataSources><AxFormDataSource><Name>Main</Name><Table>${table}</Table>
    <Fields><AxFormDataSourceField><DataField>${field}</DataField></AxFormDataSourceField></Fields></AxFormDataSource></DataSources>`,
  )

/**
 * Uses stand beside near misses. Van extends Car, so "Van::find(1).Plate" is a use of Car.Plate.
 * In Other, "bus.Plate" belongs to another table, "car.Plate" is inside a string and "car.plate()"
 * is a method call.
 */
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
  ...element('AxReport', 'Plates', '<Alias>Car.1.Plate:LABEL(NoYes)</Alias>'),
  ...element('AxReport', 'Seats', '<Alias>Car.1.Seats</Alias><Alias>Bus.1.Plate</Alias>'),
  ...element('AxClass', 'Names', code('fieldNum(Car, Plate);')),
  ...element(
    'AxClass',
    'Query',
    code(
      'Car c; select firstonly Plate from c where c.Id == 1;',
      'Car c; insert_recordset c (Id, Plate) select Id, Seats from bus;',
    ),
  ),
  ...element('AxClass', 'Other', code('Car car; Bus bus; bus.Plate = "car.Plate"; car.plate();')),
  ...form(
    'Cars',
    'Car',
    'Plate',
    'void init() { Main_ds.research(); }',
    'int a() { return Main.Id; }',
    'Car main; main.Id;',
  ),
  ...element(
    'AxForm',
    'Counts',
    '<DataSources><AxFormDataSource><Name>Main</Name><Table>Car</Table><CounterField>Plate</CounterField></AxFormDataSource></DataSources>',
  ),
  ...form('Buses', 'Bus', 'Plate', 'void init() { Main_ds.research(); }'),
  ...element('AxClass', 'Cars_Extension', code('formControlStr(Cars, Ok); Main_ds.reread();', 'Main_dso;')),
  ...element('AxClass', 'Handler', code('formDataSourceStr(Cars, Main);')),
  ...element(
    'AxForm',
    'Trips',
    `${code('show(Lines);', 'Ok.enabled(true);', 'trip.Lines.x();', 'int lines; lines++;')}<Design><Controls>
    <AxFormControl><Name>Lines</Name>\n<AllowEdit>No</AllowEdit>\n<AutoDeclaration>Yes</AutoDeclaration></AxFormControl>
    <AxFormControl><Name>Ok</Name><Text>Ok</Text></AxFormControl></Controls></Design>`,
  ),
  ...element('AxClass', 'Clicks', code('formControlStr(Trips, Ok);', 'formControlStr(Cars, Ok);')),
  ...element('AxFormExtension', 'Trips.Rental', '<Parent>Lines</Parent><Label>Ok</Label>'),
  ...element(
    'AxFormExtension',
    'Cars.Rental',
    '<PropertyModifications><AxPropertyModification>\n<Name>TitleDataSource</Name>\n<Value>Main</Value></AxPropertyModification></PropertyModifications>',
  ),
  ...element(
    'AxFormExtension',
    'Cars.Other',
    '<AxFormControlExtensionProperty><Name>text</Name><Type>String</Type><Value>Main</Value></AxFormControlExtensionProperty>',
  ),
  ...element(
    'AxTableExtension',
    'Car.Rental',
    `<FieldModifications><AxExtensionModification><Name>Plate</Name></AxExtensionModification></FieldModifications>`,
  ),
  ...element('AxEnum', 'State', '<EnumValues><AxEnumValue><Name>Open</Name></AxEnumValue></EnumValues>'),
  ...element('AxClass', 'States', code('return State::Open;', 'OtherState::Open; State::OpenOnly;')),
}

// The owner "car" and the control "lines" differ in case from the files, because names match
// regardless of case. Cars lacks m2 because its local variable "main" hides the data source's
// record.
test.each<[MemberKind, string, string, string[]]>([
  [
    'field',
    'car',
    'Plate',
    ['Car m0', 'Car.Rental', 'Cars', 'Counts', 'Names m0', 'Plates', 'Query m0 m1', 'Reader m1 m2', 'Trip'],
  ],
  // The table's relations to itself don't count.
  ['field', 'Truck', 'Load', []],
  ['dataSource', 'Cars', 'Main', ['Cars m0 m1', 'Cars.Rental', 'Cars_Extension m0', 'Handler m0']],
  ['control', 'Trips', 'lines', ['Trips m0', 'Trips.Rental']],
  // Without AutoDeclaration, a control has no variable.
  ['control', 'Trips', 'Ok', ['Clicks m0']],
  ['enumValue', 'State', 'Open', ['States m0']],
])('finds what uses the %s %s.%s', async (kind, owner, name, expected) => {
  const index = openIndex()
  // The search reads the candidate files again from disk, so the folder must still exist when
  // findMemberUses runs.
  await indexFolderTiered(index, tempFolder(FILES))
  const uses = findMemberUses(index, kind, owner, name)
  // Sorting makes the result independent of the order in which files are searched. An element that
  // uses the member outside code has no methods, and trim removes the space left after its name.
  expect(uses.map(({ name, methods }) => `${name} ${methods.join(' ')}`.trim()).sort()).toEqual(expected)
})

test('text that almost has a use many times does not take long', async () => {
  const many = (text: string) => text.repeat(20_000)
  const index = openIndex()
  // Each repeated text starts a pattern of fieldReader without completing it. The semicolons
  // matter: without them, the "car" of a later part would complete "select Plate" and end the
  // search early.
  const method = `Car car; ${many('select Plate ')}; ${many('Car::a() ')}; ${many('update_recordset car ')}; ${many('insert_recordset car (')}; ${many('\\"')}`
  await indexFolderTiered(
    index,
    tempFolder({
      ...element('AxTable', 'Car', '<Fields><AxTableField><Name>Plate</Name></AxTableField></Fields>'),
      ...element('AxClass', 'Odd', code(method)),
      ...element(
        'AxTable',
        'Trip',
        `${many('<AxTableRelation>')}<RelatedTable>Car</RelatedTable><RelatedField>Plat</RelatedField>`,
      ),
    }),
  )
  // Started after indexing, so that only the search counts.
  const started = performance.now()
  findMemberUses(index, 'field', 'Car', 'Plate')
  // collectUses checks its limit of 1000 ms only between files, so one slow pattern could still
  // exceed this bound.
  expect(performance.now() - started).toBeLessThan(2000)
})
