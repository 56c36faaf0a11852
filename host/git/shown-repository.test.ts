/*
 * Walks through the order of precedence in a single test. The `store` folder plays the metadata
 * root and gains links and finally a `.git` folder, so each expectation depends on the steps
 * before it.
 */
import { mkdirSync, symlinkSync } from 'node:fs'
import { join } from 'node:path'
import { tempFolder } from '@tarn-forge/testing/temp-folder'
import { expect, test } from 'vitest'
import { appFolder } from '../app-folder'
import { tempRepo } from '../testing/git-repo'
import { findShownRepository } from './shown-repository'

const descriptor = (publisher: string) =>
  `<AxModelInfo><Name>M</Name><Publisher>${publisher}</Publisher></AxModelInfo>`

test('the repository of the workspace comes first, then that of the metadata root, then that of linked packages', async () => {
  const microsoft = tempRepo({ 'Standard/Descriptor/M.xml': descriptor('Microsoft Corporation') })
  const own = tempRepo({ 'Metadata/Fleet/Descriptor/M.xml': descriptor('Contoso') })
  const store = tempFolder()
  symlinkSync(join(microsoft.root, 'Standard'), join(store, 'A'), 'junction')
  // The one linked package has Microsoft as its publisher, so its repository does not count.
  expect(await findShownRepository(null, store)).toBeNull()
  const link = join(store, 'Fleet')
  symlinkSync(join(own.root, 'Metadata', 'Fleet'), link, 'junction')
  const workspace = tempFolder()
  expect(await findShownRepository(workspace, store)).toEqual({
    root: own.root,
    origin: 'packages',
    hasOthers: false,
  })
  expect(await findShownRepository(link, store)).toEqual({
    root: own.root,
    origin: 'workspace',
    hasOthers: false,
  })

  // Here the root is the path of the link, which differs from `own.root` as text. `hasOthers`
  // stays false because the folders are compared, not their paths.
  const sameRepository = join(tempFolder(), 'link')
  symlinkSync(own.root, sameRepository, 'junction')
  expect(await findShownRepository(sameRepository, store)).toEqual({
    root: sameRepository,
    origin: 'workspace',
    hasOthers: false,
  })

  // Now the metadata root is a repository itself and wins over the linked package, whose
  // repository becomes the other one.
  mkdirSync(join(store, '.git'))
  expect(await findShownRepository(workspace, store)).toEqual({
    root: store,
    origin: 'metadata',
    hasOthers: true,
  })
  expect(await findShownRepository(null, join(appFolder, 'samples'))).toBeNull()
  expect(await findShownRepository(null, '')).toBeNull()
})
