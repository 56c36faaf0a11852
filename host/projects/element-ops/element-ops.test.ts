/*
 * Runs renames and deletions of elements against real files in temporary folders. `setUp` builds a
 * metadata root with a linked package, a workspace with two projects and a folder that acts as the
 * recycle bin, and returns the operations together with spies for the notifications. A test passes
 * overrides to replace single dependencies, and often adds or changes files before it calls an
 * operation. Many assertions compare whole file texts, so that a change in any unrelated place
 * fails them. The last group needs none of this and calls `renameDeclaration` directly.
 */
import {
  chmodSync,
  existsSync,
  mkdirSync,
  readdirSync,
  readFileSync,
  renameSync,
  symlinkSync,
  writeFileSync,
} from 'node:fs'
import { join } from 'node:path'
import { tempFolder } from '@tarn-forge/testing/temp-folder'
import { renameDeclaration } from '@tarn-forge/xml-metadata/rename-declaration'
import { expect, test, vi } from 'vitest'
import type { AotService } from '../../aot/aot-service'
import type { ModelGraphReply } from '../../aot/index-protocol'
import { createFileChangeLock } from '../../disk/change-files'
import { findNamesake } from '../../scaffold/taken-names'
import { runInThisThread } from '../../text-tasks/text-tasks'
import { emptyProjectData, type ProjectData, serializeProject } from '../rnrproj'
import { createElementOps, type ElementOpsDependencies } from './element-ops'

/**
 * Only `<Name>` and the declared class take the parameter. The comment, the attribute, `FooBase`
 * and the method's return type keep "Foo", so `classXml('Bar')` is exactly what a correct rename
 * of Foo must produce. The byte-order mark and the CRLF line ends must survive as well.
 */
const classXml = (name: string) =>
  `\uFEFF<?xml version="1.0" encoding="utf-8"?>
<AxClass>
\t<Name>${name}</Name>
\t<SourceCode>
\t\t<Declaration><![CDATA[
// class Foo
[Attribute(classStr(Foo))]
class ${name} extends FooBase
{
}
]]></Declaration>
\t\t<Methods><Method><Name>make</Name><Source><![CDATA[Foo make() {}]]></Source></Method></Methods>
\t</SourceCode>
</AxClass>`.replaceAll('\n', '\r\n')

/**
 * With null the class is not listed, which is the expected text after a deletion. The table of the
 * same name is there to prove that references are matched by type, too. The fixed `guid` makes the
 * texts of separate calls comparable.
 */
const projectText = (className: string | null, properties: Partial<ProjectData> = {}) =>
  `\uFEFF${serializeProject({
    ...emptyProjectData(),
    guid: '{1}',
    elements: [
      { axType: 'AxTable', name: 'Foo', folder: '' },
      ...(className ? [{ axType: 'AxClass', name: className, folder: 'Code' }] : []),
    ],
    ...properties,
  })}`

const FOO = { name: 'Foo', axType: 'AxClass' }
const CLASSES = 'Pkg/Mine/AxClass'

