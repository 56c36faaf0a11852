/*
 * Tests the project service through its request channels, with real files in two temporary trees:
 * a workspace that holds one project, and a metadata root with models and elements. The shared
 * setup starts the workspace and project services on a test host and returns functions that send
 * requests, parse the stored project file and list the change notifications. A test therefore
 * compares three things: the response, the bytes on disk and what the windows were told. Dialog
 * answers and a failing index are supplied by the tests that need them.
 */
import {
  chmodSync,
  existsSync,
  mkdirSync,
  readdirSync,
  readFileSync,
  symlinkSync,
  writeFileSync,
} from 'node:fs'
import { homedir } from 'node:os'
import { join } from 'node:path'
import { setImmediate } from 'node:timers/promises'
import { removePathSync } from '@tarn-forge/common/remove-path'
import { tempFolder } from '@tarn-forge/testing/temp-folder'
import { expect, onTestFinished, test, vi } from 'vitest'
import type { DesktopShell } from '../shell/desktop-shell'
import { indexInThread } from '../testing/index-in-thread'
import { testHost } from '../testing/test-host'
import { startWorkspaceService } from '../workspace/start'
import type { ProjectsState } from './channels'
import { parseProject } from './rnrproj'
import { startProjectService } from './start'

const PROJECT = 'Zoo/Zoo.rnrproj'
const NUMBERED = Array.from({ length: 10 }, (_, index) => `Class${index}`)
/**
 * Has neither a GUID nor an item group, so edits have to cope with a file that lacks both.
 */
const BARE_PROJECT = '<Project>\n  <PropertyGroup><XppModel>Fleet</XppModel></PropertyGroup>\n</Project>\n'

const descriptor = (name: string) => [
  `${name}/Descriptor/${name}.xml`,
  `<AxModelInfo><Layer>14</Layer><Name>${name}</Name><Publisher>Contoso</Publisher></AxModelInfo>`,
]
const element = (type: string, name: string, model = 'Fleet', body = '') => [
  `${model}/${model}/${type}/${name}.xml`,
  `<${type}><Name>${name}</Name>${body}</${type}>`,
]
/**
 * Foo is both a table and a form, Job is the one class with a main method, and Alien belongs to a
 * second model. The model Another has elements but no descriptor.
 */
const METADATA = Object.fromEntries([
  descriptor('Fleet'),
  descriptor('Other'),
  element('AxTable', 'Foo'),
  element('AxForm', 'Foo'),
  // A variant of the table, which the index lists first.
  element('AxTable', 'Foo', 'Another'),
  element('AxClass', 'Job', 'Fleet', '<Method><Name>main</Name></Method>'),
  element('AxClass', 'Alien', 'Other'),
  ...NUMBERED.map((name) => element('AxClass', name)),
])
/**
 * Matches a part of the reason only. With `toEqual`, a response that has further properties, such
 * as `code`, still fails unless the test names them.
 */
const refusal = (text: string) => ({ ok: false, reason: expect.stringContaining(text) })

async function setUp({ files = {}, indexed = true, shell = {} as Partial<DesktopShell> } = {}) {
  const aotRoot = tempFolder(METADATA)
  const root = tempFolder({ [PROJECT]: BARE_PROJECT, ...files })
  const host = testHost({ activeProject: PROJECT }, shell)
  const workspace = startWorkspaceService(host)
  workspace.setWorkspaceFolder(root)
  // The mock wrapper lets a test count the index requests. Without the index, every request
  // rejects, as it would before the index is ready.
  const aotIndexRequest = vi.fn(
    indexed ? await indexInThread(aotRoot) : () => Promise.reject(new Error('index not ready')),
  )
  const service = startProjectService(host, {
    ...workspace,
    getAotRoot: () => aotRoot,
    reportFileChanges() {},
    aotIndexRequest,
  })
  const file = join(root, PROJECT)
  return {
    ...service,
    aotRoot,
    aotIndexRequest,
    root,
    file,
    settings: host.settings,
    openFolder: workspace.setWorkspaceFolder,
    call: (name: string, ...args: unknown[]) => host.request(`projects:${name}`, ...args),
    state: () => host.request('projects:state') as Promise<ProjectsState>,
    // Parses the file again at each call, so a test sees what was really written and not what the
    // service answered.
    stored: () => parseProject(readFileSync(file, 'utf8')),
    // Keeps the payloads of one channel, in the order in which they were pushed.
    events: () => host.pushes.filter(([channel]) => channel === 'projects:changed').map(([, event]) => event),
  }
}

