/*
 * Checks that a difference in case alone doesn't make a file a copy, and that a dotted extension
 * name stays whole.
 */
import { expect, test } from 'vitest'
import { elementLabel } from './element-label'

test.each([
  ['AxForm/CustTable.xml', 'custTable'],
  ['AxTableExtension/CustTable.Fleet.xml', 'CustTable.Fleet'],
  ['AxForm/CustTable - Copy.xml', 'CustTable'],
])('the row of %s tells a copy from the element', (file_path, name) => {
  expect(elementLabel({ name, file_path })).toBe(file_path.includes('Copy') ? 'CustTable - Copy.xml' : name)
})
