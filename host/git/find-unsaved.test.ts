import { symlinkSync } from 'node:fs'
import { join } from 'node:path'
import { fsPathToCanonicalUri } from '@tarn-forge/common/canonical-file-uri'
import { tempFolder } from '@tarn-forge/testing/temp-folder'
import { expect, test } from 'vitest'
import { findUnsaved } from './find-unsaved'

test('a file counts as unsaved however it was opened, but not an equally named one elsewhere', async () => {
  const folder = tempFolder({ 'a/Isv/Shared.xml': '', 'a/Isv/Other.xml': '', 'b/Isv/Shared.xml': '' })
  symlinkSync(join(folder, 'a/Isv'), join(folder, 'Linked'), 'junction')
  const find = (root: string, opened: string) =>
    findUnsaved(['Isv/Other.xml', 'Isv/Shared.xml'], join(folder, root), [
      'untitled:Shared.xml',
      fsPathToCanonicalUri(join(folder, opened)),
    ])
  expect(await find('a', 'a/Isv/Shared.xml')).toEqual(['Isv/Shared.xml'])
  expect(await find('a', 'Linked/Shared.xml')).toEqual(['Isv/Shared.xml'])
  expect(await find('b', 'Linked/Shared.xml')).toEqual([])
})