// Far lies three folders deep and is found, Deep lies four deep and is not. The projects in BIN
// and .git are skipped, and so is the one in Metadata/Pkg, which has a descriptor and thus counts
// as a package.
test('projects are discovered as deep as Visual Studio puts them, and a deeper one is listed while it is active', async () => {
  const paths = [
    'A.RNRPROJ',
    'BIN/B.rnrproj',
    '.git/C.rnrproj',
    'w/x/y/z/Deep.rnrproj',
    'Projects/Solution/Far/Far.rnrproj',
    'Metadata/Pkg/Descriptor/Pkg.xml',
    'Metadata/Pkg/Pkg/No.rnrproj',
  ]
  const { call, state, root, getActiveProjectContext } = await setUp({
    files: Object.fromEntries(paths.map((path) => [path, BARE_PROJECT])),
  })
  const names = async () => (await state()).projects.map(({ name }) => name)
  expect(await names()).toEqual(['A', 'Far', 'Zoo'])
  // The path would resolve to a listed project, but it is refused because it isn't written the way
  // the list has it.
  expect(await call('setActive', 'x/../A.RNRPROJ')).toEqual(refusal('not found in the workspace'))
  await call('setActive', 'w/x/y/z/Deep.rnrproj')
  // The active project is appended after the sorted ones instead of being sorted in.
  expect(await names()).toEqual(['A', 'Far', 'Zoo', 'Deep'])
  expect(await getActiveProjectContext()).toMatchObject({ name: 'Deep', model: 'Fleet' })

  // The setting outlives the file: the state then has no active project but names the missing one,
  // so that a window can say what is gone.
  removePathSync(join(root, 'w'))
  expect(await state()).toMatchObject({ active: null, activeMissing: 'w/x/y/z/Deep.rnrproj' })
  expect(await getActiveProjectContext()).toBeNull()
  // A value that isn't a string counts as an empty path, which clears the selection and with it
  // the report of the missing project.
  await call('setActive', 5)
  expect(await state()).not.toHaveProperty('activeMissing')
})

test('a folder with too many subfolders does not hide the projects in others', async () => {
  const { state, root } = await setUp({ files: { 'Work/Solution/Far/Far.rnrproj': BARE_PROJECT } })
  expect(await state()).not.toHaveProperty('isCutOff')
  // Archive sorts before Work and Zoo. A search that spent its whole allowance in there would miss
  // both projects; instead they are listed and the result is marked as cut off.
  for (let n = 0; n < 1100; n++) mkdirSync(join(root, 'Archive', String(n)), { recursive: true })
  const { projects, isCutOff } = await state()
  expect([projects.map(({ name }) => name), isCutOff]).toEqual([['Far', 'Zoo'], true])
})

test('overlapping requests for the state share a read that begins after them', async () => {
  const { state, file, aotIndexRequest } = await setUp()
  const first = state()
  // Gives the first read time to begin before the file changes. The three later requests must not
  // join it, since it may have seen the old model.
  await setImmediate()
  writeFileSync(file, BARE_PROJECT.replace('Fleet', 'Other'))
  const later = await Promise.all([state(), state(), state()])
  expect(later.map(({ active }) => active?.model)).toEqual(Array(3).fill('Other'))
  await first
  // One run serves the first request and a second one serves the three later requests together.
  expect(aotIndexRequest.mock.calls.filter(([method]) => method === 'modelGraph')).toHaveLength(2)
})

test('a project that is created while another folder is being opened is not selected there', async () => {
  const { call, root, settings, openFolder } = await setUp()
  // Not awaited on purpose: the folder is switched while the creation is still running. The other
  // folder has a project at the same relative path, so a selection made too late would look valid
  // there.
  const created = call('create', { name: 'Late', model: 'Fleet' })
  openFolder(tempFolder({ 'Late/Late.rnrproj': BARE_PROJECT }))
  expect(await created).toEqual({ ok: true })
  // The project is created in the old folder, while the setting keeps its earlier value.
  expect([existsSync(join(root, 'Late/Late.rnrproj')), settings.load().activeProject]).toEqual([
    true,
    PROJECT,
  ])
})

