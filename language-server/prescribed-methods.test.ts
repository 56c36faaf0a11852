import { parseXpp } from '@tarn-forge/xpp-parser'
import { expect, test } from 'vitest'
import { createPrescribedMethods } from './prescribed-methods'

test.each([
  ['tableStr(CustTable)', 'validateWrite'],
  ['formStr(CustTable)', 'init'],
  ['formDataSourceStr(CustTable, CustTable)', 'executeQuery'],
  ['formDataFieldStr(CustTable, CustTable, Blocked)', 'modified'],
  ['formControlStr(CustTable, Blocked)', 'clicked'],
])('an extension of %s can only wrap the built-in method %s', (extended, method) => {
  const [type] = parseXpp(`[ExtensionOf(${extended})] final class X_Extension { }`).root.childrenOfType(
    'class_declaration',
  )
  const isPrescribed = createPrescribedMethods(null)
  expect(isPrescribed(method, type!)).toBe(true)
  expect(isPrescribed('addedByUs', type!)).toBeUndefined()
})
