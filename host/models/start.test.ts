/*
 * Runs the models service against real descriptor files in a temporary folder and talks to it only
 * through its request channels. `setUp` writes the files, starts the service on a test host and
 * hands back the request function, the folder and the mocks. Tests then compare three things: the
 * reply, what is on disk afterwards, and what was broadcast, asked or reindexed. Most share the
 * package layout in `FILES`, whose reference chain, shared folder, damaged descriptor and stray
 * folders the expected values depend on, so a change there shifts results in many tests.
 */
import { existsSync, readdirSync, readFileSync, symlinkSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { removePathSync } from '@tarn-forge/common/remove-path'
import { tempFolder } from '@tarn-forge/testing/temp-folder'
import {
  type ModelDescriptorPatch,
  serializeModelDescriptor,
} from '@tarn-forge/xml-metadata/model-descriptor'
import { expect, test, vi } from 'vitest'
import { testHost } from '../testing/test-host'
import { startModelsService } from './start'

/**
 * The name inside the descriptor is deliberately useless: the tests expect models named after
 * their files, so `A.xml` yields model A although its text says otherwise. `fields` is spread last
 * and can therefore override the publisher or add a module and an id.
 */
const descriptor = (moduleReferences: string[] = [], fields: ModelDescriptorPatch = {}) =>
  serializeModelDescriptor({ name: 'Ignored', publisher: 'Contoso', moduleReferences, ...fields })

/** A references B, B references C, and the second model of the package Suite references A. */
const FILES = {
  'A/Descriptor/A.xml': `\uFEFF${descriptor(['B'], { id: '9000' }).replaceAll('\n', '\r\n')}`,
  'B/Descriptor/B.XML': descriptor(['c', 'Gone'], { id: '9002' }),
  'C/Descriptor/C.xml': descriptor(),
  'Suite/Descriptor/Foundation.xml': descriptor(['A'], { module: 'Suite' }),
  'Suite/Descriptor/Scm.xml': descriptor([], { module: 'Suite' }),
  'Kernel/Descriptor/Platform.xml': descriptor([], { module: 'Kernel', publisher: 'Microsoft Corporation' }),
  'Other/Descriptor/Stray.xml': descriptor(),
  'Fleet/Descriptor/Fleet.xml': descriptor(),
  'Fleet/Descriptor/FleetExt.xml': '<<<<<<< HEAD',
  '.hidden/Descriptor/Hidden.xml': descriptor(),
  'Plain/Descriptor/Folder.xml/file': '',
  'Legacy/Descriptor/First.xml': descriptor([], { module: 'Old' }),
  'Legacy/Descriptor/Second.xml': descriptor([], { module: 'Old' }),
  'Suite/loose/AxClass/X.xml': '',
}

/**
 * Each call gets its own folder, host and mocks, so tests can change files freely. `files`
 * replaces the shared layout instead of adding to it.
 */
function setUp(files: Record<string, string> = FILES, settings = {}) {
  const root = tempFolder(files)
  const moveToRecycleBin = vi.fn(async (path: string) => removePathSync(path))
  // Zero is the index of the Delete button in the service's question, so deletions are confirmed
  // unless a test queues another answer.
  const showMessage = vi.fn(async () => 0)
  const host = testHost(settings, { moveToRecycleBin, showMessage })
  const reindexFiles = vi.fn(async () => {})
  const reindexAot = vi.fn(async () => {})
  const reportFileChanges = vi.fn()
  startModelsService(host, {
    getAotRoot: () => root,
    // Returning the whole list means that no package counts as prebuilt, so the build order keeps
    // each package that it finds.
    omitPrebuilt: async (packages: readonly string[]) => [...packages],
    reindexFiles,
    reindexAot,
    reportFileChanges,
  })
  // Node keeps a byte order mark when it decodes UTF-8, so a comparison with the text in `FILES`
  // also covers the mark and the line endings.
  const read = (path: string) => readFileSync(join(root, path), 'utf8')
  return {
    ...host,
    root,
    read,
    moveToRecycleBin,
    showMessage,
    reindexFiles,
    reindexAot,
    reportFileChanges,
  }
}

// `toMatchObject` requires arrays of equal length, so the ten models also prove that the damaged
// `FleetExt.xml`, the hidden folder and the directory called `Folder.xml` are skipped. The closure
// of A contains "c" in lower case because B's reference is indexed before model C, and the first
// spelling stays. Scm declares no reference, yet its closure starts with A: Foundation is in the
// same module, and references count for the module as a whole.
test('the graph lists readable descriptors by file name, with their edges and closures', async () => {
  expect(await setUp().request('models:graph')).toMatchObject({
    ok: true,
    models: [
      { name: 'A', id: '9000', module: null, ownsFolder: true, sharedFolder: false, microsoft: false },
      { name: 'B', descriptorPath: 'B/Descriptor/B.XML' },
      { name: 'C' },
      { name: 'First' },
      { name: 'Fleet' },
      { name: 'Foundation', sharedFolder: true },
      { name: 'Platform', microsoft: true },
      { name: 'Scm', sharedFolder: true },
      { name: 'Second' },
      { name: 'Stray', ownsFolder: false },
    ],
    edges: expect.arrayContaining([
      { model: 'B', referencedModule: 'Gone', referencedModel: null, dangling: true },
    ]),
    referencedBy: { A: ['Foundation'], B: ['A'], C: ['B'] },
    closures: { A: ['B', 'c', 'Gone'], C: [], Scm: ['A', 'B', 'c', 'Gone'] },
  })
})

// The graph is built from whatever the scan finds, so nothing found is still a success. The list
// treats the same situation as a failure with a reason, which lets a dialog tell the user to open
// a folder.
test('a missing root has an empty graph and no list', async () => {
  const { request, root } = setUp({})
  removePathSync(root)
  expect(await request('models:graph')).toEqual({
    ok: true,
    models: [],
    edges: [],
    referencedBy: {},
    closures: {},
  })
  expect(await request('models:list')).toEqual({
    ok: false,
    models: [],
    reason: expect.stringContaining('no D365 models found'),
  })
})

// A has id 9000 and B has 9002, so the new model gets 9001. Of the four references, "platform"
// names a model and "Kernel" its module; both resolve to Kernel, which is stored once. "Zoo" is
// the new model itself: it is warned about and not stored. "Legacy" is just a folder whose models
// have the module Old, so it is stored as given, with a warning.
test('create applies defaults, takes the lowest free id and stores module names', async () => {
  const { request, root, read, pushes, reindexFiles, reportFileChanges } = setUp()
  const references = ['platform', 'Kernel', 'Zoo', 'Legacy']
  expect(await request('models:create', { name: ' Zoo ', publisher: 'Contoso', references })).toEqual({
    ok: true,
    descriptorPath: 'Zoo/Descriptor/Zoo.xml',
    moduleReferences: ['Kernel', 'Legacy'],
    warning: expect.stringMatching(/^reference "Zoo" does not match .*; reference "Legacy"/),
  })
  // The expected text is built with the same serializer and then gets the real name. A string
  // pattern replaces just the first match, which is the name element's placeholder.
  expect(read('Zoo/Descriptor/Zoo.xml')).toBe(
    descriptor(['Kernel', 'Legacy'], {
      customization: 'DoNotAllow',
      displayName: 'Zoo',
      id: '9001',
      layer: '14',
      module: 'Zoo',
      versionMajor: '1',
      versionMinor: '0',
      versionBuild: '0',
      versionRevision: '0',
    }).replace('Ignored', 'Zoo'),
  )
  // Besides the descriptor folder, an empty folder for the model's own elements is created.
  expect(readdirSync(join(root, 'Zoo'))).toEqual(['Descriptor', 'Zoo'])
  // Reindexing takes paths relative to the metadata root, whereas the change report below takes
  // absolute ones and also names the new folders.
  expect(reindexFiles).toHaveBeenCalledWith(['Zoo/Descriptor/Zoo.xml'])
  expect(pushes).toContainEqual(['models:changed', { kind: 'create' }])
  expect(reportFileChanges).toHaveBeenCalledWith({
    changed: ['Zoo', 'Zoo/Zoo', 'Zoo/Descriptor/Zoo.xml'].map((path) => join(root, path)),
  })
})

/**
 * Builds the arguments of a create request that is valid until `fields` breaks one thing. `as
 * const` keeps the result a tuple, which the spread into `request` needs.
 */
const create = (fields: object) =>
  ['models:create', { name: 'Zoo', publisher: 'Contoso', ...fields }] as const

// Each row holds one refused call and a part of its reason. The cycle rows follow the chain A, B,
// C: adding A to C is refused because A already reaches C through B, and adding Scm is refused in
// the name of its module Suite, which reaches C through A. Names differ in case in several rows,
// such as "scm" against `Scm.xml`, because they must collide regardless of case. The diff row
// removes C from B while adding A, which still leaves A and B referencing each other.
test.each<[readonly [string, ...unknown[]], string]>([
  [['models:create'], 'name is empty'],
  [create({ name: 'con' }), 'reserved Windows device name'],
  [create({ name: 'x'.repeat(101) }), 'model name is too long'],
  [create({ name: '1Zoo' }), 'model name must be an identifier'],
  [create({ module: '../x' }), 'single path segment'],
  [create({ publisher: 'MICROSOFT' }), 'publisher is reserved'],
  [create({ layer: 'usr' }), 'layer must be a numeric id, got "usr"'],
  [create({ customization: 'allow' }), 'customization must be'],
  [create({ version: '1..0' }), 'version must be one to four numeric parts'],
  [create({ name: 'scm' }), 'descriptor stem collision'],
  [create({ name: 'plain' }), 'a top-level folder named "plain"'],
  [create({ id: 'x' }), 'model id must be numeric'],
  [['models:update', 'Platform', {}], 'is a Microsoft model (publisher Microsoft Corporation)'],
  [['models:update', 'fleetext', {}], 'descriptor "Fleet/Descriptor/FleetExt.xml" is not a parseable'],
  [['models:update', 'Nope', {}], 'model "Nope" was not found'],
  [['models:update', 'C', { moduleReferences: ['A'] }], 'dependency cycle'],
  [['models:update', 'C', { moduleReferences: 'A' }], 'must be a list'],
  [['models:update', 'B', { layer: '8' }, { added: ['A'], removed: ['C'] }], 'dependency cycle'],
  [['models:addReference', 'C', 'a'], '"A" already (transitively) references "C"'],
  [['models:addReference', 'C', 'Scm'], '"Suite" already (transitively) references "C"'],
  [['models:addReference', 'Scm', 'Foundation'], 'model "Scm" is in the package "Suite" itself'],
  [['models:removeReference', 'A', 'C'], 'model "A" does not reference "C"'],
  [create({ module: 'Kernel' }), 'package "Kernel" has Microsoft models'],
  [create({ module: 'Old' }), 'module "Old" is in the package folder "Legacy"'],
  [create({ module: 'B', references: ['A'] }), 'dependency cycle'],
  [create({ name: 'Loose', module: 'Suite' }), 'package "Suite" already has a folder "loose"'],
  [create({ name: 'reports', module: 'Suite' }), 'every package has a folder "reports"'],
  [['models:delete', 'First'], 'model "First" shares its folder with model "Second"'],
  [['models:delete', 'C'], 'model "C" is referenced by "B"'],
])('%j is refused: %s', async (call, reason) => {
  const { request, pushes, showMessage } = setUp()
  expect(await request(...call)).toEqual({ ok: false, reason: expect.stringContaining(reason) })
  // A refusal must come before any side effect: no change is broadcast, and the user isn't asked
  // to confirm a deletion that can't happen.
  expect([pushes, showMessage.mock.calls]).toEqual([[], []])
})

// A's descriptor has a byte order mark and CRLF line ends, so writing it anew in a uniform format
// would fail here. The edit has to insert or remove a single line and leave the rest as it was.
test('a reference changes only its own line, and removing it restores the file', async () => {
  const { request, read } = setUp()
  const path = 'A/Descriptor/A.xml'
  await request('models:addReference', 'a', ' Platform ')
  // In the replacement, `$&` stands for the matched closing tag, so the expected text is the
  // original plus one line. "Platform" is trimmed and stored as its module, Kernel.
  expect(read(path)).toBe(
    FILES[path].replace('</d2p1:string>', '$&\r\n\t\t<d2p1:string>Kernel</d2p1:string>'),
  )
  // The check for an existing reference ignores case, and a repeated addition succeeds with
  // `already` set.
  expect(await request('models:addReference', 'A', 'kernel')).toEqual({
    ok: true,
    already: true,
    moduleReferences: ['B', 'Kernel'],
  })
  // Removal resolves names as addition does: the model name Platform finds the stored entry
  // Kernel.
  await request('models:removeReference', 'A', 'Platform')
  expect(read(path)).toBe(FILES[path])
})

// Parameters and the reference diff arrive in one request and end up in one descriptor. The diff
// says "b" where the file has "B", so removal must ignore case.
test('an update changes parameters and references together', async () => {
  const { request, read } = setUp()
  const changes = { added: ['Kernel'], removed: ['b'] }
  expect(await request('models:update', 'A', { layer: '8' }, changes)).toMatchObject({ ok: true })
  const text = read('A/Descriptor/A.xml')
  expect(text).toContain('<Layer>8</Layer>')
  // The lookbehind picks the text of each stored reference. B is gone and Kernel is the single one
  // left.
  expect(text.match(/(?<=<d2p1:string>)\w+/g)).toEqual(['Kernel'])
})

// The three requests start without waiting for one another. The second reply lists Stray too, so
// it has read the first change, and the third fails because Fleet already references Stray by
// then. Without taking turns, the later writes would be based on stale descriptors and could lose
// a reference or let the cycle through.
test('concurrent changes see each other', async () => {
  const { request } = setUp()
  const results = await Promise.all([
    request('models:addReference', 'Fleet', 'Stray'),
    request('models:addReference', 'Fleet', 'C'),
    request('models:addReference', 'Stray', 'Fleet'),
  ])
  expect(results).toMatchObject([{ ok: true }, { moduleReferences: ['C', 'Stray'] }, { ok: false }])
})

// In Latin-1 the "é" is one byte that doesn't form valid UTF-8 there. Decoding it would give a
// replacement character, and saving that would destroy the original letter, so the update must
// fail and leave the bytes as they are.
test('a descriptor in another encoding is not rewritten', async () => {
  const { request, root } = setUp()
  const path = join(root, 'C/Descriptor/C.xml')
  const bytes = Buffer.from(descriptor([], { description: 'Café' }), 'latin1')
  writeFileSync(path, bytes)
  expect(await request('models:update', 'C', { layer: '8' })).toMatchObject({ ok: false })
  expect(readFileSync(path)).toEqual(bytes)
})

// Four delete requests show one question each: a canceled one, one whose move to the recycle bin
// fails, a permanent one, and one that succeeds. Two of them delete something, hence the two
// reindex runs.
test('delete asks first, and removes permanently only on request', async () => {
  const files = { 'A/Descriptor/A.xml': descriptor(), 'B/Descriptor/B.xml': descriptor() }
  const { request, root, settings, showMessage, moveToRecycleBin, reindexAot } = setUp(files, {
    activeModel: 'b',
  })
  // One is the index of Cancel.
  showMessage.mockResolvedValueOnce(1)
  expect(await request('models:delete', 'A')).toMatchObject({ ok: false, canceled: true })
  moveToRecycleBin.mockRejectedValueOnce(new Error('network drive'))
  // The string 'true' doesn't count as a request for permanent deletion; only the boolean does.
  // The failed move therefore leaves the folder alone and merely offers the permanent way.
  expect(await request('models:delete', 'A', 'true')).toEqual({
    ok: false,
    reason: 'recycle bin unavailable (network drive)',
    canPermanentDelete: true,
  })
  expect(existsSync(join(root, 'A'))).toBe(true)
  expect(await request('models:delete', 'A', true)).toEqual({ ok: true, trashed: false })
  // Deleting A must not clear the active model, which is "b". Deleting B clears it, although the
  // setting has another case.
  expect(settings.load().activeModel).toBe('b')
  expect(await request('models:delete', 'B')).toEqual({ ok: true, trashed: true })
  expect(settings.load().activeModel).toBeUndefined()
  expect([readdirSync(root), showMessage.mock.calls.length, reindexAot.mock.calls.length]).toEqual([[], 4, 2])
})

// A model in a shared package consists of its own folder and its own descriptor, and deletion
// takes just these two. The module is given as "suite" but stored with the existing spelling,
// Suite.
test('models can be added to a package, and are deleted without touching the others', async () => {
  const { request, root, read, showMessage } = setUp()
  expect(await request(...create({ module: 'suite' }))).toMatchObject({
    descriptorPath: 'Suite/Descriptor/Zoo.xml',
  })
  expect(read('Suite/Descriptor/Zoo.xml')).toContain('<ModelModule>Suite</ModelModule>')
  expect(readdirSync(join(root, 'Suite')).sort()).toEqual(['Descriptor', 'Zoo', 'loose'])

  expect(await request('models:delete', 'Zoo')).toEqual({ ok: true, trashed: true })
  // The question lists exactly the paths that are about to go, the model's folder before its
  // descriptor.
  expect(showMessage).toHaveBeenLastCalledWith(
    expect.objectContaining({
      detail: expect.stringContaining(
        `${join(root, 'Suite/Zoo')}\n${join(root, 'Suite/Descriptor/Zoo.xml')}`,
      ),
    }),
    expect.anything(),
  )
  expect(readdirSync(join(root, 'Suite'))).toEqual(['Descriptor', 'loose'])
  expect(readdirSync(join(root, 'Suite/Descriptor'))).toEqual(['Foundation.xml', 'Scm.xml'])

  // Fleet's package also holds a descriptor that can't be parsed. It may belong to another model,
  // so the package folder stays with that file in it.
  await request('models:delete', 'Fleet')
  expect(readdirSync(join(root, 'Fleet/Descriptor'))).toEqual(['FleetExt.xml'])
  // Stray is the sole model in the folder Other, so the whole folder goes, although its name
  // differs from the model's.
  await request('models:delete', 'Stray', true)
  expect(existsSync(join(root, 'Other'))).toBe(false)
})

// Addon's reference to Fleet is within one module and doesn't count, so both models show Rental as
// their one dependent. Fleet can be deleted while Addon keeps the module alive. Then Addon is the
// last model of the package, and its deletion would leave Rental's reference dangling.
test('a reference covers every model of the package, whose main model can be created again', async () => {
  const { request, root, showMessage } = setUp({
    'Fleet/Descriptor/Fleet.xml': descriptor([], { module: 'Fleet' }),
    'Fleet/Fleet/AxClass/X.xml': '',
    'Fleet/Descriptor/Addon.xml': descriptor(['Fleet'], { module: 'Fleet' }),
    'Fleet/Addon/AxClass/Y.xml': '',
    'Rental/Descriptor/Rental.xml': descriptor(['Fleet']),
  })
  for (const model of ['Fleet', 'Addon'])
    expect(await request('modeldeps:view', { model })).toMatchObject({ referencedBy: ['Rental'] })
  expect(await request('models:delete', 'Fleet')).toMatchObject({ ok: true })
  expect(showMessage).toHaveBeenLastCalledWith(
    expect.objectContaining({ detail: expect.stringMatching(/reference its package .*: Rental$/) }),
    expect.anything(),
  )
  expect(await request('models:delete', 'Addon')).toMatchObject({
    reason: expect.stringContaining('is referenced by "Rental"'),
  })
  // The package folder still exists, but no model carries its name any more, so creating the main
  // model there is allowed. The new element folder takes the spelling of the request.
  expect(await request('models:create', { name: 'fleet', publisher: 'Contoso' })).toMatchObject({ ok: true })
  expect(readdirSync(join(root, 'Fleet')).sort()).toEqual(['Addon', 'Descriptor', 'fleet'])
})

// A descriptor that can't be parsed still occupies its file name, so KitDemo collides. It doesn't
// block the model named after the package.
test('a package whose other descriptors are damaged can get its main model again', async () => {
  const { request } = setUp({ 'Kit/Descriptor/KitDemo.xml': '<<<<<<< HEAD' })
  expect(await request(...create({ name: 'KitDemo', module: 'Kit' }))).toMatchObject({
    reason: expect.stringContaining('descriptor stem collision'),
  })
  expect(await request(...create({ name: 'Kit' }))).toMatchObject({ ok: true })
})

// The profile blocks changes to the local packages but not reading them.
test('models are read-only under a UDE profile', async () => {
  const profile = {
    name: 'Cloud',
    kind: 'ude',
    metadataRoot: '/metadata',
    authProfile: { method: 'device-code' },
    dataverseUrl: 'https://org.example.com',
    fnoUrl: 'https://fno.example.com',
  }
  const { request } = setUp(FILES, { environmentProfiles: [profile], activeEnvironmentProfile: 'Cloud' })
  expect(await request(...create({}))).toEqual({ ok: false, reason: expect.stringContaining('UDE') })
  expect(await request('models:list')).toMatchObject({ ok: true })
})

// The columns are the project's model, the path of the extended element, the model found for that
// path, and the missing and addable references. A needs no reference to C, as it already reaches
// it through B. C lacks A, but A can't be added because that would close a cycle. The second path
// uses backslashes, which must be understood as well.
test.each([
  ['A', 'A/AxClass/X.xml', 'A', [], []],
  ['A', 'C\\C\\AxClass\\X.xml', 'C', [], []],
  ['Fleet', 'Suite/Foundation/AxClass/X.xml', 'Foundation', ['Foundation'], ['Foundation']],
  ['C', 'A/A/AxClass/X.xml', 'A', ['A'], []],
])('extending from %s: %s', async (projectModel, elementFilePath, elementModel, missing, addable) => {
  expect(await setUp().request('modelrefs:suggest', { projectModel, elementFilePath })).toEqual({
    ok: true,
    elementModel,
    missing,
    addable,
  })
})

// The view reports modules as the descriptors spell them and translates them to model names
// separately, so "c" becomes C, while Gone has no model and keeps its name.
test('the dependency view keeps dangling references, and the build order omits them', async () => {
  const { request } = setUp()
  expect(await request('modeldeps:view', { model: 'b' })).toEqual({
    ok: true,
    found: true,
    model: 'B',
    references: [
      { module: 'c', targetModel: 'C', dangling: false },
      { module: 'Gone', targetModel: null, dangling: true },
    ],
    referencedBy: ['A'],
    closure: ['c', 'Gone'],
    closureModels: ['C', 'Gone'],
  })
  // Dependencies come first: C, then B, then A, then Suite, the package that contains Scm. Gone
  // has nothing to build and is left out.
  expect(await request('modeldeps:buildOrder', { model: 'Scm' })).toEqual({
    ok: true,
    ordered: ['C', 'B', 'A', 'Suite'],
    addedFromClosure: ['A', 'B', 'C'],
    note: null,
  })
  expect(await request('modeldeps:view', { model: 'Nope' })).toMatchObject({
    ok: false,
    found: false,
    closure: [],
  })
})

// Editing writes through the link into the target folder. Deletion is refused with the real path,
// even though Fleet references the model too: the link is the reason reported.
test('a model in a linked package folder can be changed but not deleted', async () => {
  const { root, request, read } = setUp()
  const target = tempFolder({ 'Descriptor/Linked.xml': descriptor() })
  symlinkSync(target, join(root, 'Linked'), 'junction')
  expect(await request('models:addReference', 'Linked', 'C')).toMatchObject({ ok: true })
  // Nobody should remove references before learning of the link.
  await request('models:addReference', 'Fleet', 'Linked')
  expect(await request('models:delete', 'Linked')).toMatchObject({
    reason: expect.stringContaining(`linked folder — delete by hand in Explorer: ${target}`),
  })
  expect(read('Linked/Descriptor/Linked.xml')).toContain('>C<')
})

// Demo shares a linked package with the main model, so its own files can go while the link stays.
// The question must show where the files really are, not the path through the link.
test('before files of a linked package are deleted, the question names them where they are', async () => {
  const { root, request, showMessage } = setUp()
  const target = tempFolder({
    'Descriptor/Linked.xml': descriptor([], { module: 'Linked' }),
    'Descriptor/Demo.xml': descriptor([], { module: 'Linked' }),
    'Demo/AxClass/X.xml': '',
  })
  symlinkSync(target, join(root, 'Linked'), 'junction')
  expect(await request('models:delete', 'Demo')).toMatchObject({ ok: true })
  const detail = expect.stringContaining(
    `${join(target, 'Demo')}\n${join(target, 'Descriptor', 'Demo.xml')}\n`,
  )
  expect(showMessage).toHaveBeenCalledWith(expect.objectContaining({ detail }), expect.anything())
  expect(readdirSync(join(target, 'Descriptor'))).toEqual(['Linked.xml'])
})
