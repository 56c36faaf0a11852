/*
 * Tests the scaffold and package judges on hand-written records.
 */
import { expect, test } from 'vitest'
import { judgeClassExtension, judgePackage, judgeTableExtension } from './scaffold-judges'

const landedModel = 'file:///root/AxTableExtension/SalesTable.Extension.xml'
const openedContent = '<Name>selfTestNote</Name>'

// The failing rows have the wrong content, the wrong folder, no content at all, and only an error.
test.each([
  [{ landedModel, openedContent }, 'PASS'],
  [{ landedModel, openedContent: '<Fields />' }, 'FAIL'],
  [{ landedModel: 'file:///root/AxTable/SalesTable.xml', openedContent }, 'FAIL'],
  [{ landedModel }, 'FAIL'],
  [{ error: 'not registered' }, 'FAIL'],
])('the table extension record %j gives %s', (record, outcome) => {
  expect(judgeTableExtension(record).outcome).toBe(outcome)
})

test('the class check fails while the editor still shows the table extension', () => {
  expect(judgeClassExtension({ landedModel, openedContent }).outcome).toBe('FAIL')
})

// The two package checks are independent: a null `paletteAction` fails just the first. A line
// starting with `FAILED` still passes the second, because the user got to see a result.
test.each([
  [{ paletteAction: 'registered', resultLine: 'FAILED: no template' }, ['PASS', 'PASS']],
  [{ paletteAction: null, resultLine: 'SUCCESS: a.zip' }, ['FAIL', 'PASS']],
  [{ paletteAction: 'registered', resultLine: null }, ['PASS', 'FAIL']],
  [{ error: 'modal did not open' }, ['FAIL', 'FAIL']],
] as const)('the package record %j gives %j', (record, outcomes) => {
  expect(judgePackage(record).map(({ outcome }) => outcome)).toEqual(outcomes)
})