test('without the index, models come from the descriptors, including linked packages', async () => {
  const { call, state, aotRoot } = await setUp({ indexed: false })
  const elsewhere = tempFolder(Object.fromEntries([descriptor('Linked')]))
  // On Windows a junction needs no special rights, unlike a symbolic link. Other platforms ignore
  // the argument.
  symlinkSync(join(elsewhere, 'Linked'), join(aotRoot, 'Linked'), 'junction')
  // Another is absent, since it has no descriptor to read.
  expect(await call('listModels')).toEqual({ ok: true, models: ['Fleet', 'Linked', 'Other'], source: 'disk' })
  // The name is trimmed, and its two dots are allowed because they don't form a path step of their
  // own. The model is found regardless of case and stored in the descriptor's spelling.
  expect(await call('create', { name: ' A..B ', model: 'linked' })).toEqual({ ok: true })
  expect((await state()).active).toMatchObject({
    relPath: 'A..B/A..B.rnrproj',
    model: 'Linked',
    publisher: 'Contoso',
    indexReady: false,
  })
  // Elements can't be checked without the index, so adding is refused with a code that a window
  // can tell from other refusals.
  expect(await call('addElement', { name: 'Foo' })).toEqual({
    ...refusal('index (index not ready) — element'),
    code: 'not-indexed',
  })
})

test('creating refuses bad input, and adopts a folder outside the workspace', async () => {
  const { call, state, aotRoot, root, events } = await setUp()
  // Valid as it stands. Each case below replaces one field, so the refusal can only come from that
  // field.
  const request = { name: 'New', model: 'Fleet', location: root }
  for (const [change, reason] of [
    [{ location: 1 }, 'pick a location'],
    [{ name: 'ZOO' }, 'already exists in this workspace'],
    [{ name: '../x' }, 'cannot contain'],
    [{ location: aotRoot }, 'inside the AOT packages root'],
    [{ model: 'Nope' }, 'model "Nope" was not found (index scan)'],
  ] as const)
    expect(await call('createAt', { ...request, ...change })).toEqual(refusal(reason))
  // A refused request must not make the windows reload.
  expect(events()).toEqual([])

  expect(await call('createAt', request)).toMatchObject({ ok: true, adopted: false })
  // The target folder already exists with a readme of its own. Creation keeps that readme, adds
  // what is missing and makes the folder the workspace, so the relative path shrinks to the file
  // name.
  const location = tempFolder({ 'Far/README.md': 'mine' })
  const folder = join(location, 'Far')
  expect(await call('createAt', { ...request, name: 'Far', location, seedAi: false })).toEqual({
    ok: true,
    path: join(folder, 'Far.rnrproj'),
    adopted: true,
  })
  expect(readdirSync(folder).sort()).toEqual(['.gitignore', 'Far.rnrproj', 'README.md'])
  expect(await state()).toMatchObject({ workspaceRoot: folder, active: { relPath: 'Far.rnrproj' } })
})

test('the proposed location is neither in a project nor in the metadata folder', async () => {
  const { call, root, aotRoot, openFolder } = await setUp()
  expect(await call('proposeLocation')).toBe(root)
  const parent = tempFolder({ 'First/First.rnrproj': BARE_PROJECT })
  // With the trailing slash, a plain text comparison of the two folders would fail. The proposal
  // is the parent, because the opened folder is itself a project.
  openFolder(`${join(parent, 'First')}/`) // as some type it
  expect(await call('proposeLocation')).toBe(parent)
  // Neither the metadata root nor a package in it may hold projects, so the proposal falls back to
  // a folder under the user's documents.
  for (const folder of [aotRoot, join(aotRoot, 'Fleet')]) {
    openFolder(folder)
    expect(await call('proposeLocation')).toBe(join(homedir(), 'Documents', 'TarnForgeProjects'))
  }
})

test('opening a project outside the workspace asks before it switches', async () => {
  const folder = tempFolder({ 'Far.rnrproj': BARE_PROJECT })
  // Button 1 declines and button 0 accepts. The first question is declined and the later ones are
  // accepted.
  const showMessage = vi.fn().mockResolvedValueOnce(1).mockResolvedValue(0)
  const { call, state, root } = await setUp({
    shell: { showMessage, chooseFile: async () => join(folder, 'Far.rnrproj') },
  })
  expect(await call('openFile')).toMatchObject({ canceled: true })
  expect(await state()).toMatchObject({ workspaceRoot: root, active: { name: 'Zoo' } })
  expect(await call('openFile')).toEqual({ ok: true, adopted: true })
  expect(await state()).toMatchObject({ workspaceRoot: folder, active: { name: 'Far' } })
  // The project now lies in the workspace, so there is nothing to adopt and no third question.
  expect(await call('openFile')).toEqual({ ok: true, adopted: false })
  expect(showMessage).toHaveBeenCalledTimes(2)
})

