/*
 * Checks which paths count as overwritten by updates, in a temporary tree of packages with their
 * descriptors.
 */
import { join } from 'node:path'
import { tempFolder } from '@tarn-forge/testing/temp-folder'
import { expect, test } from 'vitest'
import { findOverwritingOwner } from './overwriting-owner'

test('only files of Microsoft models that no repository holds are overwritten by updates', async () => {
  const descriptor = (publisher: string) => `<AxModelInfo><Publisher>${publisher}</Publisher></AxModelInfo>`
  const root = tempFolder({
    'Platform/Descriptor/Platform.xml': descriptor('Microsoft Corporation'),
    'Platform/Descriptor/Own.xml': descriptor('Demo'),
    'Fleet/Descriptor/Fleet.xml': descriptor('Demo'),
    'Cloned/Descriptor/Cloned.xml': descriptor('Microsoft Corporation'),
    'Cloned/.git/HEAD': '',
  })
  // `Platform/Labels` matches no model's name, so the whole package decides and its Microsoft
  // model is found. `Platform/Own` matches a model of another publisher and gives null. `..` leads
  // outside the tree.
  const files = ['Platform/Platform', 'Platform/Own', 'Platform/Labels', 'Fleet/Fleet', 'Cloned/Cloned', '..']
  const owners = files.map((folder) => findOverwritingOwner(join(root, folder, 'AxClass/X.xml')))
  expect(await Promise.all(owners)).toEqual([
    'Microsoft Corporation',
    null,
    'Microsoft Corporation',
    null,
    null,
    null,
  ])
})
