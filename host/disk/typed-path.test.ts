/*
 * Expects enclosing quotes and trailing blanks to be dropped, and an unset variable to give ''.
 */
import { expect, test } from 'vitest'
import { pathVariable } from './typed-path'

test.each([
  ['K:\\AosService\\PackagesLocalDirectory ', 'K:\\AosService\\PackagesLocalDirectory'],
  ['"C:\\My Models" ', 'C:\\My Models'],
  [undefined, ''],
])('the variable %j names the path %j', (value, path) => expect(pathVariable(value)).toBe(path))
