/*
 * Runs proposeText in memory on sample files and on small hand-built XML strings, and compares the
 * result as exact text wherever formatting matters. Most tests turn stored XML into the record a
 * model would see, change or keep it, and lay it over the stored text, or over null for a new
 * file. The samples are read once when the module loads and shared by the tests, which never write
 * to disk. Later tables cover how lists merge and which input is refused.
 */
import { readdirSync, readFileSync } from 'node:fs'
import { dirname, join } from 'node:path'
import { fileURLToPath } from 'node:url'
import { generateClassExtension } from '@tarn-forge/scaffolding'
import { buildForm } from '@tarn-forge/scaffolding/builders/form-builder'
import { buildTable } from '@tarn-forge/scaffolding/builders/table-builder'
import { readMetadata } from '@tarn-forge/xml-metadata'
import { escapeText } from '@tarn-forge/xml-metadata/write-xml'
import { expect, test } from 'vitest'
import { proposeText } from './propose-text'
import { recordView } from './record-view'

/**
 * Resolved from this module's own location, so the tests don't depend on the working directory.
 */
const SAMPLES = fileURLToPath(new URL('../../samples', import.meta.url))
const EDT = '<AxEdt><Name>Id</Name><Label>Old</Label><ReferenceTable>Car</ReferenceTable></AxEdt>'
const fieldType = { '@_i:type': 'AxTableFieldInt' }
/**
 * The spelling, including the empty xmlns, has to equal what the writer emits for an added field,
 * because results are compared with toBe.
 */
const field = (name: string) =>
  `<AxTableField xmlns="" i:type="AxTableFieldInt"><Name>${name}</Name></AxTableField>`
const table = (...names: string[]) =>
  `<AxTable><Name>Car</Name><Fields>${names.map(field).join('')}</Fields></AxTable>`
/**
 * The parameter's name becomes the tag through shorthand properties. A single object stands for a
 * list of one, as it does in parsed XML.
 */
const fields = (AxTableField: unknown) => ({ raw: { AxTable: { Fields: { AxTableField } } } })
const query = (...names: string[]) =>
  `<AxQuery><Name>Q</Name><Methods>${names.map((name) => `<Method><Name>${name}</Name></Method>`).join('')}</Methods></AxQuery>`
/**
 * These entries have no Name, so they exercise matching by DataField.
 */
const sourceFields = (...names: string[]) =>
  `<AxForm><Name>F</Name><Fields>${names.map((name) => `<Field xmlns=""><DataField>${name}</DataField></Field>`).join('')}</Fields></AxForm>`
const sentSourceFields = (Field: unknown) => ({ raw: { AxForm: { Fields: { Field } } } })
/**
 * The name sits one level down, in MenuElement, so matching has to look inside each list item.
 */
const menuExtension = (...names: string[]) =>
  `<AxMenuExtension><Elements>${names.map((name) => `<AxMenuExtensionElement xmlns=""><MenuElement xmlns="" i:type="M"><Name>${name}</Name></MenuElement></AxMenuExtensionElement>`).join('')}</Elements></AxMenuExtension>`
const sentMenuItems = (Name: string) => ({
  raw: {
    AxMenuExtension: { Elements: { AxMenuExtensionElement: { MenuElement: { '@_i:type': 'M', Name } } } },
  },
})
/**
 * Parts with only an Id have no key to match by, which makes the whole list be replaced.
 */
const unnamedParts = (...ids: string[]) =>
  `<AxForm xmlns="V6"><Name>F</Name><Parts>${ids.map((id) => `<Part xmlns=""><Id>${id}</Id></Part>`).join('')}</Parts></AxForm>`
/**
 * The JSON round trip drops undefined properties, as happens on the way to a model, and yields a
 * fresh object that a test may change.
 */
const asSent = (text: string) => JSON.parse(JSON.stringify(recordView(readMetadata(text))))
/**
 * Backslashes become slashes so that lookups such as 'AxForm/DemoBranchTable.xml' also work on
 * Windows.
 */
const samples = readdirSync(SAMPLES, { recursive: true, encoding: 'utf8' })
  .filter((path) => path.endsWith('.xml'))
  .map((path) => ({ path: path.replaceAll('\\', '/'), text: readFileSync(join(SAMPLES, path), 'utf8') }))
const sampleText = (name: string) => samples.find(({ path }) => path.endsWith(name))!.text

