/*
 * Drives the wizard service through the host's request channels against real files in a temporary
 * metadata folder. The helpers at the top build that folder from small XML fragments, and
 * `startWizards` registers the service on a test host. The tests then send requests and check the
 * answers, the files on disk or both. Each call of `startWizards` makes a folder of its own, so no
 * state passes from one test to the next. Unless `isIndexed` is set, index requests are rejected.
 */
import { readdirSync, readFileSync } from 'node:fs'
import { join } from 'node:path'
import { tempFolder } from '@tarn-forge/testing/temp-folder'
import { withoutLayout } from '@tarn-forge/testing/without-layout'
import { serializeModelDescriptor } from '@tarn-forge/xml-metadata'
import { expect, test, vi } from 'vitest'
import { indexInThread } from '../testing/index-in-thread'
import { testHost } from '../testing/test-host'
import type { WizardCommitResult, WizardPreviewResult } from './channels'
import { startWizardService } from './start'

const descriptor = (name: string, publisher: string) => ({
  // As Visual Studio writes it.
  [`Suite/Descriptor/${name}.xml`]: serializeModelDescriptor({
    name,
    module: 'Suite',
    publisher,
    moduleReferences: [],
  }).replaceAll('\n', '\r\n'),
})
/**
 * The key is a path below the metadata root and the value is the file's text, so the results can
 * be spread into one object. `attributes` follows the tag name directly and must therefore begin
 * with a space.
 */
const element = (model: string, type: string, name: string, body: string, attributes = '') => ({
  [`Suite/${model}/${type}/${name}.xml`]: `<${type}${attributes}><Name>${name}</Name>${body}</${type}>`,
})
const field = (name: string, type: string, body = '') =>
  `<Fields><AxTableField i:type="AxTableField${type}"><Name>${name}</Name>${body}</AxTableField></Fields>`

/**
 * `inner` nests a second data source in the first. SoldCars puts Cars inside Trip this way, so the
 * search for a source's table has to descend to reach Car.
 */
const querySource = (name: string, table: string, inner = '') =>
  `<DataSources><S><Name>${name}</Name><Table>${table}</Table>${inner}</S></DataSources>`
/**
 * Sold is bound to a field of `source`, so its type has to be followed there. Due is computed and
 * shows its type in its own class, which ends in Date.
 */
const viewFields = (tag: string, source: string) =>
  `<Fields><${tag}><Name>Sold</Name><DataField>Sold</DataField><DataSource>${source}</DataSource></${tag}>
    <${tag} i:type="AxViewFieldComputedDate"><Name>Due</Name></${tag}></Fields>`

/**
 * The elements form chains. CarEntity reads Sold from CarView, which reads it through the query
 * SoldCars from the table Car, where the EDT Flag makes it a NoYes enum. Car also inherits Bought
 * from Asset, whose EDT TripDates extends the array Dates, and gets Miles from an extension. Base
 * is a Microsoft model and Fleet a custom one in the same package, while Rival is a package of its
 * own that neither references.
 */