test('without a recycle bin, a project is deleted only after a second confirmation', async () => {
  // The answers in order: accept the deletion, decline the permanent one, then accept both when
  // the request is repeated. The recycle bin fails each time, which leads to the second question.
  const showMessage = vi.fn().mockResolvedValueOnce(0).mockResolvedValueOnce(1).mockResolvedValue(0)
  const { call, file, settings, events } = await setUp({
    shell: { showMessage, moveToRecycleBin: () => Promise.reject(new Error('no bin')) },
  })
  expect(await call('delete', PROJECT)).toMatchObject({ canceled: true })
  expect(showMessage.mock.lastCall?.[0]).toMatchObject({
    message: 'The Recycle Bin is unavailable. Delete "Zoo" permanently?',
  })
  expect(existsSync(file)).toBe(true)
  expect(await call('delete', PROJECT)).toEqual({ ok: true })
  expect(existsSync(file)).toBe(false)
  expect(settings.load()).not.toHaveProperty('activeProject')
  // One event for two requests, because the canceled one changed nothing.
  expect(events()).toEqual([{ kind: 'delete' }])
})

test('a batch adds a table and a form of one name, reports the rest, and notifies once', async () => {
  const { call, state, events } = await setUp()
  // The first two are added: the form despite its lower-case name, and the table because no type
  // was given. The third is the form again, and the last three fail for a wrong model, an unknown
  // name and a bad folder.
  const elements = [
    { name: 'foo', axType: 'AxForm', folder: '/Data/Sub/' },
    { name: 'Foo' },
    { name: 'Foo', axType: 'AxForm' },
    { name: 'Alien' },
    { name: 'Fo' },
    { name: 'Job', folder: '..' },
  ]
  const failed = [
    'belongs to model "Other"',
    'not in the metadata index —',
    'invalid project folder ".."',
  ].map((reason) => ({ reason: expect.stringContaining(reason) }))
  expect(await call('addElements', { elements })).toMatchObject({ ok: true, added: 2, already: 1, failed })
  // Without a type, the name means the table, which is already there. The folder is ignored and
  // the table stays in the root, as the state below shows.
  expect(await call('addElement', { name: 'Foo', folder: 'X' })).toEqual({ ok: true, already: true })
  expect(events()).toEqual([{ kind: 'element-add' }])
  // The file paths show that the Fleet table was chosen over the variant in Another. The folder
  // was stored without its outer slashes and with backslashes.
  expect((await state()).active).toMatchObject({
    rootElements: [{ filePath: 'Fleet/Fleet/AxTable/Foo.xml', startupEligible: false }],
    folders: [
      { path: 'Data\\Sub', elements: [{ filePath: 'Fleet/Fleet/AxForm/Foo.xml', startupEligible: true }] },
    ],
    unresolved: 0,
  })
})

test('a project whose model belongs to another environment says so', async () => {
  const { state, file } = await setUp()
  expect((await state()).active).toMatchObject({ isModelMissing: false })
  // Neither the descriptors nor the index know this model.
  writeFileSync(file, BARE_PROJECT.replace('Fleet', 'Elsewhere'))
  expect((await state()).active).toMatchObject({ model: 'Elsewhere', isModelMissing: true })
})

test('a change of a project file on disk notifies every window', async () => {
  const content = '<ItemGroup><Content Include="AxClass\\Job" /></ItemGroup>'
  const { followFiles, state, file, root, events } = await setUp()
  // In a replacement text, `$&` stands for the match, so the item group lands just before the
  // root's end tag.
  writeFileSync(file, BARE_PROJECT.replace('</Project>', `${content}$&`))
  // Three calls that must notify: the project file itself, a removed path without an extension,
  // which may have been a folder, and unknown changes. The text file after them must not.
  for (const changes of [{ changed: [file] }, { removed: [join(root, 'Zoo')] }, undefined])
    followFiles(changes)
  followFiles({ changed: [join(root, 'Zoo/notes.txt')] })
  expect(events()).toEqual(Array(3).fill({ kind: 'file' }))
  // Content items aren't read as elements; the state only reports that there are some.
  expect((await state()).active).toMatchObject({ rootElements: [], hasContentReferences: true })
})

