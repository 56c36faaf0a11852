/*
 * Checks reading, merging and renaming in project files, using texts held in strings. Most tests
 * take one path: a text is parsed into data, a copy of the data is changed, the merge writes it
 * into the old text, and the result is compared as text or parsed again. This shows both that an
 * edit arrives and that its surroundings stay. The others cover lenient reading, documents that
 * the merge must refuse, and running time on large or damaged input. The shared constants are
 * never modified, so the tests don't depend on their order.
 */
import { diffLines } from 'diff'
import { expect, test } from 'vitest'
import {
  emptyProjectData,
  isMergeableProjectDocument,
  mergeProject,
  type ProjectData,
  parseProject,
  renameStartupObject,
  serializeProject,
} from '.'

const added = { name: 'New', axType: 'AxTable', folder: 'A\\B' }
/**
 * The name goes in unescaped, so it must not contain XML special characters. The item stays on one
 * line, which makes edits meet neighbours without a line break between them.
 */
const item = (name: string) => `<XppElement Include="${name}"><AxType>AxClass</AxType></XppElement>`
const fresh = serializeProject({ ...emptyProjectData(), model: 'M' })

test('a new file reads back and is rewritten unchanged', () => {
  // The company would expose a replacement string that expands "$&", and an "&amp;" that is
  // decoded twice or not escaped. The layer stays null, which is written as an empty value and
  // must read back as null.
  const data = {
    ...emptyProjectData(),
    company: `$& <"a'> &amp;`,
    publisher: 'Contoso',
    syncDbOnBuild: true,
    elements: [added, { name: 'Q"&', axType: 'AxForm', folder: '' }],
  }
  const text = serializeProject(data)
  expect(parseProject(text)).toEqual(data)
  expect(mergeProject(text, data)).toBe(text)
})

test('new references go to their places in the order of names', () => {
  const refs = (names: string[]) => names.map((name) => ({ name, axType: 'AxClass', folder: '' }))
  const data = { ...emptyProjectData(), elements: refs(['Zebra', 'b', 'D']) }
  const text = serializeProject(data)
  // The new names come last because the merge pairs items with references from the front and
  // treats the remainder as additions.
  const elements = [...data.elements, ...refs(['c', 'E', 'a', 'Zz', 'Aa'])]
  const merged = mergeProject(text, { ...data, elements })!
  // Existing items keep their unsorted order. "a" and "Aa" precede every existing name, so they go
  // to the start; "c" follows "b", "E" follows "D", and "Zz" follows "Zebra".
  const expected = refs(['a', 'Aa', 'Zebra', 'Zz', 'b', 'c', 'D', 'E'])
  expect(merged).toBe(serializeProject({ ...data, elements: expected }))
})

test('hand-written values are read leniently', () => {
  // No property is inside a property group here, so each value comes from the search of the whole
  // text. The comment and the CDATA section at the start hold decoys that must not be found.
  const text = `<Project><!-- <XppModel>Old</XppModel>${item('Old')} --><![CDATA[${item('Data')}]]>
    <XppModelLayer> </XppModelLayer><XppPartition>
    </XppPartition><XppModel Label="a>b">M<!-- c -->&#x41;&#66;&nope;&</XppModel >
    <XppCompany><![CDATA[a&amp;<b]]></XppCompany><XppStartupObject/>
    <XppStartupObjectType>output_menu-item</XppStartupObjectType>
    <XppSynchronizeDatabaseOnBuild> TRUE </XppSynchronizeDatabaseOnBuild>
    <XppElement include=' A ' AxType="AxForm" Folder="/x//y"><AxType>AxTable</AxType></XppElement>
    <XppElement Include="B" AxType="AxEnum" Folder="../x" />${item(' ')}</Project>`
  // In the model, the comment is dropped and the two numeric references become "AB", while the
  // unknown entity and the bare "&" stay. CDATA is not decoded, so the company keeps "&amp;". The
  // AxType attribute wins over the child element, and the item with a blank name is skipped.
  expect(parseProject(text)).toEqual({
    ...emptyProjectData(),
    guid: '',
    model: 'MAB&nope;&',
    company: 'a&amp;<b',
    startupObjectType: 'Output menu item',
    syncDbOnBuild: true,
    elements: [
      { name: 'A', axType: 'AxForm', folder: 'x\\y' },
      { name: 'B', axType: 'AxEnum', folder: '' },
    ],
  })
})