function setUp(
  overrides: Partial<ElementOpsDependencies> = {},
  modelGraph: ModelGraphReply = { ready: false, models: [], references: [] },
) {
  // The files after the first class serve refusals: "Broken" has an unclosed `<Name>`,
  // "Foo_Extension" carries the attribute of an extension class, "Locked" becomes read-only, and
  // "ApplicationX" has no descriptor, so its publisher is unknown.
  const files = {
    'Pkg/Mine/AxEnum/Status.xml': '<AxEnum><Name>Status</Name></AxEnum>',
    'Pkg/Mine/AxTable/Foo.xml': '<AxTable><Name>Foo</Name></AxTable>',
    [`${CLASSES}/Foo.xml`]: classXml('Foo'),
    [`${CLASSES}/Broken.xml`]: '<AxClass><Name>Broken',
    [`${CLASSES}/Foo_Extension.xml`]: classXml('Foo_Extension').replace('Attribute', 'ExtensionOf'),
    [`${CLASSES}/Locked.xml`]: classXml('Locked'),
    'Apps/ApplicationX/AxClass/Guessed.xml': classXml('Guessed'),
  }
  const root = tempFolder(files)
  chmodSync(join(root, CLASSES, 'Locked.xml'), 0o444)
  // This package lies outside the root and is reached through a link. Its elements must still
  // count as inside, so that they are refused for their publisher and not for their path.
  const linked = tempFolder({
    'Descriptor/Core.xml': '<AxModelInfo><Name>Core</Name><Publisher>Microsoft</Publisher></AxModelInfo>',
    'Core/AxClass/Theirs.xml': classXml('Theirs'),
  })
  // The link type matters only on Windows, where a junction needs no special privilege.
  symlinkSync(linked, join(root, 'Linked'), 'junction')
  // The index is built by hand, so it can disagree with the disk: "Gone" is listed without a file,
  // and the path of "Outside" leaves the root. It also isn't updated after an operation.
  const index = [
    ...Object.keys(files),
    'Linked/Core/AxClass/Theirs.xml',
    `${CLASSES}/Gone.xml`,
    '../Mine/AxClass/Outside.xml',
  ].map((file_path) => {
    // The package is skipped: "Pkg/Mine/AxClass/Foo.xml" gives the model "Mine", the type
    // "AxClass" and the name "Foo".
    const [, model = '', type = '', name = ''] = file_path.replace('.xml', '').split('/')
    return { model, type, name, file_path }
  })
  // The second project spells the class "FOO" and has a form named "Foo" as its startup object.
  // The reference must be found regardless of case, but the startup object must stay, because its
  // type differs.
  const workspace = tempFolder({
    'A.rnrproj': projectText('Foo', { startupObjectType: 'Class', startupObject: 'foo' }),
    'B/B.rnrproj': projectText('FOO', { startupObjectType: 'Form', startupObject: 'Foo' }),
  })
  const bin = tempFolder()
  const spies = { broadcast: vi.fn(), reportFileChanges: vi.fn(), reindexPackages: vi.fn(async () => {}) }
  const findElements = async (name: string) => index.filter((row) => row.name === name)
  // Answers `findElements` from the index and anything else with the model graph. The cast is
  // needed because one function stands for all methods of the service.
  const aotIndexRequest = (async (method: string, args?: { name: string }) =>
    method === 'findElements' ? findElements(args!.name) : modelGraph) as AotService['aotIndexRequest']
  const ops = createElementOps({
    aotRoot: () => root,
    workspaceRoot: () => workspace,
    activeProjectPath: () => null,
    findOtherModelCopy: async () => null,
    findElements,
    mutationUnavailable: () => undefined,
    findUses: async () => ({ uses: [], partial: false }),
    findNamesake: (wanted) => findNamesake({ getAotRoot: () => root, aotIndexRequest }, wanted),
    // The fixed name lets a test read the recycled file without knowing where it came from.
    trash: async (path) => renameSync(path, join(bin, 'trashed')),
    // Rejects by default, so that a rename has to fall back to reindexing the whole package, which
    // the spy `reindexPackages` records.
    reindexFiles: () => Promise.reject(new Error('index not ready')),
    changeFiles: createFileChangeLock(),
    runTextTask: runInThisThread,
    unsavedTextsSettled: async () => {},
    log() {},
    ...spies,
    ...overrides,
  })
  const read = (...path: string[]) => readFileSync(join(...path), 'utf8')
  return { ops, root, workspace, bin, read, ...spies }
}

test('a rename reports what still uses the old name', async () => {
  // The first user is the renamed class itself, so the message must call it by its new name,
  // "Bar". The table has no methods to name, so it gets no parentheses.
  const uses = [
    { type: 'AxClass', name: 'Foo', methods: ['clone'] },
    { type: 'AxTable', name: 'Foo', methods: [] },
  ]
  const { ops } = setUp({ findUses: async () => ({ uses, partial: false }) })
  expect(await ops.renameElement({ ...FOO, newName: 'Bar' })).toMatchObject({
    oldNameUses: 'the old name is still used by Class Bar (clone), Table Foo',
  })
})