async function startWizards({ isIndexed = false, activeModel = null as string | null } = {}) {
  const root = tempFolder({
    ...descriptor('Base', 'Microsoft Corporation'),
    ...descriptor('Fleet', 'Contoso'),
    ...element('Base', 'AxMenu', 'Main', '<Elements />'),
    ...element('Fleet', 'AxMenu', 'Cars', '<Elements />'),
    ...element('Base', 'AxEdt', 'Flag', '<EnumType>NoYes</EnumType>', ' i:type="AxEdtEnum"'),
    ...element(
      'Base',
      'AxEdt',
      'Dates',
      '<ArrayElements><AxEdtArrayElement><Index>2</Index></AxEdtArrayElement></ArrayElements>',
    ),
    ...element('Base', 'AxEdt', 'TripDates', '<Extends>Dates</Extends>'),
    ...element(
      'Base',
      'AxTable',
      'Asset',
      field('Bought', 'Date', '<ExtendedDataType>TripDates</ExtendedDataType>'),
    ),
    ...element(
      'Base',
      'AxTable',
      'Car',
      `<Extends>Asset</Extends><ModifiedBy>Yes</ModifiedBy>${field('Sold', 'Enum', '<ExtendedDataType>Flag</ExtendedDataType>')}`,
    ),
    ...element('Fleet', 'AxTableExtension', 'Car.Fleet', field('Miles', 'Real')),
    ...element('Fleet', 'AxQuery', 'SoldCars', querySource('Trip', 'Trip', querySource('Cars', 'Car'))),
    ...element('Fleet', 'AxView', 'CarView', `<Query>SoldCars</Query>${viewFields('AxViewField', 'Cars')}`),
    ...element(
      'Fleet',
      'AxDataEntityView',
      'CarEntity',
      `${viewFields('AxDataEntityViewField', 'View')}<ViewMetadata>${querySource('View', 'CarView')}</ViewMetadata>`,
    ),
    'Rival/Descriptor/Rival.xml': serializeModelDescriptor({ name: 'Rival', moduleReferences: [] }),
    'Rival/Rival/AxMenu/Rivals.xml': '<AxMenu><Name>Rivals</Name><Elements /></AxMenu>',
    'Rival/Rival/AxEdt/Plate.xml': '<AxEdt i:type="AxEdtString"><Name>Plate</Name></AxEdt>',
    'Suite/Fleet/axclass/TAKEN.xml': '',
    'Suite/Fleet/AxEdt': 'A file in place of the folder makes the write fail.',
  })
  const host = testHost()
  // This promise never settles, so a commit that waited for the reindexing would hang its test.
  const reindexFiles = vi.fn(() => new Promise<never>(() => {}))
  // `getAotRoot` reads the open context on each call, so a switch affects the next call but not a
  // root that was already fetched.
  const switchRoot = (to: string) =>
    host.openContext.replace({
      metadata: { root: to, configId: null, source: 'profile', unavailableReason: null },
    })
  switchRoot(root)
  startWizardService(host, {
    getAotRoot: () => host.openContext.current().metadata.root,
    omitPrebuilt: async (packages) => [...packages],
    getActiveModelAnchor: async () => ({ activeModel, source: null }),
    aotIndexRequest: isIndexed
      ? await indexInThread(root)
      : () => Promise.reject(new Error('index not ready')),
    reindexFiles,
  })
  return {
    reindexFiles,
    lookUp: (value: unknown) => host.request('wizard:lookUp', value),
    check: (value: unknown) => host.request('wizard:checkBasics', value),
    preview: (value: unknown) => host.request('wizard:preview', value) as Promise<WizardPreviewResult>,
    commit: (value: unknown) => host.request('wizard:commit', value) as Promise<WizardCommitResult>,
    read: (relPath: string) => readFileSync(join(root, relPath), 'utf8'),
    // Folders are listed too, so an empty folder left behind by a refused write would also show
    // up.
    listing: () => readdirSync(root, { recursive: true }),
    switchRoot,
  }
}

/**
 * The order of the spreads matters: `params` can replace the default name Fresh, and `target` can
 * replace the model or module.
 */
const request = (wizardId: string, params: object, target = {}) => ({
  wizardId,
  model: 'Suite',
  module: 'Fleet',
  params: { name: 'Fresh', ...params },
  ...target,
})
/**
 * Mode `existing` merges an entry into a menu that is already there, so a successful commit
 * reports two files: the new menu item, then the menu.
 */
const menuItem = (menu: string, name = 'Fresh') =>
  request('menu', { name, object: 'Job', kind: 'action', placement: { mode: 'existing', menu } })
/**
 * Each field asks for a new EDT of its own name, so each name adds a target file beside the table.
 * Id and ID thus give two paths that differ only in letter case.
 */
const newEdts = (...names: string[]) =>
  request('table', { fields: names.map((name) => ({ name, newEdt: { name } })) })

test('a commit writes the previewed bytes, and only once when it is sent twice', async () => {
  const { preview, commit, read, reindexFiles } = await startWizards()
  // The label has a letter outside ASCII and two characters that XML must escape, so comparing the
  // bytes covers encoding and escaping as well.
  const privilege = request('security', { label: 'é & <', duty: { name: 'Duty' } })
  const previewed = await preview(privilege)
  if (!previewed.ok) throw new Error(previewed.reason)
  const relPaths = ['AxSecurityPrivilege/Fresh.xml', 'AxSecurityDuty/Duty.xml'].map((path) =>
    join('Suite/Fleet', path),
  )

  // Both commits are sent before either has finished. The first one writes, and the second must
  // then find both files in place.
  expect(await Promise.all([commit(privilege), commit(privilege)])).toMatchObject([
    { ok: true, files: relPaths.map((relPath) => ({ relPath })) },
    {
      ok: false,
      reason: expect.stringContaining(`refused: 2 target file(s) already exist (${relPaths.join(', ')})`),
    },
  ])
  expect(relPaths.map(read)).toEqual(previewed.files.map(({ xml }) => xml))
  // Matches a line feed without a carriage return before it, so each line break has to be CRLF.
  expect(relPaths.map(read).join('')).not.toMatch(/(?<!\r)\n/)
  // One call with both paths also shows that the refused commit reindexed nothing.
  expect(reindexFiles.mock.calls).toEqual([[relPaths]])
  // Existing files don't fail a preview. It lists them, and only the commit refuses.
  expect(await preview(privilege)).toMatchObject({ ok: true, existing: relPaths })
})