const OFFICE = `\uFEFF<?xml version="1.0" encoding="utf-8"?>
<Project ToolsVersion="14.0" xmlns="http://schemas.microsoft.com/developer/msbuild/2003">
  <!-- <XppModel>Old</XppModel> -->
  <PropertyGroup>
    <Configuration Condition=" '$(Configuration)' == '' ">Debug</Configuration>
    <ProjectGuid>{1b5e}</ProjectGuid>
    <XppModel Condition="'$(XppModel)' == ''">Fleet</XppModel>
  </PropertyGroup>
  <PropertyGroup Condition="'$(Configuration)|$(Platform)' == 'Debug|AnyCPU'">
    <XppCompany Label="a>b">usmf<!-- test company --></XppCompany>
    <XppSynchronizeDatabaseOnBuild>True</XppSynchronizeDatabaseOnBuild>
    <XppStartupObjectType>output_menu_item</XppStartupObjectType>
  </PropertyGroup>
  <PropertyGroup Condition="'$(Configuration)|$(Platform)' == 'Release|AnyCPU'">
    <XppCompany>dat</XppCompany>
    <XppSynchronizeDatabaseOnBuild>False</XppSynchronizeDatabaseOnBuild>
  </PropertyGroup>
  <ItemGroup>
    <XppElement Include='Car' AxType="AxTable" Folder="Data/Main" Review="open" /> <!-- first -->
    <Content Include="notes.txt" />
    <XppElement Include="Setup">
      <AxType>AxClass</AxType><Folder>Data</Folder>
      <Owner>Ann</Owner>
    </XppElement>
  </ItemGroup>
  <Import Project="$(MSBuildBinPath)\\Microsoft.Common.targets" />
</Project>`.replaceAll('\n', '\r\n')

type Edit = (data: ProjectData) => Partial<ProjectData>
/**
 * Replaces one element in a copy of the list. The length stays the same, so the merge updates the
 * item in place instead of removing and adding.
 */
const withElement =
  (index: number, change: object): Edit =>
  ({ elements }) => ({ elements: elements.with(index, { ...elements[index]!, ...change }) })

// The first row expects no difference although its data differs: a publisher is not added to a
// file without one, and an empty GUID never replaces an existing one.
test.each<[string, Edit, string[]]>([
  ['nothing', () => ({ publisher: 'Contoso', guid: '' }), []],
  [
    'a company',
    () => ({ company: '$&' }),
    [
      '-    <XppCompany Label="a>b">usmf<!-- test company --></XppCompany>',
      '+    <XppCompany Label="a>b">$&amp;<!-- test company --></XppCompany>',
    ],
  ],
  ['a property that the file lacks', () => ({ partition: 'p' }), ['+    <XppPartition>p</XppPartition>']],
  [
    'an added element',
    ({ elements }) => ({ elements: [...elements, added] }),
    [
      '+    <XppElement Include="New">',
      '+      <AxType>AxTable</AxType>',
      '+      <Folder>A\\B</Folder>',
      '+    </XppElement>',
    ],
  ],
  [
    'a removed element',
    ({ elements }) => ({ elements: elements.slice(0, 1) }),
    [
      '-    <XppElement Include="Setup">',
      '-      <AxType>AxClass</AxType><Folder>Data</Folder>',
      '-      <Owner>Ann</Owner>',
      '-    </XppElement>',
    ],
  ],
  [
    'a renamed element',
    withElement(0, { name: 'Van' }),
    [
      `-    <XppElement Include='Car' AxType="AxTable" Folder="Data/Main" Review="open" /> <!-- first -->`,
      '+    <XppElement Include="Van" AxType="AxTable" Folder="Data/Main" Review="open" /> <!-- first -->',
    ],
  ],
  [
    'a moved element',
    withElement(1, { folder: 'Code' }),
    [
      '-      <AxType>AxClass</AxType><Folder>Data</Folder>',
      '+      <AxType>AxClass</AxType><Folder>Code</Folder>',
    ],
  ],
])('the difference after an edit of %s is only that', (_, edit, expected) => {
  const data = parseProject(OFFICE)
  const after = mergeProject(OFFICE, { ...data, ...edit(data) })!
  // One change can span several lines, so it is split at each CRLF. Only the line's end is
  // trimmed, so wrong indentation still fails.
  const changes = diffLines(OFFICE, after).flatMap(({ added, removed, value }) =>
    added || removed ? value.match(/.*\r\n/g)!.map((line) => (added ? '+' : '-') + line.trimEnd()) : [],
  )
  expect(changes).toEqual(expected)
})

test('a renamed startup object is renamed in every configuration that has it', () => {
  const group = (type: string, name: string) =>
    `<PropertyGroup Condition="x">${type}<XppStartupObject>${name}</XppStartupObject></PropertyGroup>`
  const type = (value: string) => `<XppStartupObjectType>${value}</XppStartupObjectType>`
  // The second group has no type and falls back to the first one in the file, "class". The third
  // has the same name but is a form, so its "Job" is fixed and must survive.
  const file = (name: string) =>
    `<Project>${group(type('class'), name)}${group('', name)}${group(type('Form'), 'Job')}${group('', 'Other')}</Project>`
  expect(renameStartupObject(file('Job'), 'axclass/job', 'Task')).toBe(file('Task'))
})

