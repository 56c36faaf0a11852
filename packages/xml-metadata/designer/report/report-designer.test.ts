/*
 * Tests the designer session through its calls, on small report texts built by helpers and on one
 * sample file. Most cases state plain RDL, which the helpers escape and wrap in a report.
 * Comparing the whole serialized text then also catches a change outside the edited range. Other
 * tests cover edits that undo each other, refusals that must leave the session as it was,
 * unreadable definitions, and the reading of datasets and parameters.
 */
import { readFileSync } from 'node:fs'
import { expect, test } from 'vitest'
import { openReportDesignerSession as open } from '../../index'
import type { ReportItem } from './rdl-edits'
import type { ReportDesignerSession } from './report-designer'

type Edit = (session: ReportDesignerSession) => unknown

/**
 * The ampersand has to go first; otherwise the one in a new &lt; would be escaped again.
 */
const stored = (rdl: string) => rdl.replaceAll('&', '&amp;').replaceAll('<', '&lt;').replaceAll('>', '&gt;')
/**
 * The spaces and the reference in the name check that it is trimmed and decoded: messages show it
 * as A&B.
 */
const design = (text: string) => `<AxReportDesign><Name> A&amp;B </Name><Text>${text}</Text></AxReportDesign>`
/**
 * The byte order mark, the declaration and the CRLF must all survive serializing.
 */
const report = (content: string) =>
  `\uFEFF<?xml version="1.0"?>\r\n<AxReport><Name>R</Name>${content}</AxReport>`
const withDesigns = (...designs: string[]) => report(`<Designs>${designs.join('\r\n')}</Designs>`)
const withRdl = (rdl: string) => withDesigns(design(stored(rdl)))
/**
 * Having no Text element is what makes this an auto design.
 */
const AUTO_DESIGN = '<AxReportDesign><Name>Auto</Name></AxReportDesign>'

function item(tag: string, attributes: Record<string, string> = {}, ...children: ReportItem[]): ReportItem {
  return { tag, attributes: new Map(Object.entries(attributes)), children }
}

/**
 * Covers an attribute value and a text that need escaping, and an element without content.
 */
const box = item('Box', { N: '"<' }, { ...item('V'), text: 'a&b' }, item('S'))
const lines = (...tags: string[]) => `<R>\n${tags.map((tag) => `  <${tag}/>\n`).join('')}</R>`

