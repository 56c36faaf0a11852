/*
 * Checks which method names an extension class can only wrap, because the table, form or form part
 * that it extends already has them. Built-in names are tested without a workspace, since they come
 * from a fixed list. Names declared in metadata need a temporary workspace that has been indexed
 * first.
 */
import { tempFolder } from '@tarn-forge/testing/temp-folder'
import { parseXpp } from '@tarn-forge/xpp-parser'
import { expect, onTestFinished, test } from 'vitest'
import { createPrescribedMethods } from './prescribed-methods'
import { axClass } from './testing/fleet'
import { openWorkspace } from './workspace'

const extensionOf = (extended: string) =>
  parseXpp(`[ExtensionOf(${extended})] final class X_Extension { }`).root.childrenOfType(
    'class_declaration',
  )[0]!

test.each([
  ['tableStr(CustTable)', 'validateWrite'],
  ['formStr(CustTable)', 'init'],
  ['formDataSourceStr(CustTable, CustTable)', 'executeQuery'],
  ['formDataFieldStr(CustTable, CustTable, Blocked)', 'modified'],
  ['formControlStr(CustTable, Blocked)', 'clicked'],
])('an extension of %s can only wrap the built-in method %s', (extended, method) => {
  const type = extensionOf(extended)
  const isPrescribed = createPrescribedMethods(null)
  expect(isPrescribed(method, type)).toBe(true)
  // Without a workspace, a name outside the built-in list gives undefined rather than false: the
  // class extends something whose methods can't be looked up.
  expect(isPrescribed('addedByUs', type)).toBeUndefined()
})

test('a new method can have the name of one of a form, or of a part of the form, with the name of its type', async () => {
  const code = axClass('Car', 'class Car { }', 'void park() { }')
  // The indentation matters: a form's method counts as one of a part if its name starts in a later
  // column than that of the form's first method, here `classDeclaration`. The two tabs before the
  // name put `reload` there.
  const form = axClass('Car', '', 'classDeclaration() { }', 'void open() { }')
    .replaceAll('AxClass', 'AxForm')
    .replace('</Methods>', '</Methods><DataSource>\t<Method>\n\t\t<Name>reload</Name></Method></DataSource>')
  const { workspace, indexed } = openWorkspace(
    tempFolder({
      'Fleet/Fleet/AxTable/Car.xml': code.replaceAll('AxClass', 'AxTable'),
      'Fleet/Fleet/AxForm/Car.xml': form,
    }),
    new Map(),
  )
  onTestFinished(workspace.close)
  await indexed
  const isPrescribed = createPrescribedMethods(workspace)
  const prescribedBy = (extended: string) =>
    ['park', 'open', 'reload'].filter((method) => isPrescribed(method, extensionOf(extended)))
  expect(prescribedBy('tableStr(Car)')).toEqual(['park'])
  expect(prescribedBy('formStr(Car)')).toEqual(['open'])
  expect(prescribedBy('formDataSourceStr(Car, Car)')).toEqual(['reload'])
})