test('a rename changes the file name, Name, the declaration and the projects, and nothing else', async () => {
  const { ops, root, workspace, read, broadcast, reportFileChanges, reindexPackages } = setUp()
  const [from, to] = [join(root, CLASSES, 'Foo.xml'), join(root, CLASSES, 'Bar.xml')]
  // The spaces around the new name must be trimmed. Two references are counted, one for each
  // project; the startup object that changes in the first isn't counted.
  expect(await ops.renameElement({ ...FOO, newName: ' Bar ' })).toEqual({
    ok: true,
    newPath: `${CLASSES}/Bar.xml`,
    refsUpdated: 2,
  })
  expect(existsSync(from)).toBe(false)
  expect(read(to)).toBe(classXml('Bar'))
  // The startup object was "foo", so it is matched regardless of case and takes the spelling of
  // the new name.
  expect(read(workspace, 'A.rnrproj')).toBe(
    projectText('Bar', { startupObjectType: 'Class', startupObject: 'Bar' }),
  )
  expect(read(workspace, 'B/B.rnrproj')).toBe(
    projectText('Bar', { startupObjectType: 'Form', startupObject: 'Foo' }),
  )
  const element = expect.objectContaining({ oldName: 'Foo', newName: 'Bar' })
  expect(reportFileChanges.mock.calls).toEqual([[{ renamed: { from, to, element } }]])
  expect(broadcast.mock.calls).toEqual([['projects:changed', { kind: 'element-rename' }]])
  // "Pkg" is the first part of the element's path, the package that contains the file.
  expect(reindexPackages).toHaveBeenCalledExactlyOnceWith(['Pkg'])
})

test('elements of the same name in other models, and the projects of these models, are left alone', async () => {
  const variant = 'Variant/Theirs/AxClass/Foo.xml'
  // The same class exists in two models, so its type and name alone no longer identify it.
  const rows = [
    { name: 'Foo', type: 'AxClass', model: 'Theirs', file_path: variant },
    { name: 'Foo', type: 'AxClass', model: 'Mine', file_path: `${CLASSES}/Foo.xml` },
  ]
  const { ops, root, workspace, read } = setUp({
    findElements: async (name) => rows.filter((row) => row.name === name),
  })
  const startup = { startupObjectType: 'Class', startupObject: 'Foo' } as const
  const theirs = projectText('Foo', { model: 'Theirs', ...startup })
  mkdirSync(join(root, variant, '..'), { recursive: true })
  writeFileSync(join(root, variant), classXml('Foo'))
  writeFileSync(join(workspace, 'Theirs.rnrproj'), theirs)
  // The lower-case "mine" must still match the model "Mine".
  writeFileSync(join(workspace, 'Mine.rnrproj'), projectText('Foo', { model: 'mine', ...startup }))

  // Without a model the request is ambiguous. It must be refused with the paths of the candidates
  // instead of taking the first.
  expect(await ops.deleteElement(FOO)).toMatchObject({ ok: false, reason: expect.stringContaining(variant) })
  // The type and the model are given in another case on purpose; the row that is found supplies
  // the real spelling for the new path.
  const renamed = await ops.renameElement({ ...FOO, axType: 'axclass', model: 'MINE', newName: 'Bar' })
  expect(renamed).toMatchObject({ newPath: `${CLASSES}/Bar.xml` })
  expect(read(workspace, 'Mine.rnrproj')).toContain('<XppStartupObject>Bar<')
  expect(read(root, variant)).toBe(classXml('Foo'))
  expect(read(workspace, 'Theirs.rnrproj')).toBe(theirs)
})

test('a project that belongs to another copy of the model is left alone', async () => {
  const { ops, workspace, read } = setUp({
    findOtherModelCopy: async (path) =>
      path.endsWith('A.rnrproj') ? { own: '/theirs', open: '/ours' } : null,
  })
  const theirs = read(workspace, 'A.rnrproj')
  // Only the second project is counted, because the first is reported as belonging to another copy
  // of the model.
  expect(await ops.renameElement({ ...FOO, newName: 'Bar' })).toMatchObject({ ok: true, refsUpdated: 1 })
  expect(read(workspace, 'A.rnrproj')).toBe(theirs)
})