test('an element is added to a group without a condition', () => {
  // By name alone, "New" would follow "B". The condition rules that group out, so "A" is the only
  // possible anchor.
  const groups = `<ItemGroup>${item('A')}</ItemGroup><ItemGroup Condition="x">${item('B')}</ItemGroup>`
  const after = (text: string) => {
    const data = parseProject(text)
    return mergeProject(text, { ...data, elements: [...data.elements, added] })!
  }
  expect(parseProject(after(`<Project>${groups}</Project>`)).elements.map(({ name }) => name)).toEqual([
    'A',
    'New',
    'B',
  ])
})

test('removing all elements and adding one again uses the same item group', () => {
  const before = serializeProject({ ...emptyProjectData(), guid: '{1}', elements: [added] })
  const without = mergeProject(before, { ...parseProject(before), elements: [] })!
  // Removal takes whole lines, so the group's tags remain on their own lines and the next addition
  // needs no extra line break.
  expect(without).toContain('  <ItemGroup>\n  </ItemGroup>\n')
  expect(mergeProject(without, { ...parseProject(without), elements: [added] })).toBe(before)
})

test.each([
  ['nothing', ''],
  ['a self-closing property group', '<PropertyGroup />'],
  ['an unusual end tag', '<PropertyGroup><XppModel>Old</XppModel></PropertyGroup >'],
  ['a comment in a property', '<PropertyGroup><XppModel>Old<!-- keep --></XppModel></PropertyGroup>'],
  ['a commented-out item', `<!-- keep ${item('Old')} --><ItemGroup>${item('A')}</ItemGroup>`],
  [
    'a comment in an item',
    '<ItemGroup><XppElement Include="A" AxType="T"><!-- keep --></XppElement></ItemGroup>',
  ],
  ['a nested property', '<Target><XppModel>Old</XppModel></Target><PropertyGroup></PropertyGroup>'],
  ['an unclosed element', '<Target><Exec />'],
  ['an unclosed comment', '<!-- keep'],
  ['a stray end tag', '</Oops><ItemGroup></ItemGroup>'],
])('a body with %s takes an edit and is then stable', (_, body) => {
  const before = `<Project>${body}</Project>`
  const read = parseProject(before)
  const data = { ...read, model: 'M', partition: 'p', elements: [...read.elements, added] }
  const after = mergeProject(before, data)!
  // The order of the elements counts too. It holds because "New" sorts after "A", the only name
  // already in these bodies.
  expect(parseProject(after)).toEqual(data)
  expect(mergeProject(after, data)).toBe(after)
  // Equal counts mean that the comment was neither lost nor duplicated; rows without one compare 1
  // with 1.
  expect(after.split('<!-- keep').length).toBe(before.split('<!-- keep').length)
})

test.each([
  ['no root', '<Projects></Projects>'],
  ['a self-closing root', '<Project /></Project>'],
  ['an end tag before the root', '</Project><Project>'],
  ['its end cut off', fresh.slice(0, fresh.indexOf('<XppModel>'))],
  ['items after an unclosed element', `<Project><Target><ItemGroup>${item('A')}</ItemGroup></Project>`],
  ['items in a nested group', `<Project><Choose><ItemGroup>${item('A')}</ItemGroup></Choose></Project>`],
  [
    'an item inside an item',
    `<Project><ItemGroup><XppElement>${item('A')}</XppElement></ItemGroup></Project>`,
  ],
])('a document with %s is not mergeable', (_, text) => {
  expect(isMergeableProjectDocument(text)).toBe(false)
  expect(mergeProject(text, emptyProjectData())).toBeNull()
})

test.each(['<!--', '<![CDATA[', '<?', '<XppElement>', '<XppElement ', `<XppElement '"`])(
  'a damaged file full of "%s" is read in linear time',
  (opening) => {
    // The count may be a fraction, which repeat() rounds down, so each text has about a million
    // characters.
    const damaged = `<Project><ItemGroup>${opening.repeat(1_000_000 / opening.length)}</ItemGroup></Project>`
    const start = performance.now()
    // The result is ignored, since only the time matters here.
    isMergeableProjectDocument(damaged)
    // Quadratic time would be minutes.
    expect(performance.now() - start).toBeLessThan(2000)
  },
)

test('thousands of items are renamed or removed in linear time', () => {
  const text = `<Project><ItemGroup>${item('A').repeat(3_000)}</ItemGroup></Project>`
  const data = parseProject(text)
  const start = performance.now()
  // Equal lengths make this 3,000 updates in place, whereas the empty list below makes 3,000
  // removals.
  const renamed = mergeProject(text, {
    ...data,
    elements: data.elements.map((element) => ({ ...element, name: 'B' })),
  })!
  const emptied = mergeProject(text, { ...data, elements: [] })!
  // Quadratic time would be many seconds.
  expect(performance.now() - start).toBeLessThan(2000)
  // The set reduces the names to the distinct ones, so a single leftover "A" would fail.
  expect(new Set(parseProject(renamed).elements.map(({ name }) => name))).toEqual(new Set(['B']))
  expect(parseProject(emptied).elements).toEqual([])
})
