/*
 * Checks how class XML is recognised by its root tag and how a method's declaration is located in
 * its source.
 */
import { expect, test } from 'vitest'
import { findMethodDeclaration, isAxClassXml } from './ax-class-xml'

test.each([
  ['<AxClass>', true],
  ['<AxClassExtension xmlns="">', true],
  ['<AxClassic>', false],
  ['<AxTable>', false],
  [`${' '.repeat(4096)}<AxClass>`, false],
])('%s', (xml, expected) => expect(isAxClassXml(xml)).toBe(expected))

test("a method's declaration is found behind its comments", () => {
  const method = (name: string, code: string) =>
    `<Method>\n<Name>${name}</Name>\n<Source><![CDATA[\n${code}\n]]></Source>\n</Method>`
  // `setUp` calls `testRun()` before its declaration, and comments repeat the name, so a plain
  // text search would stop too early.
  const xml =
    method('setUp', 'void setUp() { this.testRun(); }') +
    method('testRun', '/// testRun() runs.\n/* testRun() */\n[SysTestMethod]\nvoid TestRun() { }')
  expect(findMethodDeclaration(xml, 'testRun')).toBe(xml.indexOf('TestRun'))
  // Names are compared whole, so the end of "testRun" doesn't count.
  expect(findMethodDeclaration(xml, 'run')).toBeNull()
})