// Each row holds the RDL before, the edit and the RDL after. An empty path means the root, and [0]
// its first child element; comments are not counted. The first row shows that of two attributes
// with the same name the first is changed. The text with "$&" must arrive literally and not act as
// a replacement pattern.
test.each<[string, Edit, string]>([
  [
    `<R a='1' a='2'/>`,
    (s) => s.setNodeAttribute(0, [], 'a', `it's "<`),
    `<R a='it&apos;s &quot;&lt;' a='2'/>`,
  ],
  ['<R a = "😀>"></R>', (s) => s.setNodeAttribute(0, [], 'rd:b', "'"), `<R a = "😀>" rd:b="'"></R>`],
  ['<Style />', (s) => s.setNodeAttribute(0, [], 'Color', 'Red'), '<Style  Color="Red"/>'],
  ['<?xml?><!-- > --><V />', (s) => s.setNodeText(0, [], 'a<b'), '<?xml?><!-- > --><V >a&lt;b</V>'],
  [
    '<R><!--<V>--><V>x</V ></R>',
    (s) => s.setNodeText(0, [0], '$& ]]>'),
    '<R><!--<V>--><V>$&amp; ]]&gt;</V ></R>',
  ],
  [
    '<R>\r\n\t<A/>\r\n</R>',
    (s) => s.addReportItem(0, [], box),
    '<R>\r\n\t<A/>\r\n\t<Box N="&quot;&lt;">\r\n\t  <V>a&amp;b</V>\r\n\t  <S />\r\n\t</Box>\r\n</R>',
  ],
  [lines('A'), (s) => s.addReportItem(0, [0], item('B')), '<R>\n  <A>\n    <B />\n  </A>\n</R>'],
  ['<R></R>', (s) => s.addReportItem(0, [], item('B')), '<R>\n  <B />\n</R>'],
  [lines('A', 'B'), (s) => s.removeNode(0, [0]), lines('B')],
  ['<R>\n  <A/><B/>\n</R>', (s) => s.removeNode(0, [0]), '<R>\n  <B/>\n</R>'],
  [lines('A', 'B', 'C'), (s) => s.moveNode(0, [0], [], 2), lines('B', 'A', 'C')],
  [lines('A', 'B', 'C'), (s) => s.moveNode(0, [0], [], 9), lines('B', 'C', 'A')],
  [lines('A', 'B'), (s) => s.moveNode(0, [0], [], 0), lines('A', 'B')],
  [lines('A'), (s) => s.moveNode(0, [0], [], 1), lines('A')],
  ['<R><A/><B/></R>', (s) => s.moveNode(0, [1], [], 0), '<R><B/><A/></R>'],
  [
    '<R>\n  <A>\n    <V>x\n  y</V>\n  </A>\n  <B/>\n</R>',
    (s) => s.moveNode(0, [0], [1], 0),
    '<R>\n  <B>\n    <A>\n      <V>x\n  y</V>\n    </A>\n  </B>\n</R>',
  ],
  ['<R>ab</R>', (s) => s.applyDecodedEdit(s.designAt(0), 3, 5, '<A/>'), '<R><A/></R>'],
])('edit %#: %j', (before, edit, after) => {
  const session = open(withRdl(before))
  edit(session)
  expect(session.serialize()).toBe(withRdl(after))
  // The tree kept by the session must equal the one from a fresh read, so a node left stale by the
  // edit fails here.
  expect(session.document).toEqual(open(withRdl(after)).document)
})

test('edits change only their own range, whatever references precede them', () => {
  // The same characters are spelled in different ways here, so offsets in the decoded RDL differ
  // from those in the file. The emoji reference, for example, takes nine characters in the file
  // but two code units once decoded. The second and third designs are not edited and must keep
  // their spelling.
  const text = (value: string) =>
    withDesigns(
      design(`&#60;R a=&quot;&#x1F600;&quot;>&lt;V>${value}&lt;/V>&lt;/R>`),
      AUTO_DESIGN,
      design('&#x3C;Untouched/>'),
      design(stored('<V>') + value + stored('</V>')),
    )
  const session = open(text('old'))
  const value = 'a<b & "c"'
  session.setNodeText(0, [0], value)
  session.setNodeText(3, [], value)
  // The value is escaped twice, once as RDL and once as text of the report: a less-than sign
  // becomes &lt; and then &amp;lt;. Quotes stay as they are in text.
  expect(session.serialize()).toBe(text('a&amp;lt;b &amp;amp; "c"'))
  const { root } = open(session.serialize()).parsedDesign(0).parsed
  expect([root.attributes.get('a'), root.children[0]?.text]).toEqual(['😀', value])
})

// A carriage return may also be stored as a reference, and inserted lines must not disturb the
// spelling around them.
test.each(['\n', '\r\n', '&#xD;\n', '&#xD;\r\n'])(
  'reversed edits restore a file with %j line breaks',
  (newline) => {
    const rdl = stored('<R>\n  <A>\n    <V>X\n y</V>\n  </A>\n  <B>\n    <C/>\n  </B>\n</R>')
    // X becomes a run of references, to check that a move copies their spelling. The line after it
    // starts with one space that belongs to the value.
    const text = withDesigns(design(rdl.replace('X', '&quot;&#x1F600;>').replaceAll('\n', newline)))
    const session = open(text)
    // The box becomes the third child, after A and B, so removing index 2 takes out just what was
    // added.
    session.addReportItem(0, [], box)
    session.removeNode(0, [2])
    expect(session.serialize()).toBe(text)
    // A goes behind C inside B. B is then the first child of the root, which makes the path of A
    // [0, 1] for the way back.
    session.moveNode(0, [0], [1], 1)
    expect(session.serialize()).not.toBe(text)
    session.moveNode(0, [0, 1], [], 0)
    expect(session.serialize()).toBe(text)
  },
)

