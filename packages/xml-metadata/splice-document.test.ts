/*
 * Edits object trees and splices them back into their text. Results are compared as whole strings,
 * so comments, indentation, line ends and untouched elements have to survive as stored. Other
 * cases cover the order of inserted children, texts that can't be spliced, and long lists.
 */
import { expect, test } from 'vitest'
import { readMetadata, spliceDocument, writeMetadata, type XmlNode } from './index'
import { parseXml } from './object-tree'

/**
 * Ends with a line break, so that fields can be concatenated and a removed one takes its lines
 * with it. The type is on its own line, which is also the example that a new field's attributes
 * follow.
 */
const field = (name: string, type: string) => `		<AxTableField xmlns=""
			i:type="AxTableField${type}">
			<Name>${name}</Name>
		</AxTableField>
`
const table = (fields: string) => `<?xml version="1.0" encoding="utf-8"?>
<!-- kept -->
<AxTable xmlns:i="http://www.w3.org/2001/XMLSchema-instance">
	<Name>T</Name>
	<Fields>
${fields}	</Fields>
	<Indexes />
</AxTable>`

/** Edits the tree's fields and splices the tree back. */
function editFields(text: string, edit: (fields: XmlNode[]) => void) {
  // The edit changes this tree in place. The splice gets no stored tree, so it reads the old
  // values from the text again and can see the difference.
  const tree = parseXml(text) as { AxTable: { Fields: { AxTableField: XmlNode[] } } }
  edit(tree.AxTable.Fields.AxTableField)
  return spliceDocument(text, tree)
}

test('fields are added, removed, moved, renamed and retyped on their own lines', () => {
  const [a, b, c] = [field('A', 'String'), field('B', 'Int'), field('C', 'String')]
  const text = table(a + b + c)
  expect(editFields(text, (fields) => fields.shift())).toBe(table(b + c))
  // C is matched first, at position 2, and stays. A and B, at 0 and 1, now come after it, so they
  // are the ones cut out and inserted again.
  expect(editFields(text, (fields) => fields.unshift(fields.pop()!))).toBe(table(c + a + b))
  // X matches no stored name. A and C are skipped as common prefix and suffix, so X is paired with
  // B by position and edited in place.
  expect(editFields(text, (fields) => (fields[1]!.Name = 'X'))).toBe(table(a + field('X', 'Int') + c))
  expect(editFields(text, (fields) => (fields[1]!['@_i:type'] = 'AxTableFieldReal'))).toBe(
    table(a + field('B', 'Real') + c),
  )
  const added = { '@_xmlns': '', '@_i:type': 'AxTableFieldDate', Name: 'D' }
  expect(editFields(text, (fields) => fields.splice(1, 0, added))).toBe(table(a + field('D', 'Date') + b + c))
  // No name matches, so D takes over the first stored field by position, and the other two are
  // removed.
  expect(editFields(text, (fields) => fields.splice(0, 3, added))).toBe(table(field('D', 'Date')))
})

// The number is the zero-based line after which the new child is expected; 0 puts it right below
// the root's start tag.
test.each([
  [
    'a label goes before the value',
    '<AxEnumValue>\n\t<Name>N</Name>\n\t<Value>1</Value>\n</AxEnumValue>',
    'Label',
    1,
  ],
  ['a name comes first', '<AxMenu>\n\t<Label>L</Label>\n\t<Elements />\n</AxMenu>', 'Name', 0],
  [
    'unlisted properties are sorted alphabetically',
    '<AxTable>\n\t<Name>N</Name>\n\t<TableType>T</TableType>\n</AxTable>',
    'Zone',
    2,
  ],
  [
    'properties of unknown kinds are sorted alphabetically',
    '<AxKey>\n\t<Name>N</Name>\n\t<Parent>P</Parent>\n\t<Elements>\n\t\t<E />\n\t</Elements>\n</AxKey>',
    'Label',
    1,
  ],
  ['outside metadata elements the order of the tree is kept', '<List>\n\t<B>1</B>\n</List>', 'A', 1],
])('a new child is inserted in order: %s', (_, text, tag, line) => {
  const [root, node] = Object.entries(parseXml(text))[0]!
  const expected = text
    .split('\n')
    .toSpliced(line + 1, 0, `\t<${tag}>new</${tag}>`)
    .join('\n')
  // The new tag is last in the tree, so any earlier place in the text comes from the child order,
  // not from the tree.
  expect(spliceDocument(text, { [root]: { ...(node as XmlNode), [tag]: 'new' } })).toBe(expected)
})

