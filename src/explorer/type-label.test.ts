/*
 * Pins the word for each kind of type, also where several patterns match: `AxTableFieldGroup` is a
 * "field group" because that pattern precedes the one for fields.
 */
import { expect, test } from 'vitest'
import { typeLabel } from './type-label'

test.each([
  ['AxTable', 'table'],
  ['AxTableExtension', 'table extension'],
  ['AxTableFieldString', 'field'],
  ['AxTableFieldGroup', 'field group'],
  ['AxTableIndex', 'index'],
  ['AxTableRelationForeignKey', 'relation'],
  ['AxFormStringControl', 'control'],
  ['AxQuerySimpleRootDataSource', 'data source'],
  ['AxMenuItemDisplay', 'menu item display'],
  ['AxEdt', 'EDT'],
  ['AxKPI', 'KPI'],
  ['Method', 'method'],
])('%s is a "%s"', (type, word) => expect(typeLabel(type).word).toBe(word))
