import { expect, test } from 'vitest'
import { pathFromEnvValue } from './typed-path'

test.each([
  ['K:\\AosService\\PackagesLocalDirectory ', 'K:\\AosService\\PackagesLocalDirectory'],
  ['"C:\\My Models" ', 'C:\\My Models'],
  [undefined, ''],
])('the variable %j gives the path %j', (value, path) => expect(pathFromEnvValue(value)).toBe(path))