// Each transform rewrites the stored text into another spelling of XML, such as
// `<Methods></Methods>` for `<Methods />`. Sending back an unchanged record must keep that
// spelling to the last character, so a small edit never reformats the rest of a file.
test.each<[string, (text: string) => string]>([
  ['the platform form', (text) => text],
  ['a byte-order mark and CR LF', (text) => `\uFEFF${text.replaceAll('\n', '\r\n')}\r\n`],
  ['two spaces', (text) => text.replaceAll('\t', '  ')],
  ['comments', (text) => text.replaceAll('</Name>', '<!-- a --></Name><!-- b -->')],
  ['tags on one line', (text) => text.replace(/>\s+</g, '><')],
  ['other empty elements', (text) => text.replace(/<(\w+)([^<>]*) \/>/g, '<$1$2></$1>')],
  ['escaped code', (text) => text.replace(/<!\[CDATA\[(.*?)\]\]>/gs, (_, code) => escapeText(code))],
  ['names in CDATA', (text) => text.replace(/<Name>(.*)<\/Name>/g, '<Name><![CDATA[$1]]></Name>')],
  ['empty code', (text) => text.replace(/<!\[CDATA\[.*?\]\]>/gs, '<![CDATA[]]>')],
  ['no types and namespaces', (text) => text.replace(/\s(xmlns|i:type)="[^"]*"/g, '')],
])('files with %s are unchanged when their records are written back', (_form, transform) => {
  const changed = samples.filter(({ path, text }) => {
    // The record is read from the transformed text, not from the sample, since some transforms
    // change the content too, for example by emptying the code.
    const stored = transform(text)
    return proposeText(path, stored, asSent(stored)) !== stored
  })
  // With no samples found, the list of changed files would be empty as well and the test would
  // pass without checking anything.
  expect(samples).not.toEqual([])
  expect(changed.map(({ path }) => path)).toEqual([])
})

test('a copy under a new name differs only in the name', () => {
  for (const { path, text } of samples) {
    const sent = asSent(text)
    // The tree has one root tag, whose name differs per element type, so the root is taken by
    // position.
    const root = sent.raw && Object.values<Record<string, unknown>>(sent.raw)[0]
    if (root) root.Name = 'Copy_Extension'
    if (sent.name) sent.name = 'Copy_Extension'
    // Without the g flag only the first Name, that of the element, is replaced. In the second
    // pattern, s lets the search cross lines, and m ties the header to the start of a line, after
    // optional modifiers such as `public final`.
    const copy = text
      .replace(/<Name>.*<\/Name>/, '<Name>Copy_Extension</Name>')
      .replace(/(<SourceCode>.*?^(?:\w+ )*?(?:class|interface) )\w+/ms, '$1Copy_Extension')
    // The current text is null, so nothing can be copied from the sample and the whole layout must
    // come from the writer. The directory is kept because a new file must lie in its type's
    // folder.
    expect(proposeText(join(dirname(path), 'Copy_Extension.xml'), null, sent), path).toBe(copy)
  }
})

test('a copied map declares its new name', () => {
  // Here the class header is sent inside the tree and not as the declaration field, and it still
  // says Car. The rename works on the finished text, so it covers this case too.
  const raw = { AxMap: { Name: 'Copy', SourceCode: { Declaration: 'class Car\n{\n}' } } }
  expect(proposeText('AxMap/Copy.xml', null, { raw })).toContain('class Copy\n')
})

test('a new file is laid out like a generated one', () => {
  const { xml } = generateClassExtension({ targetClass: 'Car', methods: [{ source: 'void park()\n{\n}' }] })
  expect(proposeText('AxClass/Car_Extension.xml', null, asSent(xml))).toBe(xml)
})

test('what is added to a form gets the form of the existing parts', () => {
  const form = sampleText('AxForm/DemoBranchTable.xml')
  // No namespaces, type attributes or empty lists are sent; the snapshot shows which of them get
  // added.
  const sent = {
    AxForm: {
      SourceCode: {
        DataSources: {
          DataSource: { Name: 'Line', Methods: { Method: { Name: 'init', Source: 'void init()\n{\n}' } } },
        },
      },
      DataSources: { AxFormDataSource: { Name: 'Line', Table: 'DemoLine' } },
      Design: {
        Caption: 'Branches & lines',
        ViewEditMode: 'View',
        Controls: { AxFormControl: { Name: 'LineGroup', Type: 'Group' } },
      },
    },
  }
  const changed = proposeText('AxForm/DemoBranchTable.xml', form, { raw: sent })
  // Lines that also occur somewhere in the stored form are dropped, so braces and repeated opening
  // tags don't show up in the snapshot. Indentation counts here, as trimming comes later.
  const added = changed.split('\n').filter((line) => !form.split('\n').includes(line))
  expect(added.map((line) => line.trim())).toMatchInlineSnapshot(`
    [
      "<DataSources xmlns="">",
      "<DataSource>",
      "<Name>Line</Name>",
      "<Methods>",
      "<Method>",
      "<Name>init</Name>",
      "<Source><![CDATA[",
      "void init()",
      "</Method>",
      "</Methods>",
      "<Fields />",
      "</DataSource>",
      "</DataSources>",
      "<Name>Line</Name>",
      "<Table>DemoLine</Table>",
      "<Fields />",
      "<Caption xmlns="">Branches &amp; lines</Caption>",
      "<ViewEditMode xmlns="">View</ViewEditMode>",
      "<Name>LineGroup</Name>",
      "<Controls />",
    ]
  `)
})

// Dialog is sent without a version and gets 1.2 and the style Dialog. The change to Task sends
// version 1.1, which wins over the default; no style is sent, so the old one is deleted instead of
// staying behind with the new pattern.
test('a new pattern brings its version and style, unless they were sent', () => {
  const design = (design: object) => ({ name: 'Car', raw: { AxForm: { Design: design } } })
  const form = proposeText('AxForm/Car.xml', null, design({ Pattern: 'Dialog', Controls: '' }))
  expect(form).toMatch(/>Dialog<.*<PatternVersion xmlns="">1.2<.*<Style xmlns="">Dialog</s)
  const task = proposeText('AxForm/Car.xml', form, design({ Pattern: 'Task', PatternVersion: '1.1' }))
  // The dot doesn't match line breaks, so the last replacement removes just the Style line and the
  // white space before it.
  expect(task).toBe(
    form
      .replace('>Dialog<', '>Task<')
      .replace('1.2', '1.1')
      .replace(/\s*<Style.*/, ''),
  )
})

test('a new element is completed to what the wizard makes of the same input', () => {
  // The lookups find nothing, so the builders work from the given input alone, as proposeText
  // does.
  const types = {
    edt: () => undefined,
    field: () => undefined,
    dataSourceFields: () => undefined,
    reportDesign: () => undefined,
  }
  const [table] = buildTable({ name: 'Car', fields: [{ name: 'A', type: 'int' }] }, types)
  const [form] = buildForm({ name: 'Car', pattern: 'none', caption: 'Cars' }, types)
  const propose = (type: string, root: object) =>
    proposeText(`${type}/Car.xml`, null, { name: 'Car', raw: { [type]: root } })
  expect(propose('AxTable', { Fields: { AxTableField: { ...fieldType, Name: 'A' } } })).toBe(table?.xml)
  expect(propose('AxForm', { Design: { Caption: 'Cars' } })).toBe(form?.xml)
  expect(
    propose('AxMenu', { Elements: { AxMenuElement: { '@_i:type': 'AxMenuElementSubMenu', Name: 'A' } } }),
  ).toMatch(/ xmlns="\S+V1">.*<AxMenuElement xmlns="".*<Elements \/>/s)
  // Only Type is sent; the expected i:type AxFormGroupControl is derived from Group.
  const added = { Name: 'Added', FormControl: { Name: 'Main', Type: 'Group' } }
  expect(propose('AxFormExtension', { Controls: { AxFormExtensionControl: added } })).toMatch(
    /<FormControl xmlns=""\s+i:type="AxFormGroupControl">.*<FormControlExtension\s+i:nil="true" \/>\s*<Controls \/>/s,
  )
})

test('a cut record says so and loses nothing when it is written back', () => {
  // One source of 30,000 characters fits into a view, but two don't, so b and c are left out whole
  // and named in the cut note.
  const methods = ['a', 'b', 'c'].map((name) => ({ name, source: name.repeat(30_000) }))
  const text = proposeText('AxClass/Big.xml', null, { type: 'AxClass', name: 'Big', methods })
  expect(asSent(text)).toMatchObject({ methods: [{ name: 'a' }], cut: expect.stringContaining('b, c') })
  // The sent record holds only method a and the cut note. The note is ignored, and methods that
  // weren't sent stay as stored.
  expect(proposeText('AxClass/Big.xml', text, asSent(text))).toBe(text)
})

test('X++ without its outer line breaks gets those of the old source, or else of the platform', () => {
  const path = 'AxClass/Car.xml'
  const text = (declaration: string, ...sources: string[]) => {
    const methods = sources.map((source, index) => ({ name: 'ab'.charAt(index), source }))
    return proposeText(path, null, { type: 'AxClass', name: 'Car', declaration, methods })
  }
  const methods = [
    { name: 'a', source: 'int a()\n{\n}' },
    { name: 'b', source: 'void b()\n{\n}' },
  ]
  // The header and method a take the single breaks of their stored text. Method b has no old
  // source and is expected with one break before and two after.
  expect(
    proposeText(path, text('\nclass Car\n{\n}\n', '\nvoid a()\n{\n}\n'), {
      declaration: 'class Car\n{\n}',
      methods,
    }),
  ).toBe(text('\nclass Car\n{\n}\n', '\nint a()\n{\n}\n', '\nvoid b()\n{\n}\n\n'))
})

// The path fits none of these elements, which is allowed because the folder is checked only for
// new files and the file name only when the element's name changes. Sending B alone appends it
// after A, while sending B and then A also reorders the stored entries. A sent sourceText is
// ignored, and null deletes a child.
test.each([
  [EDT, { label: 'New', sourceText: '<AxEdt/>' }, EDT.replace('Old', 'New')],
  [EDT, { raw: { AxEdt: { ReferenceTable: null } } }, '<AxEdt><Name>Id</Name><Label>Old</Label></AxEdt>'],
  [table('A'), fields({ ...fieldType, Name: 'B' }), table('A', 'B')],
  [query('a'), { raw: { AxQuery: { Methods: { Method: { Name: 'b' } } } } }, query('a', 'b')],
  [table('A', 'B'), fields([{ Name: 'A', remove: true }]), table('B')],
  [table('A', 'B'), fields([{ Name: 'B' }, { Name: 'A' }]), table('B', 'A')],
  [sourceFields('A'), sentSourceFields({ DataField: 'B' }), sourceFields('A', 'B')],
  [sourceFields('A', 'B'), sentSourceFields({ DataField: 'A', remove: true }), sourceFields('B')],
  [menuExtension('A'), sentMenuItems('B'), menuExtension('A', 'B')],
  [unnamedParts('1', '2'), { raw: { AxForm: { Parts: { Part: { Id: '3' } } } } }, unnamedParts('3')],
])('%s with %j', (current, sent, expected) =>
  expect(proposeText('AxTable/Other.xml', current, sent)).toBe(expected),
)

test.each([
  [['void a() {}', 'void A() {}'], 'method "a" twice'],
  [['void other() {}'], 'declares "other"'],
])('a new class with the methods %j is refused', (sources, reason) => {
  // The names a and A differ only in case, which counts as the same method.
  const methods = sources.map((source, index) => ({ name: 'aA'.charAt(index), source }))
  expect(() => proposeText('AxClass/Car.xml', null, { type: 'AxClass', name: 'Car', methods })).toThrow(
    reason,
  )
})

// Reasons are matched as parts of the message. The lower-case folder still counts as AxTable, so
// new tables get past the folder check and fail on their own fault, while a new AxClass is stopped
// there. An empty methods list is refused for a menu too, because the presence of the field
// decides, not its content.
test.each([
  ['<AxEdt>', { label: 'New' }, 'not readable XML'],
  [EDT, { type: 'AxClass' }, 'root element is AxEdt, not AxClass'],
  [EDT, { name: 'Other' }, 'must be that of its file Car.xml'],
  [table('A'), { label: 'New' }, 'has no "label"'],
  [table('A'), { methods: [{ name: 'find' }] }, 'needs a source'],
  [table('A'), { fields: [{ name: 'B' }] }, 'has no "fields"'],
  [table('A'), fields({ DataField: 'A', remove: true }), 'only on list items with a Name'],
  [table('A'), fields({ ...fieldType, Name: 'ModifiedBy' }), 'if its property ModifiedBy is Yes'],
  [table('A'), fields({ ...fieldType, Name: 'Net weight' }), 'not a valid X++ identifier'],
  [
    null,
    { name: 'Car', ...fields(['A', 'a'].map((Name) => ({ ...fieldType, Name }))) },
    'duplicate name "A"',
  ],
  [EDT, { baseType: 'enum' }, 'has the base type enum, but names no enum'],
  ['<AxEnum><Name>Car</Name></AxEnum>', { raw: { AxEnum: { IsExtensible: 'true' } } }, 'must be off'],
  [table('A'), fields({ Name: 'B' }), 'needs "@_i:type": AxTableFieldContainer'],
  ['<AxForm><Name>Car</Name></AxForm>', { declaration: 'class Car {}' }, 'its method "classDeclaration"'],
  ['<AxMenu><Name>Car</Name></AxMenu>', { methods: [] }, 'has no "methods"'],
  [null, { type: 'AxTable', name: 'Car' }, 'also raw'],
  [null, { type: 'AxClass', name: 'Car' }, 'belong in the folder AxClass'],
  [null, { name: 'Bus', raw: { AxTable: {} } }, 'not "Bus"'],
])('%s with %j is refused', (current, sent, reason) =>
  expect(() => proposeText('DemoFleet/DemoFleet/axtable/Car.xml', current, sent)).toThrow(reason),
)
