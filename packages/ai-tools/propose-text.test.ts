import { readdirSync, readFileSync } from 'node:fs'
import { join } from 'node:path'
import { fileURLToPath } from 'node:url'
import { generateClassExtension } from '@tarn-forge/scaffolding'
import { readMetadata } from '@tarn-forge/xml-metadata'
import { expect, test } from 'vitest'
import { proposeText } from './propose-text'
import { recordView } from './record-view'

const SAMPLES = fileURLToPath(new URL('../../samples', import.meta.url))
const EDT = '<AxEdt><Name>Id</Name><Label>Old</Label><ReferenceTable>Car</ReferenceTable></AxEdt>'
const field = (name: string) => `<AxTableField><Name>${name}</Name></AxTableField>`
const table = (...names: string[]) =>
  `<AxTable><Name>Car</Name><Fields>${names.map(field).join('')}</Fields></AxTable>`
const fields = (AxTableField: unknown) => ({ raw: { AxTable: { Fields: { AxTableField } } } })
const query = (...names: string[]) =>
  `<AxQuery><Name>Q</Name><Methods>${names.map((name) => `<Method><Name>${name}</Name></Method>`).join('')}</Methods></AxQuery>`
const asSent = (text: string) => JSON.parse(JSON.stringify(recordView(readMetadata(text))))

test('every sample is unchanged when its record is written back', () => {
  const paths = readdirSync(SAMPLES, { recursive: true, encoding: 'utf8' }).filter((path) =>
    path.endsWith('.xml'),
  )
  const changed = paths.filter((path) => {
    const text = readFileSync(join(SAMPLES, path), 'utf8')
    return proposeText(text, asSent(text)) !== text
  })
  expect(paths).not.toEqual([])
  expect(changed).toEqual([])
})

test('a new file is laid out like a generated one', () => {
  const { xml } = generateClassExtension({ targetClass: 'Car', methods: [{ source: 'void park()\n{\n}' }] })
  expect(proposeText(null, asSent(xml))).toBe(xml)
})

test('a new file declares the prefix of i:type', () =>
  expect(proposeText(null, fields({ '@_i:type': 'AxTableFieldInt', Name: 'A' }))).toContain(
    '<AxTable xmlns:i=',
  ))

test('a cut record says so and loses nothing when it is written back', () => {
  const methods = ['a', 'b', 'c'].map((name) => ({ name, source: name.repeat(30_000) }))
  const text = proposeText(null, { type: 'AxClass', name: 'Big', methods })
  expect(asSent(text)).toMatchObject({ methods: [{ name: 'a' }], cut: expect.stringContaining('b, c') })
  expect(proposeText(text, asSent(text))).toBe(text)
})

test('X++ without its outer line breaks gets those of the old source, or else of the platform', () => {
  const text = (declaration: string, ...sources: string[]) => {
    const methods = sources.map((source, index) => ({ name: 'ab'.charAt(index), source }))
    return proposeText(null, { type: 'AxClass', name: 'Car', declaration, methods })
  }
  const methods = [
    { name: 'a', source: 'int a()\n{\n}' },
    { name: 'b', source: 'void b()\n{\n}' },
  ]
  expect(
    proposeText(text('\nclass Car\n{\n}\n', '\nvoid a()\n{\n}\n'), {
      declaration: 'class Car\n{\n}',
      methods,
    }),
  ).toBe(text('\nclass Car\n{\n}\n', '\nint a()\n{\n}\n', '\nvoid b()\n{\n}\n\n'))
})

test.each([
  [EDT, { label: 'New', sourceText: '<AxEdt/>' }, EDT.replace('Old', 'New')],
  [EDT, { raw: { AxEdt: { ReferenceTable: null } } }, '<AxEdt><Name>Id</Name><Label>Old</Label></AxEdt>'],
  [table('A'), fields({ Name: 'B' }), table('A', 'B')],
  [query('a'), { raw: { AxQuery: { Methods: { Method: { Name: 'b' } } } } }, query('a', 'b')],
  [table('A', 'B'), fields([{ Name: 'A', remove: true }]), table('B')],
  [table('A', 'B'), fields([{ Name: 'B' }, { Name: 'A' }]), table('B', 'A')],
])('%s with %j', (current, sent, expected) => expect(proposeText(current, sent)).toBe(expected))

test.each([
  ['<AxEdt>', { label: 'New' }, 'not readable XML'],
  [EDT, { type: 'AxClass' }, 'root element is AxEdt, not AxClass'],
  [table('A'), { label: 'New' }, 'has no "label"'],
  [table('A'), { methods: [{ name: 'find' }] }, 'needs a source'],
  [table('A'), { fields: [{ name: 'B' }] }, 'has no "fields"'],
  [table('A'), fields({ DataField: 'A', remove: true }), 'only on list items with a Name'],
  [null, { type: 'AxTable', name: 'Car' }, 'also raw'],
])('%s with %j is refused', (current, sent, reason) =>
  expect(() => proposeText(current, sent)).toThrow(reason),
)
