/*
 * Covers where the data folders are, how an unusable one is reported, and how data of an earlier
 * version moves between them. The path cases pass in environment and platform, while the failure
 * case stubs the real environment, which `openDataFolders` reads itself.
 */
import { existsSync, readFileSync } from 'node:fs'
import { join, resolve } from 'node:path'
import { tempFolder } from '@tarn-forge/testing/temp-folder'
import { expect, test, vi } from 'vitest'
import { dataFolderPaths, moveToLocalFolder, openDataFolders } from './data-folder'

/**
 * Absolute from the start, because `dataFolderPaths` resolves the override and `own` must come
 * back unchanged.
 */
const [roaming, local, own] = [resolve('roaming'), resolve('local'), resolve('own')]

test.each([
  ['win32', { APPDATA: roaming, LOCALAPPDATA: local }, join(roaming, 'app'), join(local, 'app')],
  ['win32', { APPDATA: roaming, LOCALAPPDATA: local, XPP_DATA_FOLDER: own }, own, own],
  ['linux', { XDG_CONFIG_HOME: roaming }, join(roaming, 'app'), join(roaming, 'app')],
] as const)('on %s with %o', (platform, environment, dataFolder, localDataFolder) =>
  expect(dataFolderPaths('app', environment, platform)).toEqual({ dataFolder, localDataFolder }),
)

test('a data folder that cannot be used is named, with a way out', () => {
  // A plain file stands where a parent folder is needed, so creating the data folder fails.
  vi.stubEnv('XPP_DATA_FOLDER', join(tempFolder({ file: '' }), 'file', 'data'))
  expect(() => openDataFolders('app')).toThrow(
    /^Tarnforge can't write to its data folder .*file.data .*XPP_DATA_FOLDER\.$/,
  )
  vi.unstubAllEnvs()
})

const OLD_DATA = {
  'settings.json': '{}',
  'aot-index/x.db': 'old index',
  'browser/Local State': 'old profile',
  'pending-update/setup.exe': 'old installer',
}

test.each([
  ['moves', {}, 'old index', 'old profile'],
  ['replaces no newer data', { 'aot-index/x.db': 'new', 'browser/Local State': 'new' }, 'new', 'new'],
])('the index and profile of an earlier version: %s', async (_, existing, index, profile) => {
  const folders = { dataFolder: tempFolder(OLD_DATA), localDataFolder: tempFolder(existing) }
  const { dataFolder, localDataFolder } = folders
  expect(await moveToLocalFolder(folders)).toBe(join(localDataFolder, 'browser'))
  expect(readFileSync(join(localDataFolder, 'aot-index/x.db'), 'utf8')).toBe(index)
  expect(readFileSync(join(localDataFolder, 'browser/Local State'), 'utf8')).toBe(profile)
  expect(existsSync(join(dataFolder, 'settings.json'))).toBe(true)
  // `moveToLocalFolder` doesn't wait for its removals, hence the polling. The old profile isn't in
  // the list because it stays in place when the local folder already has one.
  await vi.waitFor(() => {
    for (const name of ['aot-index', 'pending-update']) expect(existsSync(join(dataFolder, name))).toBe(false)
  })
})
