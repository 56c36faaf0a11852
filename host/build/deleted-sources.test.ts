/*
 * Checks the record of deleted source files, a JSON file that maps each path to a time in
 * milliseconds. Deletions are reported with "note", and "listSince" then gives those in a package
 * folder that came after a build, keyed by their path relative to that folder. Most of the cases
 * are about which time counts: that of the deletion itself, not that of its discovery.
 */
import { readFileSync, symlinkSync, utimesSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { removePathSync } from '@tarn-forge/common/remove-path'
import { tempFolder } from '@tarn-forge/testing/temp-folder'
import { expect, test } from 'vitest'
import { createFiles } from '../disk/create-files'
import { createDeletedSources } from './deleted-sources'

test('a file that is missing for a moment is not replaced', async () => {
  const folder = tempFolder()
  const path = join(folder, 'deleted-sources.json')
  const [first, second] = [join(folder, 'A.xml'), join(folder, 'B.xml')]
  const sources = createDeletedSources(path)
  // This reads while the file doesn't exist yet. Were that empty result kept, the next note would
  // overwrite the entry for A.xml that is written in between.
  await sources.listSince(0, folder)
  writeFileSync(path, JSON.stringify({ [first]: 1 }))
  await sources.note([second], 2)
  expect(JSON.parse(readFileSync(path, 'utf8'))).toEqual({ [first]: 1, [second]: 2 })
})

test.each([
  ['file', 'Fleet/Fleet/AxClass/Old.xml'],
  ['folder', 'Fleet/Fleet'],
])('a %s whose deletion is noticed after a build counts from when it was deleted', async (_kind, removed) => {
  const folder = tempFolder({ 'Fleet/Fleet/AxClass/Old.xml': '' })
  const sources = createDeletedSources(join(folder, 'deleted.json'))
  const path = join(folder, 'Fleet/Fleet/AxClass/Old.xml')
  removePathSync(join(folder, removed))
  const builtAt = Date.now() + 1
  // The time passed here is a second after the build, but the deletion came before it. So the file
  // is missing from the list since the build, and present in the list since a second earlier.
  await sources.note([path], builtAt + 1000)
  expect(await sources.listSince(builtAt, join(folder, 'Fleet'))).toEqual(new Map())
  expect((await sources.listSince(builtAt - 1000, join(folder, 'Fleet'))).size).toBe(1)
})

test('a deleted folder that is still linked into the package counts from when it was deleted', async () => {
  const folder = tempFolder({ 'AOT/Fleet/Descriptor/Fleet.xml': '', 'repository/Tests/AxClass/Old.xml': '' })
  const sources = createDeletedSources(join(folder, 'deleted.json'))
  const packageFolder = join(folder, 'AOT/Fleet')
  symlinkSync(join(folder, 'repository/Tests'), join(packageFolder, 'Tests'), 'junction')
  // Adding the link changes the folder's time, so this must follow it. 1000 seconds are 1,000,000
  // ms, before the 2,000,000 asked for below: a deletion dated by the package folder would not be
  // listed.
  utimesSync(packageFolder, 1000, 1000)
  removePathSync(join(folder, 'repository/Tests'))
  await sources.note([join(packageFolder, 'Tests/AxClass/Old.xml')])
  expect([...(await sources.listSince(2_000_000, packageFolder)).keys()]).toEqual(['Tests/AxClass/Old.xml'])
})

test('a source that was created and deleted since the build is not missing', async () => {
  const folder = tempFolder({ 'Fleet/Fleet/AxClass/Old.xml': '' })
  const packageFolder = join(folder, 'Fleet')
  const sources = createDeletedSources(join(folder, 'deleted.json'))
  const recreate = async (name: string) => {
    const path = join(packageFolder, 'Fleet/AxClass', name)
    await createFiles([{ path, content: '' }])
    removePathSync(path)
    await sources.note([path])
  }
  const builtAt = Date.now() - 1000
  removePathSync(join(packageFolder, 'Fleet/AxClass/Old.xml'))
  await sources.note([join(packageFolder, 'Fleet/AxClass/Old.xml')])
  // Old.xml existed at the build and is gone now, so its return in between doesn't matter. New.xml
  // came later, so the build never had it.
  await recreate('Old.xml')
  await recreate('New.xml')
  expect([...(await sources.listSince(builtAt, packageFolder)).keys()]).toEqual(['Fleet/AxClass/Old.xml'])
})