test('overlapping edits lose nothing, and keep the byte-order mark and the GUID', async () => {
  // The empty publisher element gives the edit a place to fill in from the model descriptor.
  const withPublisher = BARE_PROJECT.replace('</XppModel>', '$&<XppModelPublisher />')
  const { call, stored, file } = await setUp({ files: { [PROJECT]: `\uFEFF${withPublisher}` } })
  // All ten edits start before any has finished. If each worked from its own early read, the last
  // write would drop the others.
  await Promise.all(NUMBERED.map((name) => call('addElement', { name })))
  const { guid, elements } = stored()
  expect(elements.map(({ name }) => name)).toEqual(NUMBERED)
  // Name and type are matched regardless of case.
  await call('removeElement', PROJECT, 'class0', 'axclass')
  // A GUID in braces has 38 characters: 32 digits, four hyphens and two braces. The file began
  // without one, and the same value must survive the removal.
  expect(guid).toHaveLength(38)
  expect(stored()).toMatchObject({ guid, publisher: 'Contoso', elements: elements.slice(1) })
  expect(readFileSync(file, 'utf8')).toMatch(/^\uFEFF<Project>/)
})

// Cutting eight characters leaves only `</P` of the root's end tag, so the text can't be split.
// The conflict case holds the property group twice between markers, and the Latin-1 byte for é is
// no valid UTF-8 here.
test.each([
  ['cut off', Buffer.from(BARE_PROJECT.slice(0, -8)), 0o644, 'not a mergeable'],
  [
    'in conflict',
    Buffer.from(BARE_PROJECT.replace(/<Prop.*Group>/, '\n<<<<<<< HEAD\n$&\n=======\n$&\n>>>>>>> side\n')),
    0o644,
    'has merge conflicts',
  ],
  ['not UTF-8', Buffer.from(`<!-- é -->${BARE_PROJECT}`, 'latin1'), 0o644, 'not a mergeable'],
  ['read-only', Buffer.from(BARE_PROJECT), 0o444, 'read-only'],
])('a project file that is %s is left untouched', async (_, bytes, mode, reason) => {
  const { call, file, events } = await setUp()
  writeFileSync(file, bytes)
  // Set after the write, which a read-only file would refuse.
  chmodSync(file, mode)
  expect(await call('addElement', { name: 'Foo' })).toEqual(refusal(reason))
  expect(await call('setProperties', PROJECT, { company: 'x' })).toEqual(refusal(reason))
  // Compares bytes and not text, since decoding could hide a change in the file that isn't UTF-8.
  expect(readFileSync(file)).toEqual(bytes)
  expect(events()).toEqual([])
})

// AB shares only its first letter with A and must never move. An empty target lifts the contents
// to the root. The last row differs in case from the stored folder, so nothing is renamed although
// the response is ok.
test.each([
  ['A', 'X/Y', ['X\\Y', 'X\\Y\\B', 'AB']],
  ['A', '', ['', 'B', 'AB']],
  ['a', 'X', ['A', 'A\\B', 'AB']],
])('renaming folder %s to "%s" gives %j', async (from, to, expected) => {
  const { call, stored } = await setUp()
  const elements = ['A', 'A/B', 'AB'].map((folder, index) => ({ name: NUMBERED[index], folder }))
  await call('addElements', { elements })
  expect(await call('renameFolder', PROJECT, from, to)).toMatchObject({ ok: true })
  expect(stored().elements.map(({ folder }) => folder)).toEqual(expected)
})

// A form needs no main method, but a class does. An unknown name is saved with a warning, while a
// known element of the wrong type is refused, and so is a name without a type.
test.each([
  ['Form', 'Foo', { ok: true }],
  ['Class', 'Job', { ok: true }],
  ['Class', 'Nope', { ok: true, warning: expect.stringContaining('saved unverified') }],
  ['Class', 'Class0', refusal('declares no main method')],
  ['Class', 'Foo', refusal('is a AxTable')],
  [undefined, 'Foo', refusal('must be set together')],
])('startup object %s %s', async (startupObjectType, startupObject, expected) => {
  const { call, stored } = await setUp()
  // The company would turn into the matched text if it were used as a replacement pattern without
  // escaping.
  const patch = { startupObjectType, startupObject, company: '$&' }
  expect(await call('setProperties', PROJECT, patch)).toEqual(expected)
  // A refusal applies to the whole patch, so the company isn't saved either.
  expect(stored()).toMatchObject(expected.ok ? patch : { startupObject: '', company: '' })
})