test('what is saved while a rename reads the projects is renamed, too', async () => {
  // Imitates a save by the user in the middle of a rename. It can run several times, as each
  // rewrite of a project calls it, and writes the same content each time. `root` and `workspace`
  // are declared below, which works because nothing calls it before `setUp` has returned.
  const save = () => {
    writeFileSync(join(root, CLASSES, 'Foo.xml'), classXml('Foo').replace('{}', '{ saved }'))
    writeFileSync(join(workspace, 'A.rnrproj'), projectText('Foo', { company: 'saved' }))
  }
  const { ops, root, workspace, read } = setUp({
    runTextTask(name, ...args) {
      // At this point the project's old text has been read but the new one isn't written yet. A
      // rename that simply wrote its result would lose the save.
      if (name === 'rewriteElementRefs') save()
      return runInThisThread(name, ...args)
    },
  })
  expect(await ops.renameElement({ ...FOO, newName: 'Bar' })).toMatchObject({ refsUpdated: 2 })
  // The expected text has both the saved method body and the new name. The replacement hits the
  // method's "{}", since the braces of the class are on separate lines.
  expect(read(root, CLASSES, 'Bar.xml')).toBe(classXml('Bar').replace('{}', '{ saved }'))
  expect(read(workspace, 'A.rnrproj')).toBe(projectText('Bar', { company: 'saved' }))
})

test('the active project is updated in any folder, once, except for the references of Visual Studio', async () => {
  // The added `Content` item is fixed to "Foo" whatever the name is, so `text('Bar')` expects it
  // unchanged. "$&" puts the closing tag back after it.
  const text = (name: string) =>
    projectText(name).replace('</Project>', '<ItemGroup><Content Include="AxClass\\Foo" /></ItemGroup>$&')
  // A folder of its own, outside the workspace, so a scan of the workspace can't find this
  // project. It is reached only as the active one, which makes three references with the two of
  // the workspace.
  const deep = join(tempFolder({ 'Sol/Deep/Deep.rnrproj': text('Foo') }), 'Sol/Deep/Deep.rnrproj')
  const { ops, read } = setUp({ activeProjectPath: () => deep })
  expect(await ops.renameElement({ ...FOO, newName: 'Bar' })).toMatchObject({
    refsUpdated: 3,
    unchangedIn: ['Deep.rnrproj'],
  })
  expect(read(deep)).toBe(text('Bar'))

  // Here the active project is also in the workspace. A count of 2, not 3, shows that it isn't
  // processed twice. `listed` may be used in its own initializer because the callback runs later.
  const listed = setUp({ activeProjectPath: () => join(listed.workspace, 'A.rnrproj') })
  expect(await listed.ops.deleteElement(FOO)).toMatchObject({ refsUpdated: 2 })
})

test('a delete recycles the file and skips projects that cannot be rewritten', async () => {
  const { ops, workspace, bin, read } = setUp()
  // Each file can't be rewritten for another reason: the first lacks its closing tag, the second
  // has no byte-order mark and an "é" as a single Latin-1 byte, which isn't valid UTF-8 there, and
  // the third is read-only. Only the last is expected in `notWritten`.
  const skipped = {
    '0-cut.rnrproj': Buffer.from(projectText('Foo').replace('</Project>', '')),
    '1-ansi.rnrproj': Buffer.from(projectText('Foo').slice(1).replace('—', 'é'), 'latin1'),
    '2-locked.rnrproj': Buffer.from(projectText('Foo')),
  }
  for (const [name, bytes] of Object.entries(skipped)) writeFileSync(join(workspace, name), bytes)
  chmodSync(join(workspace, '2-locked.rnrproj'), 0o444)

  expect(await ops.deleteElement(FOO)).toEqual({
    ok: true,
    trashed: true,
    refsUpdated: 2,
    notWritten: ['2-locked.rnrproj'],
  })
  expect(read(bin, 'trashed')).toBe(classXml('Foo'))
  // The reference is gone, but the startup object still names the deleted class: a deletion
  // removes references only.
  expect(read(workspace, 'A.rnrproj')).toBe(
    projectText(null, { startupObjectType: 'Class', startupObject: 'foo' }),
  )
  // Compared as bytes, because decoding the Latin-1 file as UTF-8 would hide differences.
  for (const [name, bytes] of Object.entries(skipped))
    expect(readFileSync(join(workspace, name))).toEqual(bytes)
})