// The designs are a readable one at 0, an auto design at 1 and an unclosed one at 2. Messages are
// given without their common prefix.
test.each<[Edit, string]>([
  [(s) => s.removeNode(3, [0]), 'design index 3 out of range (0..2)'],
  [(s) => s.removeNode(1, [0]), 'design "Auto" is an auto design — it carries no editable RDL'],
  [
    (s) => s.applyDecodedEdit(s.designAt(2), 3, 3, '</R>'),
    'design "A&B" RDL is not parseable (unclosed element <R>) — it is read-only',
  ],
  [(s) => s.removeNode(0, [0, 5]), 'node path [0,5] out of range at child index 5 of <A>'],
  [
    (s) => s.applyDecodedEdit(s.designAt(0), 0, 1, ''),
    'edit left design "A&B" unparseable: no root element in RDL text',
  ],
  [(s) => s.applyDecodedEdit(s.designAt(0), 2, 1, ''), 'edit range 2..1 out of range'],
  [
    (s) => s.setNodeAttribute(0, [1], 'a', ''),
    '<O> is opaque (CDATA/comment/mixed content) — attribute edits refused',
  ],
  [(s) => s.setNodeAttribute(0, [0], 'bare', ''), 'attribute "bare" has no editable value range on <A>'],
  [(s) => s.setNodeAttribute(0, [0], 'a b', ''), '"a b" is not a valid XML attribute name'],
  [(s) => s.setNodeText(0, [2], ''), '<M> is opaque (CDATA/comment/mixed content) — text edits refused'],
  [(s) => s.setNodeText(0, [0], ''), '<A> has element children — text edits are leaf-only'],
  [(s) => s.addReportItem(0, [1], box), '<O> is opaque — item adds refused'],
  [(s) => s.addReportItem(0, [], item('A', {}, item('B/><C'))), '"B/><C" is not a valid XML element name'],
  [(s) => s.addReportItem(0, [], item('A', { 'a="" b': '' })), '"a="" b" is not a valid XML attribute name'],
  [(s) => s.removeNode(0, []), 'the design root cannot be removed'],
  [(s) => s.moveNode(0, [], [0], 0), 'the design root cannot be moved'],
  [(s) => s.moveNode(0, [0], [0, 0], 0), 'cannot move a node into itself or its own subtree'],
  [(s) => s.moveNode(0, [0], [1], 0), '<O> is opaque — moves into it refused'],
  [(s) => s.moveNode(0, [0], [], -1), 'destination index -1 is not a child position'],
])('refused edit %# changes nothing', (edit, message) => {
  // A has an attribute without a value, O is opaque because of its CDATA, and M because it mixes
  // text with an element.
  const rdl = '<R><A bare><B/></A><O><![CDATA[<]]></O><M>x<B/></M></R>'
  const text = withDesigns(design(stored(rdl)), AUTO_DESIGN, design(stored('<R>')))
  const session = open(text)
  expect(() => edit(session)).toThrow(`report designer: ${message}`)
  // Compares the design states as well as the text, since a partial change might show in only one
  // of them.
  expect(session.designs).toEqual(open(text).designs)
  expect(session.serialize()).toBe(text)
})