// Each row has a request and a part of the expected reason. BASE and suite must match their
// folders in any letter case. NoDescriptor has no descriptor, so the package's publisher decides.
// Taken clashes with TAKEN.xml although both the file and its folder are spelled differently.
test.each<[unknown, string]>([
  [[], 'request must be an object'],
  [request('class', {}, { module: 7 }), 'request.module must be a non-empty string'],
  [request('nope', {}), 'unknown wizardId "nope" — registered builders: table, enum, edt, class, '],
  [request('class', { name: '' }), 'builder for wizard "class" failed: params.name is required'],
  [request('class', {}, { module: 'BASE' }), 'is a Microsoft model'],
  [request('class', {}, { model: 'suite', module: 'NoDescriptor' }), 'is a Microsoft model'],
  [request('class', {}, { model: '..' }), 'Fresh.xml leaves the metadata root'],
  [request('class', { name: '..\\Up' }), 'leaves the metadata root'],
  [request('class', {}, { model: 'Flet' }), 'refused: there is no package folder "Flet"'],
  // The folder of the classes is spelled in lower case.
  [request('class', { name: 'Class' }), 'the name "Class" is an X++ reserved word'],
  [request('class', { name: 'Taken' }), '1 target file(s) already exist'],
  [
    request('class', { placement: 'extension', targetName: 'Car' }),
    'cannot verify the extension precondition',
  ],
  [request('table', { fields: [{ name: 'F', edt: 'Flag' }] }), 'EDT "Flag": index not ready'],
  [newEdts('Id', 'ID'), 'ID.xml twice'],
  [newEdts('FRESH'), `the new AxTable "Fresh" and the new AxEdt can't have the same name`],
  [newEdts('Id'), 'AxEdt is not a folder'],
  [menuItem('Main'), 'Microsoft menus are never edited'],
  [menuItem('MAIN'), 'Microsoft menus are never edited'],
  [menuItem('../../Base/AxMenu/Main'), 'Microsoft menus are never edited'],
])('%j is refused and nothing is written', async (value, reason) => {
  // There is no index here, so the rows that need one, for the extension and for the EDT Flag,
  // must be refused instead of planned with a guess.
  const { commit, listing } = await startWizards({ activeModel: 'Fleet' })
  const before = listing()
  expect(await commit(value)).toEqual({ ok: false, reason: expect.stringContaining(reason) })
  // In the row with the single EDT Id, the table could be written but the EDT can't, because AxEdt
  // is a file. Equal listings prove that the table isn't left behind.
  expect(listing()).toEqual(before)
})

test('after the click, a switch to another metadata folder changes nothing', async () => {
  const { commit, read, switchRoot } = await startWizards()
  const other = tempFolder(descriptor('Fleet', 'Contoso'))
  // Not awaited, so that the switch below happens while the commit is still running.
  const committed = commit(request('security', {}))
  switchRoot(other)
  expect(await committed).toMatchObject({ ok: true })
  expect(read('Suite/Fleet/AxSecurityPrivilege/Fresh.xml')).toContain('<Name>Fresh</Name>')
  // The other folder starts with only a descriptor for Fleet, so a folder Suite/Fleet could only
  // come from the commit.
  expect(readdirSync(other, { recursive: true })).not.toContain(join('Suite', 'Fleet'))
})

test('simultaneous merges into one menu keep both entries', async () => {
  const { commit, read } = await startWizards()
  const relPath = join('Suite/Fleet/AxMenu/Cars.xml')
  // Both commits read and rewrite the same file. If they overlapped, the later write would drop
  // the other entry.
  const [first] = await Promise.all([commit(menuItem('Cars', 'One')), commit(menuItem('Cars', 'Two'))])
  expect(first).toMatchObject({ files: [{}, { relPath }] })
  // The dot doesn't match a line break, so One must come before Two on the same line.
  expect(read(relPath)).toMatch(/One<\/MenuItemName><MenuItemType>Action.*Two<\/MenuItemName>/)
})

test('a menu is found in any letter case', async () => {
  const { commit } = await startWizards()
  // The reported path is spelled as on disk, Cars.xml, and not as in the request.
  expect(await commit(menuItem('CARS'))).toMatchObject({
    files: [{}, { relPath: join('Suite/Fleet/AxMenu/Cars.xml') }],
  })
})

async function previewListPage(table: string, gridFields: string[]) {
  const { preview } = await startWizards({ isIndexed: true })
  const result = await preview(request('listPage', { gridFields, dataSources: [{ name: 'Car', table }] }))
  if (!result.ok) throw new Error(result.reason)
  const xml = withoutLayout(result.files[0]!.xml)
  // Takes the control's kind from its type, so AxFormCheckBoxControl gives CheckBox. The name must
  // follow the type directly, which is why the layout is removed first. A column without a control
  // gives undefined.
  const controlOf = (name: string) => new RegExp(`AxForm(\\w+)Control"><Name>${name}<`).exec(xml)?.[1]
  return { xml, controls: gridFields.map(controlOf) }
}

