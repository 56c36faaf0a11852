/*
 * Checks how a path from an environment variable is cleaned, and which paths count as whole.
 */
import { expect, test } from 'vitest'
import { isWholePath, pathFromEnvValue } from './typed-path'

test.each([
  ['K:\\AosService\\PackagesLocalDirectory ', 'K:\\AosService\\PackagesLocalDirectory'],
  ['"C:\\My Models" ', 'C:\\My Models'],
  [undefined, ''],
])('the variable %j gives the path %j', (value, path) => expect(pathFromEnvValue(value)).toBe(path))

// `C:Repos` depends on the current folder of drive C, and `\Repos` on the current drive, so
// neither is whole.
test.each([
  ['C:\\Repos', true],
  ['k:/Repos', true],
  ['\\\\server\\share', true],
  ['/home/dev', true],
  ['Repos\\Fleet', false],
  ['C:Repos', false],
  ['\\Repos', false],
])('%s is a whole path: %s', (path, expected) => expect(isWholePath(path)).toBe(expected))