// The last row holds well-formed RDL, but as CDATA instead of escaped text, and is still not
// accepted.
test.each([
  ['', 'no root element in RDL text'],
  [stored('<R>< /></R>'), 'empty tag name'],
  [stored('<R a="1"'), 'unterminated start tag <R>'],
  [stored('<R a="1'), 'unterminated attribute value'],
  [stored('<R / >'), 'unexpected "/" in <R>'],
  [stored('<R><!-- x'), 'unterminated comment'],
  [stored('<R></A>'), 'mismatched close tag </A> for <R>'],
  ['<![CDATA[<R><V>x</V></R>]]>', 'the Text element holds markup instead of escaped text'],
])('the definition %j is read-only', (text, reason) => {
  // A broken definition does not stop the report from opening; it shows up in validation, and the
  // design gets a placeholder root.
  const session = open(withDesigns(design(text)))
  expect(session.validate()).toEqual([
    { code: 'rdl-parse', severity: 'error', message: `design "A&B" RDL failed to parse: ${reason}` },
  ])
  expect(session.document.designs[0]?.root).toMatchObject({ tag: 'Report', opaque: true })
})

test.each([
  ['<AxClass><Name>C</Name></AxClass>', 'expected an AxReport document, got AxClass'],
  ['<AxReport><Name>R', 'cannot scan AxReport XML: unclosed element <Name>'],
])('%s is not opened', (text, message) => expect(() => open(text)).toThrow(`report designer: ${message}`))

test('datasets and parameters are read and validated', () => {
  const dataset = (name: string, query: string) =>
    `<AxReportDataSet><Name>${name}</Name><DataSourceType>Query</DataSourceType><Query>${query}</Query></AxReportDataSet>`
  // The i:type attribute decides whether an entry is read as a parameter or as a group.
  const parameter = (content: string, type = 'AxReportParameter') =>
    `<AxReportParameterBase i:type="${type}">${content}</AxReportParameterBase>`
  const bases = (...entries: string[]) => `<ReportParameterBases>${entries.join('')}</ReportParameterBases>`
  // In order: a table query, another query, a dataset without a name, which is dropped, and a
  // second A whose blank query gives no source.
  const datasets = [
    dataset('A', ' select * from CustTrans.AccountNum'),
    dataset('B', 'SELECT x FROM T'),
    dataset('', 'unnamed'),
    dataset('A', ' '),
  ]
  const parameters = bases(
    parameter(bases(parameter('<Name>In</Name><Nullable>false</Nullable>')), 'AxReportParameterGroup'),
    parameter('<Name>Out</Name><DataType>System.Int64</DataType>'),
  )
  const session = open(
    report(
      `<DataSets>${datasets.join('')}</DataSets><DefaultParameterGroup>${parameters}</DefaultParameterGroup>`,
    ),
  )
  // The strict comparison tells a missing key from an undefined one, so optional fields must be
  // left out entirely.
  expect(session.document).toStrictEqual({
    name: 'R',
    datasets: [
      { name: 'A', type: 'Query', source: 'CustTrans' },
      { name: 'B', type: 'Query', source: 'SELECT x FROM T' },
      { name: 'A', type: 'Query' },
    ],
    parameters: [
      { name: 'In', nullable: false },
      { name: 'Out', dataType: 'System.Int64' },
    ],
    designs: [],
  })
  // The report has no designs, the name A occurs twice, and the second A has no source.
  expect(session.validate().map(({ code }) => code)).toEqual([
    'no-designs',
    'duplicate-dataset',
    'dataset-no-source',
  ])
  expect(open(withDesigns(AUTO_DESIGN)).validate()).toMatchObject([{ code: 'auto-design', severity: 'info' }])
})

test('the sample report opens without errors and serializes unchanged', () => {
  // The path is relative, so the test depends on the working directory it is started from.
  const text = readFileSync('samples/DemoFleet/DemoFleet/AxReport/DemoUtilization.xml', 'utf8')
  const session = open(text)
  expect(session.validate().filter(({ severity }) => severity === 'error')).toEqual([])
  expect(session.serialize()).toBe(text)
})