test('a file with CR LF gets its new code with CR LF, and split CDATA sections stay', () => {
  const method = (name: string, source: string) =>
    `\t\t\t<Method>\r\n\t\t\t\t<Name>${name}</Name>\r\n\t\t\t\t<Source><![CDATA[${source}]]></Source>\r\n\t\t\t</Method>\r\n`
  const text = (methods: string) =>
    `\uFEFF<AxClass>\r\n\t<Name>C</Name>\r\n\t<SourceCode>\r\n\t\t<Methods>\r\n${methods}\t\t</Methods>\r\n\t</SourceCode>\r\n</AxClass>\r\n`
  const split = method('a', '\r\na ]]]]><![CDATA[> b\r\n')
  const record = readMetadata(text(split + method('b', 'b')))
  const [a, b] = record.methods!
  // The first method is passed on unchanged and must keep its split section. The others bring bare
  // line feeds, and the last one a CDATA terminator, which has to be split across two sections.
  const methods = [a!, { ...b!, source: 'x\ny' }, { name: 'c', source: '\n]]>\n' }]
  expect(writeMetadata({ ...record, methods })).toBe(
    text(split + method('b', 'x\r\ny') + method('c', '\r\n]]]]><![CDATA[>\r\n')),
  )
})

// With every second field missing, the common prefix is one field and there is no common suffix,
// so nearly the whole list goes through matching by name, once for insertions and once for
// removals.
test('splicing a long list takes linear time', { timeout: 20_000 }, () => {
  const fields = Array.from({ length: 10_000 }, (_, number) => field(`F${number}`, 'String'))
  const every = (text: string, index: number) => (index % 2 === 0 ? text : '')
  const text = table(fields.join(''))
  const half = table(fields.map(every).join(''))
  const tree = parseXml(text)
  expect(spliceDocument(half, tree)).toBe(text)
  expect(spliceDocument(text, parseXml(half))).toBe(half)
})

// Where tags are mingled, a changed parent is rewritten as a whole, because the tree holds
// children by tag. That is why the untouched C gets a space before its slash in that case but not
// where only the root's attributes are at stake.
test.each([
  [
    'an empty element opens',
    '<A>\n  <B />\n</A>',
    { A: { B: { C: 'x' } } },
    '<A>\n  <B>\n    <C>x</C>\n  </B>\n</A>',
  ],
  [
    'an emptied one closes',
    '<A>\n\t<B x="1">\n\t\t<C/>\n\t</B>\n</A>',
    { A: { B: { '@_x': '1' } } },
    '<A>\n\t<B x="1" />\n</A>',
  ],
  [
    'one line stays one line',
    '<A><B>1</B><C/></A>',
    { A: { B: ['1', '<2>'] } },
    '<A><B>1</B><B>&lt;2&gt;</B></A>',
  ],
  [
    'and keeps its line ends',
    '<?xml?>\r\n<A><B>1</B></A>\r\n',
    { A: { B: { __cdata: 'x\ny' } } },
    '<?xml?>\r\n<A><B><![CDATA[x\r\ny]]></B></A>\r\n',
  ],
  [
    'mingled siblings are sorted out',
    '<A><B>1</B><C/><B>2</B></A>',
    { A: { B: ['1', '3'], C: '' } },
    '<A><B>1</B><B>3</B><C /></A>',
  ],
  ['attributes stay with children', "<A x='1'><B/></A>", { A: { B: '' } }, "<A x='1'><B/></A>"],
  ['a carriage return is written so that it can be read', '<A>x</A>', { A: 'x\r\ny' }, '<A>x&#xD;\ny</A>'],
])('%s', (_, text, tree, expected) => expect(spliceDocument(text, tree)).toBe(expected))

// Two roots and broken text already fail in `readStored`; the other two fail when the root tags
// are compared.
test.each([
  ['another root', '<AxForm><Name>x</Name></AxForm>', { AxTable: { Name: 'x' } }],
  ['two roots', '<A/><A/>', { A: '' }],
  ['broken text', '<A><B></A>', { A: '' }],
  ['no root', '<A/>', {}],
])('there is no splice for %s', (_, text, tree) => expect(spliceDocument(text, tree)).toBeNull())

test('a new line gets the line end of the markup, not that of the source code', () => {
  const text = '<A>\n\t<B><![CDATA[\r\n]]></B>\n</A>'
  // The stored code has CR LF and the tree a bare line feed. That doesn't count as a change, so
  // the section stays as it is and C is the sole edit.
  expect(spliceDocument(text, { A: { B: { __cdata: '\n' }, C: 'new' } })).toBe(
    text.replace('</A>', '\t<C>new</C>\n</A>'),
  )
})
