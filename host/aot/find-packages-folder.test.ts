/*
 * Runs `findPackagesFolders` against one temporary folder tree and compares the folders it offers,
 * including their order.
 */
import { join } from 'node:path'
import { tempFolder } from '@tarn-forge/testing/temp-folder'
import { expect, test } from 'vitest'
import { findPackagesFolders } from './find-packages-folder'

const base = tempFolder({
  'AosService/PackagesLocalDirectory/Fleet/Descriptor/Fleet.xml': '',
  'AosService/PackagesLocalDirectory/Fleet/Fleet/AxClass/Car.xml': '',
  'AosService/WebRoot/Descriptor/readme.txt': '',
  'repo/old/Metadata/Fleet/Descriptor/Fleet.xml': '',
  'repo/src/Metadata/Fleet/Descriptor/Fleet.xml': '',
  'repo/src/Metadata/Sales/Descriptor/Sales.xml': '',
  'repo/Projects/Fleet/Fleet.rnrproj': '',
  'new/x': '',
})

// An empty list has two causes: `PackagesLocalDirectory` already holds packages, and `new` has
// none anywhere near. For `repo`, `src/Metadata` comes first because it holds two packages and
// `old/Metadata` only one, although "old" sorts before "src".
test.each([
  ['AosService/PackagesLocalDirectory', []],
  ['AosService', ['AosService/PackagesLocalDirectory']],
  ['AosService/PackagesLocalDirectory/Fleet', ['AosService/PackagesLocalDirectory']],
  ['AosService/PackagesLocalDirectory/Fleet/Fleet/AxClass', ['AosService/PackagesLocalDirectory']],
  ['repo', ['repo/src/Metadata', 'repo/old/Metadata']],
  ['new', []],
])('for %s, these folders are offered: %s', async (folder, expected) => {
  expect(await findPackagesFolders(join(base, folder))).toEqual(expected.map((path) => join(base, path)))
})
