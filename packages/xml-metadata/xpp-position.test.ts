/*
 * Each row asks for a line of the assembled source and compares the XML text at the returned
 * position with the expected text. The helpers build that XML, so the row numbers depend on the
 * code they insert.
 */
import { expect, test } from 'vitest'
import { createXppPositionFinder } from './xpp-position'

/**
 * The default code counts as five lines, the blank one included, with the in_ statement on the
 * third.
 */
const method = (name: string, code = `\n  void ${name}()\n  {\n    in_${name};\n  }\n\n`) =>
  `<Method>\n<Name>${name}</Name>\n<Source><![CDATA[${code}]]></Source>\n</Method>\n`
const methods = (...all: string[]) => `<Methods>\n${all.join('')}</Methods>\n`
const element = (code: string) => `<Ax>\n<Name>A</Name>\n<SourceCode>\n${code}</SourceCode>\n</Ax>`

const CLASS = element(
  `<Declaration><![CDATA[\nclass A\n{\n}\n]]></Declaration>\n${methods(method('a', 'void a() {}'), method('b'))}`,
)
const FORM = element(
  `${methods(method('classDeclaration', '\n[Form]\nclass A\n{\n}\n'), method('init'))}
<DataSources><DataSource><Name>T</Name>${methods(method('active'))}
<Fields><Field><DataField>F</DataField>${methods(method('modified'))}</Field></Fields>
</DataSource></DataSources>
<DataControls><Control><Name>B</Name>${methods(method('clicked'))}</Control></DataControls>`,
)

test.each([
  ['the declaration', 1, 7, 'A', CLASS],
  ['a method on the line of its CDATA marker', 3, 6, 'a() {}]]></Source>', CLASS],
  ['the next method', 6, 5, 'in_b;', CLASS],
  ['the closing brace', 9, 1, '}', CLASS],
  ['a form method', 6, 5, 'in_init;', FORM],
  ['a generated line', 10, 5, '<DataSource><Name>T</Name><Methods>', FORM],
  ['a data source method', 14, 5, 'in_active;', FORM],
  ['a field method', 22, 5, 'in_modified;', FORM],
  ['a control method', 34, 5, 'in_clicked;', FORM],
])('finds %s, with either line ending', (_, line, column, expected, xml) => {
  for (const lineEnd of ['\n', '\r\n']) {
    const found = createXppPositionFinder(xml.replaceAll('\n', lineEnd))({ line, column })!
    // The text with plain line feeds serves both passes, since the line ending changes no line or
    // column.
    expect(xml.split('\n')[found.line - 1]?.slice(found.column - 1)).toBe(expected)
  }
})

test.each(['<AxEnum><Name>A</Name></AxEnum>', '<AxClass><SourceCode>'])('%s has no position', (xml) =>
  expect(createXppPositionFinder(xml)({ line: 1, column: 1 })).toBeNull(),
)