test('nothing that has merge conflicts is renamed', async () => {
  const { ops, root, workspace, read } = setUp()
  // Wraps the matched text in conflict markers, each at the start of a line. "$&" stands for the
  // match.
  const inConflict = (text: string, line: RegExp) =>
    text.replace(line, '\n<<<<<<< HEAD\n$&\n=======\n>>>>>>> side\n')
  const project = inConflict(projectText('Foo'), /<ItemGroup>/)
  writeFileSync(join(workspace, 'A.rnrproj'), project)
  // A conflict in a project doesn't stop the rename. That project is skipped and listed, and the
  // other one is updated.
  expect(await ops.renameElement({ ...FOO, newName: 'Bar' })).toMatchObject({
    refsUpdated: 1,
    unmerged: ['A.rnrproj'],
  })
  expect(read(workspace, 'A.rnrproj')).toBe(project)

  const file = join(root, CLASSES, 'Foo.xml')
  // The rename above moved the file away, so this creates it again. The index still lists it. A
  // conflict in the element itself must refuse the whole rename.
  writeFileSync(file, inConflict(classXml('Foo'), /Foo make.*/))
  expect(await ops.renameElement({ ...FOO, newName: 'Baz' })).toMatchObject({
    ok: false,
    reason: `${CLASSES}/Foo.xml has merge conflicts — resolve them in the editor first`,
  })
  expect(existsSync(file)).toBe(true)
})

// Each case states only what differs from renaming the class Foo to "Bar". "FOO" and "LOCKED" show
// that names are compared regardless of case, "Status" that a type other than the renamed one can
// take a name, and 82 characters are one over the limit. "Cust.Fleet" isn't in the index, so its
// refusals show that names are checked before the lookup. For "AxForm" the message mentions the
// table, because its row precedes that of the class.
test.each([
  [{ newName: ' ' }, 'needs (name, axType, newName)'],
  [{ axType: 'AxMap' }, 'rename is unsupported for AxMap'],
  [{ newName: 'Con' }, 'invalid new element name: "Con" is a reserved'],
  [{ newName: 'FOO' }, 'equals the current name'],
  [{ name: 'Nothing' }, 'is unresolved'],
  [{ axType: 'AxForm' }, '"Foo" is a AxTable, not a AxForm'],
  [{ name: 'Outside' }, 'does not stay inside the AOT root'],
  [{ name: 'Theirs' }, 'Microsoft model "Core" (publisher Microsoft)'],
  [{ name: 'Guessed' }, '(publisher (unknown — Application* prefix))'],
  [{ name: 'Gone' }, 'not found on disk'],
  [{ name: 'Locked' }, 'is read-only'],
  [{ newName: 'Fleet Setup 2' }, 'an element name must be an identifier'],
  [{ name: 'Cust.Fleet', newName: 'Fleet' }, 'must begin with "Cust."'],
  [{ name: 'Cust.Fleet', newName: 'Cust.a..b' }, 'what follows "Cust." must be an identifier'],
  [{ newName: 'LOCKED' }, `LOCKED.xml already exists in ${CLASSES}`],
  [{ newName: 'Theirs' }, 'AxClass "Theirs" already exists in model "Core"'],
  [{ newName: 'Status' }, 'AxEnum "Status" already exists in model "Mine"'],
  [{ newName: 'F'.repeat(82) }, 'must be 81 characters or fewer'],
  [{ name: 'Broken' }, 'the XML <Name> rewrite was refused'],
  [{ name: 'Foo_Extension' }, 'the name of an extension class must end in "_Extension"'],
])('the rename %j is refused', async (request, reason) => {
  const { ops, root, broadcast } = setUp()
  expect(await ops.renameElement({ ...FOO, newName: 'Bar', ...request })).toMatchObject({
    ok: false,
    reason: expect.stringContaining(reason),
  })
  // The listing proves that no file was moved or created, and that no temporary file stayed
  // behind.
  expect(readdirSync(join(root, CLASSES)).sort()).toEqual([
    'Broken.xml',
    'Foo.xml',
    'Foo_Extension.xml',
    'Locked.xml',
  ])
  expect(broadcast).not.toHaveBeenCalled()
})

