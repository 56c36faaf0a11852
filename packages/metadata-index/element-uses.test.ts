import { tempFolder } from '@tarn-forge/testing/temp-folder'
import { expect, test } from 'vitest'
import { findElementUses } from './element-uses'
import { indexFolderTiered } from './indexing'
import { openIndex } from './store'

const element = (type: string, name: string, content = '') => ({
  [`Fleet/Fleet/${type}/${name}.xml`]: `<${type}>\n<Name>${name}</Name>\n${content}\n</${type}>`,
})
const code = (declaration: string, ...sources: string[]) =>
  `<SourceCode><Declaration><![CDATA[${declaration}]]></Declaration><Methods>${sources
    .map((source, at) => `<Method><Name>m${at}</Name><Source><![CDATA[${source}]]></Source></Method>`)
    .join('')}</Methods></SourceCode>`
const field = (name: string, properties: string) =>
  `<Fields><AxTableField><Name>${name}</Name>${properties}</AxTableField></Fields>`

const FILES = {
  ...element('AxEnum', 'Status', '<EnumValues><AxEnumValue><Name>Status</Name></AxEnumValue></EnumValues>'),
  ...element('AxTable', 'Trip', field('Status', '<EnumType>Status</EnumType>')),
  ...element('AxTable', 'Other', field('Status', '<ExtendedDataType>Status</ExtendedDataType>')),
  ...element('AxEnumExtension', 'Status.Fleet'),
  ...element(
    'AxClass',
    'Reader',
    code(
      'class Reader { Status status; }',
      'return Status::Open;',
      'trip.Status = status; // Status::Open',
      'enumCnt(Status);',
    ),
  ),
  ...element(
    'AxClass',
    'Sorter',
    code(
      'class Sorter {}',
      'select trip order by Status asc;',
      'info("Status::A" + enum2Str(status) + subStr(status, 1, 2));',
    ),
  ),
  ...element(
    'AxTable',
    'Car',
    code(
      'public class Car extends common {}',
      'static Car find() { Car car; select car; return car; }',
      'void insert() { super(); }',
    ),
  ),
  ...element(
    'AxForm',
    'Cars',
    '<DataSources><AxFormDataSource><Name>Car</Name><Table>car</Table></AxFormDataSource></DataSources>',
  ),
  ...element(
    'AxClass',
    'Van',
    code(
      'class Van extends Car {}',
      'select count(RecId) from Car;',
      'car.drive(); formStr(Car); menuItemDisplayStr(Car);',
    ),
  ),
  ...element('AxMenuItemDisplay', 'Cars', '<Object>Cars</Object>'),
  ...element('AxMenuItemAction', 'Run', '<Object>Cars</Object><ObjectType>Class</ObjectType>'),
  ...element(
    'AxSecurityPrivilege',
    'ReadCars',
    '<DirectAccessPermissions><AxSecurityDataEntityReference><Name>Car</Name></AxSecurityDataEntityReference></DirectAccessPermissions>',
  ),
  ...element('AxClass', 'SlowAttribute', code('class SlowAttribute extends SysAttribute {}')),
  ...element(
    'AxClass',
    'Slug',
    code('[Other("x"), Slow(1)]\nclass Slug {}', '  [Slow]\nvoid run() {}', '[slow, a] = [1, 2]; slow(1);'),
  ),
  ...element('AxClass', 'Approve'),
  ...element('AxWorkflowTask', 'CheckCar', '<StartedEventHandler>Approve</StartedEventHandler>'),
  ...element('AxWorkflowTemplate', 'BuyCar', '<Document>Approve</Document>'),
  ...element('AxQuery', 'AllCars'),
  ...element('AxForm', 'CarList', '<DataSourceQuery>AllCars</DataSourceQuery>'),
  ...element(
    'AxReport',
    'CarReport',
    '<DefaultParameterGroup><ReportParameterBases><AxReportParameterBase><Name>P</Name><AOTQuery>AllCars</AOTQuery></AxReportParameterBase></ReportParameterBases></DefaultParameterGroup>',
  ),
  ...element('AxClass', 'TripDP'),
  ...element('AxTable', 'TripTmp'),
  ...element(
    'AxReport',
    'Trips',
    '<DataSets><AxReportDataSet><Name>Trips</Name><Query>SELECT * FROM TripDP.TripTmp</Query></AxReportDataSet><AxReportDataSet><Name>Cars</Name><Query>SELECT * FROM AllCars</Query></AxReportDataSet></DataSets>',
  ),
  ...element('AxSecurityRole', 'Driver'),
  ...element('AxSecurityPolicy', 'OwnCars', '<RoleName>Driver</RoleName>'),
  ...element('AxClass', 'Lonely', code('public final class Lonely {}', 'this.lonely();')),
}

test.each([
  ['AxEnum', 'status', ['Reader classDeclaration m0 m2', 'Status.Fleet', 'Trip']],
  ['AxTable', 'Car', ['Car m0', 'Cars', 'ReadCars', 'Van classDeclaration m0']],
  ['AxClass', 'SlowAttribute', ['Slug classDeclaration m0']],
  ['AxClass', 'Approve', ['BuyCar', 'CheckCar']],
  ['AxQuery', 'AllCars', ['CarList', 'CarReport', 'Trips']],
  ['AxClass', 'TripDP', ['Trips']],
  ['AxTable', 'TripTmp', ['Trips']],
  ['AxTable', 'Trip', []],
  ['AxSecurityRole', 'Driver', ['OwnCars']],
  ['AxForm', 'Cars', ['Cars']],
  ['AxMenuItemDisplay', 'Car', ['Van m1']],
  ['AxClass', 'Lonely', []],
])('finds what uses the %s %s', async (type, name, expected) => {
  const index = openIndex()
  await indexFolderTiered(index, tempFolder(FILES))
  const uses = findElementUses(index, type, name)
  expect(uses.map(({ name, methods }) => `${name} ${methods.join(' ')}`.trim()).sort()).toEqual(expected)
})
