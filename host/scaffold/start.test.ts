/*
 * Tests the scaffolding service through its host requests, over files in a temporary folder and a
 * real index. `startScaffold` sets up a few packages, starts the service with fake sources and
 * returns functions that send the requests. Two large tables cover what is written and what is
 * refused; the tests after them cover line ends, the choice of names and targets, an index that
 * fails and overlapping requests. The fake `reindexFiles` only records its calls, so the service
 * can't rely on the index for an element that a test has just generated.
 */
import { readdirSync, readFileSync, symlinkSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { tempFolder } from '@tarn-forge/testing/temp-folder'
import { serializeModelDescriptor } from '@tarn-forge/xml-metadata'
import { expect, test, vi } from 'vitest'
import type { AotService } from '../aot/aot-service'
import { indexInThread } from '../testing/index-in-thread'
import { testHost } from '../testing/test-host'
import type { ScaffoldRequest, ScaffoldResult } from './channels'
import { startScaffoldService } from './start'

/**
 * Returns an object from path to content, so that several can be spread into one `tempFolder`
 * call. `moduleReferences` names modules and not models: `Fleet` refers to `Suite`, which is the
 * module of the model `Base`.
 */
const descriptor = (folder: string, name: string, module: string, moduleReferences: string[] = []) => ({
  [`${folder}/Descriptor/${name}.xml`]: serializeModelDescriptor({ name, module, moduleReferences }),
})
/**
 * The type is both the folder and the root tag. Without a body the element has just a name, which
 * is enough where only its type matters.
 */
const element = (folder: string, type: string, name: string, body = '') => ({
  [`${folder}/${type}/${name}.xml`]: `<${type}><Name>${name}</Name>${body}</${type}>`,
})
/**
 * The header is everything before the opening brace, and an empty body is added to it. The keys of
 * `methods` are the method names and have to agree with the names in the sources, as nothing here
 * compares them.
 */
const classCode = (header: string, methods: Record<string, string> = {}) => {
  const items = Object.entries(methods).map(
    ([name, source]) => `<Method><Name>${name}</Name><Source><![CDATA[${source}]]></Source></Method>`,
  )
  const declaration = `<Declaration><![CDATA[${header}\n{\n}]]></Declaration>`
  return `<SourceCode>${declaration}<Methods>${items.join('')}</Methods></SourceCode>`
}
/**
 * The methods stand for the rules about wrapping and handling. `wash` is final and `load` is
 * internal, but their `Wrappable` attribute admits them; `park` and `honk` lack it and are
 * refused. `moved` and `sold` are the delegates, one for an instance and one static. A later test
 * lists the members of this class exactly, so a further method that can be wrapped also changes
 * its expectation.
 */
const CAR_CODE = classCode('class Car extends Vehicle', {
  moved: 'delegate void moved(int _miles) {}',
  sold: 'static delegate void sold() {}',
  price: '[Hookable(false)]\npublic real price() {}',
  park: 'public final void park() {}',
  wash: '[Wrappable(true)] final void wash() {}',
  brake: 'private void brake() {}',
  new: 'void new() {}',
  turn: 'abstract void turn() {}',
  honk: 'internal void honk() {}',
  tune: 'protected internal void tune() {}',
  load: '[Wrappable]\ninternal void load() {}',
})

/**
 * `as const` keeps the kind a literal type, which the `Partial<ScaffoldRequest>` of the tables
 * needs. For another target, a row spreads the result and sets `targetName` after it.
 */
const wrap = (signature: string) => ({ kind: 'cocWrapper', targetName: 'Car', signature }) as const
const handle = (targetName: string, delegate: string) =>
  ({ kind: 'eventHandler', targetName, delegate }) as const

/** The service over a real index, which runs in this thread. */
async function startScaffold(activeModel: string | null, { isIndexed = true, files = {} } = {}) {
  vi.spyOn(console, 'log').mockReturnValue()
  // `Fleet` can use `Suite` but not the reverse, so a model in `Suite` must not extend `Car`.
  // `Cust` is a table and a form, and both have `check` with different return types, so a
  // signature can tell which one is meant. `Setup` is an enum and a form, of which only the form
  // can have a class extension. `Vendor` has no methods of its own and gets them from `Cust`.
  // `files` is spread first, so a fixed entry wins if both have the same path.
  const root = tempFolder({
    ...files,
    ...descriptor('Suite', 'Base', 'Suite'),
    ...descriptor('Fleet', 'Fleet', 'Fleet', ['Suite']),
    ...descriptor('Fleet', 'FleetTests', 'Fleet'),
    ...descriptor('Old', 'Old', 'Sources', ['Fleet']),
    // No model uses both this one and "Fleet".
    ...descriptor('Rival', 'Rival', 'Rival', ['Suite']),
    ...element(
      'Suite/Base',
      'AxForm',
      'Cust',
      classCode('class Cust extends FormRun', {
        init: 'void init() {}',
        show: 'void show() {}',
        check: 'protected boolean check() {}',
      }),
    ),
    ...element(
      'Suite/Base',
      'AxTable',
      'Cust',
      classCode('class Cust', {
        delete: 'void delete() {}',
        check: 'protected void check() {}',
        count: 'static int count() {}',
        audit: '[Hookable(true)]\nprivate void audit() {}',
      }),
    ),
    ...element(
      'Suite/Base',
      'AxClass',
      'Engine',
      classCode('class Engine', { rev: '[Wrappable(true)]\ninternal void rev() {}' }),
    ),
    ...element(
      'Suite/Base',
      'AxClass',
      'Piston',
      classCode('internal final class Piston', { fire: 'void fire() {}' }),
    ),
    ...element(
      'Suite/Base',
      'AxTable',
      'Vendor',
      `<Extends>Cust</Extends>${classCode('class Vendor extends Cust')}`,
    ),
    ...element(
      'Suite/Base',
      'AxDataEntityView',
      'CustEntity',
      classCode('class CustEntity', {
        postLoad: 'void postLoad() {}',
        map: 'public str map() {}',
        mapped: 'delegate void mapped() {}',
      }),
    ),
    ...element(
      'Suite/Base',
      'AxMap',
      'PartyMap',
      classCode('class PartyMap', { party: 'public int party() {}' }),
    ),
    ...element('Suite/Base', 'AxEnum', 'Setup'),
    ...element('Suite/Base', 'AxForm', 'Setup'),
    ...element(
      'Fleet/Fleet',
      'AxTableExtension',
      'Cust.Fleet',
      '<Fields><AxTableField><Name>Seats</Name></AxTableField></Fields>',
    ),
    ...element('Fleet/Fleet', 'AxClass', 'Car', CAR_CODE),
    ...element(
      'Fleet/Fleet',
      'AxClass',
      'Vehicle',
      classCode('class Vehicle', { stop: 'void stop() {}', started: 'delegate void started() {}' }),
    ),
    ...element('Fleet/Fleet', 'AxClass', 'Driver', classCode('/// A class\ninterface Driver')),
    ...element('Fleet/Fleet', 'AxClass', 'Taken_Extension', classCode('final class Taken_Extension')),
    ...element('Fleet/Fleet', 'AxQuery', 'Cars'),
    ...element('Fleet/Fleet', 'AxEnum', 'Color'),
  })
  const ask = await indexInThread(root)

  const host = testHost()
  // `omitPrebuilt` returns a copy of the whole list, so no package is left out. Without an index
  // each query is rejected, which the service has to tell apart from an answer that finds nothing.
  const sources = {
    getActiveModelAnchor: async () => ({ activeModel, source: null }),
    getAotRoot: () => root,
    omitPrebuilt: async (packages: readonly string[]) => [...packages],
    aotIndexRequest: (isIndexed
      ? ask
      : () => Promise.reject(new Error('index not ready'))) as AotService['aotIndexRequest'],
    // Never settles: the response must not wait for it.
    reindexFiles: vi.fn(() => new Promise<never>(() => {})),
  }
  startScaffoldService(host, sources)
  const defaults = { kind: 'classExtension', model: 'Fleet', module: 'Fleet', targetName: 'Cust' }
  const generate = (request: Partial<ScaffoldRequest> = {}) =>
    host.request('scaffold:generate', { ...defaults, ...request }) as Promise<ScaffoldResult>
  const propose = (kind: string, targetName: string) => host.request('scaffold:proposeName', kind, targetName)
  // The arguments are the kind, the target name and, if only one type of element is meant, the
  // target kind.
  const list = (...args: string[]) => host.request('scaffold:listMembers', ...args)
  return { root, generate, propose, list, ...sources, files: () => readdirSync(root, { recursive: true }) }
}

// Each row has the active model, the changes to the default request, the path of the new file and
// a text that it must contain. The text tells which element was chosen: `init` is a method of the
// form and leads to `formStr(Cust)`, while `delete` belongs to the table and leads to
// `tableStr(Cust)`. An active model overrules the requested folders: with `Rival` the file goes to
// `Rival/Rival`, although the defaults ask for `Fleet`. A handler for `started` on `Car` names
// `Vehicle`, which declares the delegate.
test.each<[string | null, Partial<ScaffoldRequest>, string, string]>([
  [null, { targetName: 'Unknown' }, 'Fleet/Fleet/AxClass/Unknown_Extension.xml', 'classStr(Unknown)'],
  [null, { kind: 'tableExtension' }, 'Fleet/Fleet/AxTableExtension/Cust.Extension.xml', '<Fields />'],
  [
    null,
    { kind: 'tableExtension', fields: [{ name: 'A', type: 'string', edt: 'Color' }] },
    'Fleet/Fleet/AxTableExtension/Cust.Extension.xml',
    '<EnumType>Color</EnumType>',
  ],
  [
    'Rival',
    { extensionName: 'Taken_Extension' },
    'Rival/Rival/AxClass/Taken_Extension.xml',
    'tableStr(Cust)',
  ],
  // The name that the program chooses is free in all models.
  [
    null,
    { model: 'Rival', module: 'Rival', targetName: 'Taken' },
    'Rival/Rival/AxClass/Taken1_Extension.xml',
    'classStr(Taken)',
  ],
  ['fleet', { module: '' }, 'Fleet/Fleet/AxClass/Cust_Extension.xml', 'tableStr(Cust)'],
  ['Old', { targetName: 'Setup' }, 'Old/Sources/AxClass/Setup_Extension.xml', 'formStr(Setup)'],
  [
    'Fleet',
    { ...wrap('void init()'), targetName: 'cust' },
    'Fleet/Fleet/AxClass/Cust_Extension.xml',
    'formStr(Cust)',
  ],
  [
    'Fleet',
    { ...wrap('void run()'), targetName: 'Cust' },
    'Fleet/Fleet/AxClass/Cust_Extension.xml',
    'formStr(Cust)',
  ],
  // The table has this method, too, with another type.
  [
    'Fleet',
    { ...wrap('boolean check()'), targetName: 'Cust' },
    'Fleet/Fleet/AxClass/Cust_Extension.xml',
    'formStr(Cust)',
  ],
  [
    'Fleet',
    { ...wrap('void delete()'), targetName: 'Cust' },
    'Fleet/Fleet/AxClass/Cust_Extension.xml',
    'tableStr(Cust)',
  ],
  [
    'Fleet',
    { ...wrap('void insert()'), targetName: 'Cust' },
    'Fleet/Fleet/AxClass/Cust_Extension.xml',
    'tableStr(Cust)',
  ],
  [null, { targetKind: 'form' }, 'Fleet/Fleet/AxClass/Cust_Extension.xml', 'formStr(Cust)'],
  [null, { targetName: 'Cars' }, 'Fleet/Fleet/AxClass/Cars_Extension.xml', 'queryStr(Cars)'],
  [null, wrap('void wash()'), 'Fleet/Fleet/AxClass/Car_Extension.xml', 'next wash();'],
  [null, wrap('void stop()'), 'Fleet/Fleet/AxClass/Car_Extension.xml', 'next stop();'],
  ['Fleet', wrap('void tune()'), 'Fleet/Fleet/AxClass/Car_Extension.xml', 'next tune();'],
  ['Fleet', wrap('void load()'), 'Fleet/Fleet/AxClass/Car_Extension.xml', 'next load();'],
  [null, handle('Cust', 'audit'), 'Fleet/Fleet/AxClass/CustEventHandler.xml', 'tableMethodStr(Cust, audit)'],
  [null, wrap('str toString()'), 'Fleet/Fleet/AxClass/Car_Extension.xml', 'next toString();'],
  [
    null,
    { ...wrap('str map()'), targetName: 'CustEntity' },
    'Fleet/Fleet/AxClass/CustEntity_Extension.xml',
    'next map();',
  ],
  [
    null,
    { ...wrap('int party()'), targetName: 'PartyMap' },
    'Fleet/Fleet/AxClass/PartyMap_Extension.xml',
    'next party();',
  ],
  [
    null,
    handle('CustEntity', 'mapped'),
    'Fleet/Fleet/AxClass/CustEntityEventHandler.xml',
    'delegateStr(CustEntity, mapped)',
  ],
  [null, handle('Car', 'SOLD'), 'Fleet/Fleet/AxClass/CarEventHandler.xml', 'staticDelegateStr(Car, sold)'],
  [
    null,
    handle('Car', 'started'),
    'Fleet/Fleet/AxClass/CarEventHandler.xml',
    'delegateStr(Vehicle, started)',
  ],
  [null, handle('Cust', 'onInserted'), 'Fleet/Fleet/AxClass/CustEventHandler.xml', 'DataEventType::Inserted'],
  [
    null,
    handle('Cust', 'onDeleted'),
    'Fleet/Fleet/AxClass/CustEventHandler.xml',
    'tableMethodStr(Cust, delete)',
  ],
  [
    null,
    handle('Vendor', 'count'),
    'Fleet/Fleet/AxClass/VendorEventHandler.xml',
    '[PostHandlerFor(tableStr(Cust), tableStaticMethodStr(Cust, count))]',
  ],
  [
    null,
    handle('Vendor', 'delete'),
    'Fleet/Fleet/AxClass/VendorEventHandler.xml',
    '[DataEventHandler(tableStr(Vendor), DataEventType::Deleted)]',
  ],
  [null, handle('Cust', 'onClosing'), 'Fleet/Fleet/AxClass/CustEventHandler.xml', 'formStr(Cust)'],
  [
    null,
    handle('Setup', 'onInitialized'),
    'Fleet/Fleet/AxClass/SetupEventHandler.xml',
    '[FormEventHandler(formStr(Setup), FormEventType::Initialized)]',
  ],
  [
    'FleetTests',
    { ...handle('Car', 'moved'), extensionName: 'CarMoves' },
    'Fleet/FleetTests/AxClass/CarMoves.xml',
    '\n    public static void Car_moved(int _miles)\n    {\n',
  ],
])('with the active model %s, %o is written to %s', async (activeModel, request, path, text) => {
  const { root, generate, reindexFiles } = await startScaffold(activeModel)
  expect(await generate(request)).toMatchObject({ relPath: join(path), fullPath: join(root, path) })
  expect(readFileSync(join(root, path), 'utf8')).toContain(text)
  // One call with one argument, which is a list of one path: hence the three levels of arrays.
  expect(reindexFiles.mock.calls).toEqual([[[join(path)]]])
})

test("an extension has the line ends of its model's descriptor", async () => {
  const { root, generate } = await startScaffold(null)
  const descriptorPath = join(root, 'Fleet/Descriptor/Fleet.xml')
  // Only the descriptor of `Fleet` gets CRLF. `FleetTests` is in the same package and keeps LF, so
  // the result shows that the model decides and not the package.
  writeFileSync(descriptorPath, readFileSync(descriptorPath, 'utf8').replaceAll('\n', '\r\n'))
  const inFleet = await generate()
  const inTests = await generate({ module: 'FleetTests', extensionName: 'CustTests_Extension' })
  // The pattern finds a line feed without a carriage return before it, so a file with mixed line
  // ends fails too.
  expect(readFileSync(inFleet.fullPath, 'utf8')).not.toMatch(/(?<!\r)\n/)
  expect(readFileSync(inTests.fullPath, 'utf8')).not.toContain('\r')
})

test.each(['Base', null])(
  'with the active model %s, a refusal names the missing reference',
  async (active) => {
    const { generate } = await startScaffold(active)
    // The target is typed as `car`, but the details have to carry the spelling of the element,
    // `Car`.
    await expect(generate({ model: 'Suite', module: 'Base', targetName: 'car' })).rejects.toMatchObject({
      code: 'missing-reference',
      details: { model: 'Base', elementModel: 'Fleet', elementName: 'Car' },
    })
  },
)

// Each row has the active model, the changes to the default request and a part of the error
// message. Rows without an active model keep the requested folders, so unusable folder names are
// tested there. `rev` is marked as wrappable like `load`, but it is internal to the package
// `Suite`, so a model of `Fleet` can't wrap it.
test.each<[string | null, Partial<ScaffoldRequest>, string]>([
  ['Base', { targetName: 'car' }, 'does not reference model "Fleet" of element "Car"'],
  ['Base', { targetName: 'Unknown' }, '"Unknown" is not in the metadata index — check its name or unset'],
  [null, { model: '..' }, 'model folder ".."'],
  [null, { model: 'C:' }, 'model folder "C:"'],
  [null, { module: 'a/../b' }, 'module folder "a/../b"'],
  [null, { module: '' }, 'module folder ""'],
  [null, { model: 'Flet' }, 'there is no package folder "Flet"'],
  [
    null,
    { model: 'fleet', module: 'Flet' },
    'package folder "Fleet" has no model folder "Flet"; it has Fleet, ',
  ],
  [null, { extensionName: 'taken_extension' }, 'AxClass "Taken_Extension" already exists in model "Fleet"'],
  [null, { targetName: '' }, 'target ""'],
  [null, { extensionName: '../Cust' }, 'extension name "../Cust"'],
  [null, { kind: 'tableExtension', extensionName: 'Cust' }, 'extension name "Cust"'],
  [null, { kind: 'tableExtension', extensionName: 'Vend.Fleet' }, 'extension name "Vend.Fleet"'],
  [null, { extensionName: 'CustCode' }, 'must end in "_Extension"'],
  [
    null,
    { kind: 'tableExtension', targetName: 'Car' },
    "has the type AxClass, which can't have a table extension; use",
  ],
  ['Base', { targetName: 'Color' }, 'extended by an AxEnumExtension'],
  [null, handle('Cars', 'executeQuery'), "which can't have an event handler; use a class extension"],
  [null, { targetName: 'Driver' }, '"Driver" is an interface'],
  [null, wrap('real price()'), "Car.price can't be wrapped: it is marked Hookable(false)"],
  [null, wrap('void park()'), 'it is final'],
  [null, wrap('void brake()'), 'it is private'],
  [null, wrap('void new()'), 'it is a constructor'],
  [null, wrap('void turn()'), 'it is abstract'],
  [null, wrap('void honk()'), 'it is internal'],
  ['Fleet', { ...wrap('void rev()'), targetName: 'Engine' }, 'it is internal to its package'],
  [null, { targetName: 'Piston' }, '"Piston" is internal to its package'],
  [null, wrap('void stop(int _miles)'), 'Vehicle.stop has another signature: void stop()'],
  [null, wrap('void fly()'), '"Car" has no method "fly" to wrap'],
  [
    null,
    { ...wrap('void validateWrite()'), targetName: 'Cust' },
    'Cust.validateWrite has another signature: boolean validateWrite()',
  ],
  [null, handle('Cust', 'caption'), '"Cust" has no delegate or event "caption"'],
  [null, handle('Vendor', 'check'), "Cust.check can't have an event handler"],
  [null, handle('Cust', 'check'), 'it is protected and not marked Hookable(true)'],
  [null, handle('Car', 'parked'), '"Car" has no delegate "parked"; it has moved, sold, started'],
  [null, handle('Cust', 'onSold'), '"Cust" has no delegate or event "onSold"'],
  [null, { kind: 'tableExtension', fields: [{ name: 'a b', type: 'int' }] }, 'field name "a b"'],
  [
    null,
    { kind: 'tableExtension', fields: [{ name: 'seats', type: 'int' }] },
    'Cust.Fleet already has a field "seats"',
  ],
  [
    null,
    { kind: 'tableExtension', fields: [{ name: 'a', type: 'text' }] },
    '"a" has the unknown type "text"',
  ],
  [null, { kind: 'cocWrapper' }, 'cocWrapper needs a method signature'],
  [null, { kind: 'cocWrapper', signature: 'void run(1 +)' }, 'not a method signature: void run(1 +)'],
  [null, { kind: 'eventHandler', delegate: '' }, 'eventHandler needs a delegate name'],
  [null, { kind: 'eventHandler', delegate: 'a)' }, 'delegate "a)"'],
])('with the active model %s, %o is refused', async (activeModel, request, reason) => {
  const { generate, files } = await startScaffold(activeModel)
  // Taken after the start, so that only the request can make a difference. The listing contains
  // folders too, so an empty folder that a refused request leaves behind would fail the test.
  const before = files()
  await expect(generate(request)).rejects.toThrow(reason)
  expect(files()).toEqual(before)
})

test('a typed name that an unrelated model has is accepted with a warning', async () => {
  // `Rival` has no reference to `Fleet`, so the name may exist in both. In `Fleet` itself the same
  // name is refused, as a row of the table above shows.
  const { generate } = await startScaffold('Rival')
  const warning = expect.stringContaining('"Taken_Extension" also exists in model "Fleet"')
  expect(await generate({ extensionName: 'Taken_Extension' })).toMatchObject({ warning })
})

test('only the check of an active model needs the index', async () => {
  // With an active model the service has to compare it with the model of the target, which it
  // can't find without the index.
  const anchored = await startScaffold('Fleet', { isIndexed: false })
  await expect(anchored.generate()).rejects.toThrow('(index not ready)')
  // A missing answer isn't the same as an unknown target: the flag is absent while the index
  // fails, and true when a working index doesn't have `Nope`.
  const free = await startScaffold(null, { isIndexed: false })
  expect(await free.generate()).not.toHaveProperty('isTargetUnknown')
  expect(await (await startScaffold(null)).generate({ targetName: 'Nope' })).toMatchObject({
    fileName: 'Nope_Extension.xml',
    isTargetUnknown: true,
  })
})

test('of two overlapping requests into a linked package, one writes the file', async () => {
  const { root, generate } = await startScaffold(null)
  // The folder that the link points to is itself the package, so its descriptor folder is at the
  // top, hence the `.`.
  const linked = tempFolder(descriptor('.', 'Base', 'Linked'))
  symlinkSync(linked, join(root, 'Linked'), 'junction')
  // The name is given, so that the second request can't move on to the next free one.
  const request = { model: 'Linked', module: 'Base', extensionName: 'Cust_Extension' }
  // Both calls start before either is awaited. Either may win, so the states are sorted before the
  // comparison.
  const results = await Promise.allSettled([generate(request), generate(request)])
  expect(results.map(({ status }) => status).sort()).toEqual(['fulfilled', 'rejected'])
  expect(readdirSync(join(linked, 'Base', 'AxClass'))).toEqual(['Cust_Extension.xml'])
})

test('a further extension or handler of a target gets the next free name', async () => {
  const { generate, propose } = await startScaffold(null)
  const requests = [handle('Car', 'sold'), wrap('void stop()'), { kind: 'tableExtension' as const }]
  // The first round takes the plain names and the second has to avoid them. The requests run one
  // after the other, because each choice depends on the files that are already there.
  for (const request of requests) await generate(request)
  const names = []
  for (const request of requests) names.push((await generate(request)).fileName)
  expect(names).toEqual(['CarEventHandler1.xml', 'Car1_Extension.xml', 'Cust.Extension1.xml'])
  // `Taken_Extension` exists in `Fleet`, and the comparison ignores case, so `taken` moves on to
  // number 1.
  expect(await propose('cocWrapper', 'taken')).toBe('taken1_Extension')
  // 77 letters and the 10 characters of `_Extension` would make 87. The first part is cut to 71,
  // which gives 81 in total.
  expect(await propose('cocWrapper', 'C'.repeat(77))).toBe(`${'C'.repeat(71)}_Extension`)
})

test('of several elements with one name, the one that the model can extend is the target', async () => {
  // The elements of `Alien` share their names with the real targets but have no methods, and
  // `Fleet` doesn't reference `Alien`. If they were chosen, the list would be empty and `stop`
  // wouldn't be found.
  const files = {
    ...descriptor('Alien', 'Alien', 'Alien'),
    ...element('Alien/Alien', 'AxTable', 'Cust'),
    ...element('Alien/Alien', 'AxClass', 'Car', classCode('class Car')),
    ...element('Alien/Alien', 'AxClass', 'Vehicle', classCode('class Vehicle')),
  }
  const { generate, list } = await startScaffold('Fleet', { files })
  await generate({ kind: 'tableExtension', targetName: 'Cust' })
  expect(await list('cocWrapper', 'car')).toMatchObject([
    ...Array(3).fill({ declaredBy: 'Car' }),
    { declaredBy: 'Vehicle' },
  ])
  expect(await generate(wrap('void stop()'))).toMatchObject({ relPath: expect.stringContaining('Fleet') })
})

test('only members that an extension can refer to are listed', async () => {
  const { list } = await startScaffold(null)
  expect(await list('cocWrapper', 'car')).toEqual([
    { name: 'wash', signature: 'final void wash()', declaredBy: 'Car' },
    { name: 'tune', signature: 'protected internal void tune()', declaredBy: 'Car' },
    { name: 'load', signature: 'internal void load()', declaredBy: 'Car' },
    { name: 'stop', signature: 'void stop()', declaredBy: 'Vehicle' },
  ])
  // `Piston` is internal to `Suite`, so even its method `fire`, which has no modifier, isn't
  // offered to a model of `Fleet`.
  expect(await (await startScaffold('Fleet')).list('cocWrapper', 'Piston')).toEqual([])
  expect(await list('eventHandler', 'car')).toEqual([
    { name: 'moved', declaredBy: 'Car' },
    { name: 'sold', declaredBy: 'Car' },
    { name: 'started', declaredBy: 'Vehicle' },
  ])
  // Without a target kind the members of the table and the form are joined, and `check`, which
  // both have, appears once. `audit` is private and can't be wrapped, although it is marked as
  // hookable.
  expect(await list('cocWrapper', 'Cust')).toMatchObject(
    ['delete', 'count', 'init', 'show', 'check'].map((name) => ({ name })),
  )
  expect(await list('cocWrapper', 'Cust', 'table')).toHaveLength(3)
  // Events of the framework aren't declared by an element in the index, so `declaredBy` is empty.
  expect(await list('eventHandler', 'Cust')).toContainEqual({ name: 'onInserting', declaredBy: '' })
  expect(await list('eventHandler', 'Cust', 'form')).toContainEqual({ name: 'onInitialized', declaredBy: '' })
})