test.each(['CarView', 'CarEntity'])('columns of %s get the types of the fields behind it', async (view) => {
  // RecId is declared in neither view, so its type comes from the list of system fields.
  const { controls } = await previewListPage(view, ['Sold', 'Due', 'RecId'])
  expect(controls).toEqual(['CheckBox', 'Date', 'Int64'])
})

test('grid columns get the types of own, inherited, added and system fields', async () => {
  const { xml, controls } = await previewListPage('car', ['sold', 'Bought', 'Miles', 'RecId', 'Unknown'])
  // Table and field names match in any letter case. Unknown has no type to be found and gets a
  // String control.
  expect(controls).toEqual(['CheckBox', 'Date', 'Real', 'Int64', 'String'])
  // The data source lists the table's own and inherited fields, with each value of an array, and the system fields that it keeps.
  const listed = xml.matchAll(/<AxFormDataSourceField><DataField>([^<]+)/g)
  // Bought has two entries because TripDates inherits the array of Dates, whose last element has
  // index 2. Car turns ModifiedBy on, which adds modifiedBy. Miles comes from an extension and
  // isn't listed, although it can be a grid column.
  expect([...listed].map(([, name]) => name)).toEqual([
    'Bought[1]',
    'Bought[2]',
    'dataAreaId',
    'modifiedBy',
    'RecId',
    'Sold',
    'TableId',
  ])
})

test('unknown folders and names that another model has are reported before the preview refuses them', async () => {
  const { check, preview } = await startWizards({ isIndexed: true })
  const basics = { model: 'suite', module: 'fleet', name: 'car', type: 'AxTable' }
  expect(await check(basics)).toEqual({
    name: 'AxTable "Car" already exists in model "Base"; names are unique over all models that are used together',
  })
  // A class can't take the name of a table, but a form can, as the next check shows.
  expect(await check({ ...basics, type: 'AxClass' })).toEqual({
    name: expect.stringContaining('AxTable "Car" already exists'),
  })
  expect(await check({ ...basics, type: 'AxForm' })).toEqual({})
  // A model that is never used together with this one can be a variant for another customer.
  expect(await check({ ...basics, type: 'AxEdt', name: 'plate' })).toEqual({
    nameWarning: expect.stringContaining('AxEdt "Plate" also exists in model "Rival"'),
  })
  // With an empty name no clash is searched for, so only the folder's message comes back. Suit
  // matches no package and is reported on the model, while Flet matches no model and is reported
  // on the module.
  expect(await check({ ...basics, model: 'Suit', name: '' })).toEqual({
    model: expect.stringContaining('"Suit"'),
  })
  expect(await check({ ...basics, module: 'Flet', name: '' })).toEqual({
    module: expect.stringContaining('"Flet"'),
  })
  expect(await check({ ...basics, module: 'Base', name: '' })).toEqual({
    model: expect.stringContaining('Microsoft'),
  })
  expect(await preview(request('table', { name: 'CAR' }))).toMatchObject({
    ok: false,
    reason: expect.stringContaining('refused: AxTable "Car" already exists'),
  })
})

test('an element that the model does not reference is refused with the reference that is missing', async () => {
  const { preview } = await startWizards({ isIndexed: true })
  expect(await preview(request('table', { fields: [{ name: 'Plate', edt: 'Plate' }] }))).toMatchObject({
    ok: false,
    reason: expect.stringContaining('"Fleet" does not reference model "Rival" of element "Plate"'),
    missingReference: { model: 'Fleet', elementModel: 'Rival', elementName: 'Plate' },
  })
  // Here the reference is missing in the other direction: the menu in Rival would name the new
  // item in Fleet.
  expect(await preview(menuItem('Rivals'))).toMatchObject({
    missingReference: { model: 'Rival', elementModel: 'Fleet', elementName: 'Fresh' },
  })
})

test('names are looked up by element type, and fields with those that a table inherits', async () => {
  const { lookUp } = await startWizards({ isIndexed: true })
  const edt = { types: ['AxEdt', 'AxEnum'] }
  // Flag is based on NoYes and therefore counts as boolean. Car is a table, so the filter for EDTs
  // and enums rejects it. Nope is null as a field of Car, but not as a field of NoTable, since a
  // missing table isn't reported on its fields.
  expect(
    await lookUp([
      { name: 'flag', ...edt },
      { name: 'Car', ...edt },
      { name: 'Car', types: ['AxTable'] },
      ...['bought', 'MILES', 'DataAreaId', 'Nope'].map((name) => ({ name, table: 'Car' })),
      { name: 'Nope', table: 'NoTable' },
    ]),
  ).toEqual([{ fieldType: 'boolean' }, null, {}, {}, {}, {}, null, {}])
})
