import { expect, test } from 'vitest'
import { emptyProjectData, isMergeableProjectDocument, mergeProject, parseProject, serializeProject } from '.'

const added = { name: 'New', axType: 'AxTable', folder: 'A\\B' }
const item = (name: string) => `<XppElement Include="${name}"><AxType>AxClass</AxType></XppElement>`
const fresh = serializeProject({ ...emptyProjectData(), model: 'M' })
const properties = /<PropertyGroup>.*<\/PropertyGroup>/s.exec(fresh)![0]

test('a new file reads back and is rewritten unchanged', () => {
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

test('hand-written values are read leniently', () => {
  const text = `<Project><!-- <XppModel>Old</XppModel>${item('Old')} --><![CDATA[${item('Data')}]]>
    <XppModelLayer> </XppModelLayer><XppModel Label="a>b">M<!-- c -->&#x41;&#66;&nope;&</XppModel >
    <XppCompany><![CDATA[a&amp;<b]]></XppCompany><XppStartupObject/>
    <XppStartupObjectType>output_menu-item</XppStartupObjectType>
    <XppSynchronizeDatabaseOnBuild> TRUE </XppSynchronizeDatabaseOnBuild>
    <XppElement include=' A ' AxType="AxForm" Folder="/x//y"><AxType>AxTable</AxType></XppElement>
    <XppElement Include="B" AxType="AxEnum" Folder="../x" />${item(' ')}</Project>`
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

test('a rewrite changes only the managed properties and the items', () => {
  const file = (managed: string, first: string, second: string) =>
    `\uFEFF<!-- <Project> -->
<Project Label="a>b">
  <?tool it's?>
  <PropertyGroup><Other>1</Other></PropertyGroup>
  ${managed.replace('<XppModel>', '<!-- <XppModel>Old</XppModel> --><Foreign /><XppModel>')}
  <ItemGroup>
${first}    <!-- ${item('Old')} -->
    <Content Include="AxClass\\A" />
  </ItemGroup>
  <ItemGroup>
${second}  </ItemGroup>
</Project>`.replaceAll('\n', '\r\n')
  const before = file(properties, '', `    ${item('A')}\n`).replace('<ItemGroup>', `$&${item('B')}`)
  const after = mergeProject(before, { ...parseProject(before), guid: '', company: '$&', elements: [added] })
  const newItem = `      <XppElement Include="New">
        <AxType>AxTable</AxType>
        <Folder>A\\B</Folder>
      </XppElement>
`
  expect(after).toBe(
    file(
      properties.replace('<XppCompany>', (tag) => `${tag}$&amp;`),
      newItem,
      '',
    ),
  )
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
  expect(parseProject(after)).toEqual(data)
  expect(mergeProject(after, data)).toBe(after)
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
    const damaged = `<Project><ItemGroup>${opening.repeat(1_000_000 / opening.length)}</ItemGroup></Project>`
    const start = performance.now()
    isMergeableProjectDocument(damaged)
    // Quadratic time would be minutes.
    expect(performance.now() - start).toBeLessThan(2000)
  },
)