test('the view state keeps unknown members, survives a corrupt file, and is ignored by git', async () => {
  // The state file is valid JSON but no object, and counts as empty. The exclude file has no final
  // newline, so one must be added before the new entry.
  const files = { 'Zoo/.tarnforge/project.json': '[1]', '.git/info/exclude': '*.log' }
  const { call, root } = await setUp({ files })
  expect(await call('uiState', {})).toEqual({ ok: true, state: {} })
  await call('uiState', { set: { grouping: 'folder', other: 1 } })
  // Naming the active project leads to the same state as leaving the path out, and the member
  // `other` survives the second write.
  await call('uiState', { relPath: PROJECT, set: { grouping: 'type' } })
  expect(await call('uiState', {})).toEqual({ ok: true, state: { grouping: 'type', other: 1 } })
  // The entry appears once although the state was written twice.
  expect(readFileSync(join(root, '.git/info/exclude'), 'utf8')).toBe('*.log\n**/.tarnforge/project.json\n')
})

test('state is not written through the links of a received project', async () => {
  const { call, root } = await setUp()
  const outside = tempFolder({ 'project.json': '{}' })
  // A project from elsewhere could bring such a link along, and writing through it would change
  // files outside the project.
  symlinkSync(outside, join(root, 'Zoo/.tarnforge'), 'junction')
  expect(await call('uiState', { set: { grouping: 'type' } })).toEqual(refusal('is a link'))
  expect(await call('writeArtifact', { name: 'x', content: '' })).toEqual(refusal('is a link'))
  expect(readdirSync(outside)).toEqual(['project.json'])
  expect(readFileSync(join(outside, 'project.json'), 'utf8')).toBe('{}')
})

test('artifacts never overwrite each other, and only the AI folder is created for them', async () => {
  const { call, root } = await setUp()
  // Only `Date` is faked, so both artifacts get the same time while real timers keep working.
  vi.useFakeTimers({ toFake: ['Date'], now: new Date('2026-01-02T03:04:05Z') })
  onTestFinished(() => void vi.useRealTimers())
  const entries = () => readdirSync(join(root, 'Zoo')).sort()
  expect(await call('writeArtifact', { name: '../evil', content: '' })).toEqual(
    refusal('invalid artifact name'),
  )
  expect(await call('listArtifacts')).toEqual({ ok: true, artifacts: [] })
  // Listing must not create the folder that it looks for.
  expect(entries()).toEqual(['Zoo.rnrproj'])

  // Both requests ask for one name at one moment, so the second file needs a suffix. The name is
  // put in lower case, and its space becomes a hyphen.
  await Promise.all(['a', 'b'].map((content) => call('writeArtifact', { name: 'My Report!', content })))
  const artifacts = ['-2', ''].map((suffix) => {
    const name = `my-report-2026-01-02T03-04-05-000Z${suffix}.md`
    return { name, relPath: `.tarnforge/ai/artifacts/${name}` }
  })
  expect(await call('listArtifacts')).toEqual({ ok: true, artifacts })
  expect(entries()).toEqual(['.tarnforge', 'Zoo.rnrproj'])
})

test('only files inside the metadata root are revealed', async () => {
  const reveal = vi.fn()
  const { call, aotRoot, file } = await setUp({ indexed: false, shell: { reveal } })
  // The two refusals come from different checks: the first path contains two dots, while the
  // second is absolute and leaves the root when it is resolved.
  expect(await call('revealElement', '../x')).toEqual(refusal('needs an AOT-relative file path'))
  expect(await call('revealElement', file)).toEqual(refusal('path escapes the AOT root'))
  // No such file exists in the metadata; only the location is checked.
  expect(await call('revealElement', 'Fleet/x.xml')).toEqual({ ok: true })
  expect(reveal.mock.calls).toEqual([[join(aotRoot, 'Fleet', 'x.xml')]])
})