test.each<[Partial<ElementOpsDependencies>, string]>([
  [{ mutationUnavailable: () => 'not under UDE' }, 'not under UDE'],
  [{ aotRoot: () => '' }, 'no AOT root is configured'],
  [{ trash: () => Promise.reject(new Error('no bin')) }, 'the recycle bin is unavailable (no bin)'],
])('a refused delete leaves the projects alone (%#)', async (overrides, reason) => {
  const { ops, workspace, read } = setUp(overrides)
  expect(await ops.deleteElement(FOO)).toEqual({ ok: false, reason: expect.stringContaining(reason) })
  // The projects may change only once the file is in the recycle bin. Otherwise a failed deletion
  // would leave an existing element without its references.
  expect(read(workspace, 'B/B.rnrproj')).toContain('"FOO"')
})

test('of two overlapping renames one wins, and a name that only the index still lists is free', async () => {
  // Without a workspace there are no projects to update, hence the count of 0.
  const { ops } = setUp({ workspaceRoot: () => null })
  // Both start before either has ended and want to move the same file. Once the first has moved
  // it, the second has nothing left to rename and must be refused.
  const results = await Promise.all(
    ['Gone', 'Other'].map((newName) => ops.renameElement({ ...FOO, newName })),
  )
  expect(results).toMatchObject([{ ok: true, refsUpdated: 0 }, { ok: false }])
})

test('a rename may take a name from a model that is never used together with this one', async () => {
  const models = ['Mine', 'Core'].map((name) => ({
    name,
    module: name,
    descriptor_path: `${name}/Descriptor/${name}.xml`,
    publisher: null,
    layer: null,
    display_name: null,
    version: null,
  }))
  // The graph is ready and has no references between the two models, so their elements can't
  // clash. With the default graph, which isn't ready, the same new name is refused in the table
  // above.
  const { ops } = setUp({}, { ready: true, models, references: [] })
  expect(await ops.renameElement({ ...FOO, newName: 'Theirs' })).toMatchObject({ ok: true })
})

// In turn: escaped text with a comment that looks like a declaration, a comment that spans two
// CDATA sections and a nested class of the same name, a declaration stored as a method behind an
// attribute, a class that only extends Foo, and an empty declaration. The last two contain no
// NAME, so they must come back unchanged.
test.each([
  '<Declaration>/// &lt;b&gt;class Foo&#xD;\ninterface NAME {}</Declaration>',
  '<Declaration><![CDATA[/* ]]]]><![CDATA[> */ class NAME { class Foo {} }]]></Declaration>',
  '<Methods><Method><Name>classDeclaration</Name><Source><![CDATA[[Form] class NAME {}]]></Source></Method></Methods>',
  '<Declaration><![CDATA[class Other extends Foo {}]]></Declaration>',
  '<Declaration />',
])('only the declared name changes in %s', (source) => {
  const xml = (name: string) => `<Ax><SourceCode>${source.replace('NAME', name)}</SourceCode></Ax>`
  // The declaration says "fOO" while "Foo" is to be renamed, so the match must ignore case.
  expect(renameDeclaration(xml('fOO'), 'Foo', 'Bar')).toBe(xml('Bar'))
})
