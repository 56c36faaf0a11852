/*
 * Checks three paths over one XML format: reading a descriptor into an object, writing a new one
 * and patching a stored one. Written and patched results are compared as whole texts, so element
 * order, tabs, line breaks and escapes count as much as the values.
 */
import { expect, test } from 'vitest'
import { parseModelDescriptor, serializeModelDescriptor, updateModelDescriptor } from './index'

const arrays = 'xmlns:d2p1="http://schemas.microsoft.com/2003/10/Serialization/Arrays"'
const descriptor = (children: string) => `<?xml version="1.0" encoding="utf-8"?>
<AxModelInfo xmlns:i="http://www.w3.org/2001/XMLSchema-instance">
${children}</AxModelInfo>
`

test('a descriptor reads under its file name', () => {
  // Spaces in a value are kept, and the empty Publisher yields no field. The version joins just
  // the parts that are present: major 1 and build 0 give 1.0, because "0" is a non-empty string.
  // The string elements count as references whatever their prefix.
  const text = descriptor(
    '<Layer> 14 </Layer><Publisher></Publisher><Name>Other</Name><VersionMajor>1</VersionMajor>' +
      '<VersionBuild>0</VersionBuild><ModuleReferences><a:string>A</a:string><a:string>B</a:string></ModuleReferences>',
  )
  const expected = { name: 'Demo.Fleet', layer: ' 14 ', version: '1.0', moduleReferences: ['A', 'B'] }
  expect(parseModelDescriptor(text, 'C:\\AOT\\Demo.Fleet.xml')).toEqual(expected)
  expect(parseModelDescriptor('<AxClass />', 'Demo.xml')).toBeNull()
})

test('a new descriptor has the elements and the layout of the platform', () => {
  const input = {
    name: ' Demo ',
    versionMajor: '1',
    description: 'a & b',
    displayName: '',
    module: 'DemoSuite',
    moduleReferences: ['A'],
  }
  // The empty displayName still writes its element, while fields that are left out write none. The
  // elements are sorted by tag.
  const expected = descriptor(`	<AppliedUpdates ${arrays} />
	<Description>a &amp; b</Description>
	<DisplayName></DisplayName>
	<InternalsVisibleTo ${arrays} />
	<Locked>false</Locked>
	<ModelModule>DemoSuite</ModelModule>
	<ModelReferences ${arrays}
		i:nil="true" />
	<ModuleReferences ${arrays}>
		<d2p1:string>A</d2p1:string>
	</ModuleReferences>
	<Name>Demo</Name>
	<SolutionId>00000000-0000-0000-0000-000000000000</SolutionId>
	<VersionMajor>1</VersionMajor>
`)
  expect(serializeModelDescriptor(input)).toBe(expected.trimEnd())
  expect(() => serializeModelDescriptor({ name: ' ' })).toThrow(
    'serializeModelDescriptor: model name is required',
  )
})

test('an update changes the lines of its fields only', () => {
  // The stored break is CR LF, with the CR as a character reference because an XML parser turns a
  // literal CR LF into LF.
  const text = (references: string, first = '') =>
    descriptor(`${first}	<Description>old&#xD;\ntext</Description>\n	${references}\n	<Name>D</Name>\n`)
  const none = `<ModuleReferences ${arrays}\n		i:nil="true" />`
  const some = (names: string[]) =>
    `<ModuleReferences ${arrays}>\n${names.map((name) => `		<d2p1:string>${name}</d2p1:string>\n`).join('')}	</ModuleReferences>`
  const update = updateModelDescriptor
  expect(update(text(none), {})).toBe(text(none))
  expect(update(text(none), { customization: 'Allow' })).toBe(
    text(none, '	<Customization>Allow</Customization>\n'),
  )
  expect(update(text(none), { moduleReferences: ['A', 'B'] })).toBe(text(some(['A', 'B'])))
  expect(update(text(some(['A', 'B', 'C'])), { moduleReferences: ['B', 'C'] })).toBe(text(some(['B', 'C'])))
  // An empty list is a change and writes the nil form, unlike a patch without the field.
  expect(update(text(some(['A'])), { moduleReferences: [] })).toBe(text(none))
  for (const description of ['old\r\ntext', 'old\ntext'])
    expect(update(text(none), { description })).toBe(text(none))
})

// The markers ======= and >>>>>>> are valid XML text, so parsing succeeds and the search for text
// beside child elements has to find them, also inside ModuleReferences.
test.each([
  ['<AxModelInfo><Id>1</AxModelInfo>', 'mismatched close tag </AxModelInfo> for <Id> at line 1, column 19'],
  ['<AxClass><Name>x</Name></AxClass>', 'the root element is not AxModelInfo'],
  ['', 'no root element at line 1, column 1'],
  [
    '<AxModelInfo><Id>1</Id>\n=======\n<Id>2</Id>\n>>>>>>> fix\n</AxModelInfo>',
    'there is text between its elements: =======',
  ],
  [
    '<AxModelInfo><ModuleReferences><string>A</string>\n>>>>>>> fix\n</ModuleReferences></AxModelInfo>',
    'there is text between its elements: >>>>>>> fix',
  ],
])('%j is no descriptor to update', (text, message) => {
  expect(() => updateModelDescriptor(text, { id: '1' })).toThrow(new Error(message))
})
