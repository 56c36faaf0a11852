/*
 * Asks, on a tree of temporary folders and links, which stored environments own a folder or a
 * model, and when sending from an open folder is refused. The cases share `settings` and the tree
 * below `base`, to which the second test adds a link.
 */
import { symlinkSync } from 'node:fs'
import { join } from 'node:path'
import { tempFolder } from '@tarn-forge/testing/temp-folder'
import { expect, test } from 'vitest'
import { udeProfile } from '../testing/ude-profile'
import { findForeignFolder, findModelOwner, findOtherOwners } from './folder-owners'

const base = tempFolder({ 'a/x': '', 'b/x': '', '10.0.40/PackagesLocalDirectory/x': '' })
symlinkSync(join(base, 'b'), join(base, 'link-to-b'), 'junction')
const profile = (name: string, folder: string) => ({ ...udeProfile, name, metadataRoot: join(base, folder) })
const settings = {
  environmentProfiles: [
    profile('A', 'a'),
    profile('B', 'link-to-b'),
    profile('B test', 'b'),
    profile('C', '10.0.40'),
    { name: 'invalid', metadataRoot: join(base, 'gone') },
  ],
}

// A profile also owns a folder that contains its own, so `10.0.40` isn't foreign to an environment
// with the `PackagesLocalDirectory` in it. When that inner folder is open instead, "C" is found
// because its packages are looked for one level down. The incomplete entry counts although its
// folder is missing.
test.each([
  ['a', 'a', []],
  ['a', 'gone', ['A']],
  ['b', 'a', ['B', 'B test']],
  ['b', 'link-to-b', []],
  ['link-to-b', 'b', []],
  ['10.0.40/PackagesLocalDirectory', 'a', ['C']],
  ['10.0.40', '10.0.40/PackagesLocalDirectory', []],
  ['gone', 'a', ['invalid']],
  ['nobody', 'a', []],
])('%s, used by the environment with %s, belongs to %j', async (folder, ownFolder, owners) => {
  const found = await findOtherOwners(settings, join(base, folder), join(base, ownFolder))
  expect(found.map(({ name }) => name)).toEqual(owners)
})

test('a model in a repository belongs to the environment that links its package', async () => {
  const repository = tempFolder({ 'Isv/Isv/x': '', 'Unlinked/Unlinked/x': '' })
  // `findModelOwner` joins the last two path parts, `Isv/Isv`, to each profile's folder. "B" and
  // "B test" both reach the repository this way; the one stored first is returned.
  symlinkSync(join(repository, 'Isv'), join(base, 'b/Isv'), 'junction')
  const findOwner = async (folder: string) =>
    (await findModelOwner(settings, join(repository, folder)))?.name ?? null
  expect(await findOwner('Isv/Isv')).toBe('B')
  expect(await findOwner('Unlinked/Unlinked')).toBeNull()
})

test('nothing is sent from a folder that only another environment names, nor under an unknown profile', async () => {
  const open = (environment: string, root: string) => ({
    environment: profile(environment, environment.toLowerCase()),
    metadata: { root: join(base, root), configId: null, source: 'env-var' as const, unavailableReason: null },
  })
  expect(await findForeignFolder(settings, open('A', 'a'))).toBeUndefined()
  expect(await findForeignFolder(settings, open('A', 'nobody'))).toBeUndefined()
  expect(await findForeignFolder(settings, open('A', 'b'))).toMatch(
    /b belongs to "B" and "B test", not to "A"/,
  )
  // The folder is A's own, but an unknown active name is refused before any owner is looked for.
  const mistyped = { ...settings, activeEnvironmentProfile: 'Aa' }
  expect(await findForeignFolder(mistyped, open('A', 'a'))).toContain(
    'no valid environment profile named "Aa"',
  )
})
