/*
 * Checks how the root of the open metadata is resolved from the environment variable, the stored
 * settings and the folders on disk, and how a chosen folder is stored so that it is resolved next
 * time. The table replaces the default folder and the search for downloads by fixed answers; a
 * later test uses the real lookups, with the environment pointed at temporary folders. The last
 * tests cover the default folder and the validation of stored entries, on which the choice of a
 * profile depends.
 */
import { existsSync } from 'node:fs'
import { dirname, join } from 'node:path'
import { tempFolder } from '@tarn-forge/testing/temp-folder'
import { expect, onTestFinished, test, vi } from 'vitest'
import type { SettingsEnvelope } from '../settings/envelope'
import { udeProfile as ude } from '../testing/ude-profile'
import { defaultAotRoot } from './default-root'
import { resolveCurrentMetadataRoot, resolveMetadataRoot, retargetRootChoice } from './metadata-root'
import { environmentProfiles } from './stored-entries'

const here = tempFolder()
/**
 * The package is inside `Packages`, so a configuration that names the parent folder points one
 * level too high.
 */
const packages = join(tempFolder({ 'Packages/Fleet/Descriptor/Fleet.xml': '' }), 'Packages')
/**
 * Keeps the results independent of what is installed on the machine. A case overrides a source by
 * naming it.
 */
const noSources = { defaultRoot: () => '/default', detectUdeAssets: async () => null }
const local = { kind: 'local-onebox', name: 'vm', metadataRoot: '/gone' }
const profiles = { environmentProfiles: [local, ude], aotRoot: '/legacy' }
const onLocal = { ...profiles, activeEnvironmentProfile: 'vm' }
const onUde = { ...profiles, activeEnvironmentProfile: 'cloud' }
const config = { name: 'mine', customMetadataFolder: here }
/**
 * A profile and a configuration are active at once here, and `aotRoot` is set as well, so the
 * cases show which one wins.
 */
const onConfig = { ...onLocal, metadataConfigs: [config], activeMetadataConfig: 'mine' }

// Each row has a title, the settings, the replaced sources and the expected part of the result.
// The variable comes first, then the configuration, then the profile. A missing folder is kept for
// a configuration or a local profile, but a UDE profile goes on to the download and then to
// `/default`, passing over `/legacy`. An invalid profile, in contrast, does lead to `/legacy`.
// `named` keeps the folder as configured when its packages are opened one level down;
// `explainOtherFolder` compares with it, so that this doesn't count as another folder.
test.each<[string, SettingsEnvelope, object, object]>([
  [
    'the variable overrides all settings',
    onConfig,
    { envRoot: '/env' },
    { root: '/env', source: 'env-var', configId: null },
  ],
  [
    'the packages are one level further down',
    { ...onConfig, metadataConfigs: [{ ...config, customMetadataFolder: dirname(packages) }] },
    {},
    {
      root: packages,
      named: dirname(packages),
      source: 'config',
      configId: 'mine',
      unavailableReason: expect.stringContaining(`${packages} is open`),
    },
  ],
  [
    'a blank variable is ignored',
    onConfig,
    { envRoot: ' ' },
    { root: here, source: 'config', configId: 'mine', unavailableReason: null },
  ],
  [
    'a configuration keeps its missing folder',
    { ...onConfig, metadataConfigs: [{ ...config, customMetadataFolder: '/gone' }] },
    {},
    {
      root: '/gone',
      source: 'config',
      unavailableReason: expect.stringMatching(/^metadata config "mine" points at \/gone, which/),
    },
  ],
  [
    'a local profile needs no folder',
    onLocal,
    {},
    { root: '/gone', source: 'profile', unavailableReason: null },
  ],
  [
    'a UDE profile falls back to downloaded metadata',
    onUde,
    { detectUdeAssets: async () => '/assets' },
    {
      root: '/assets',
      source: 'ude-assets',
      unavailableReason:
        '/gone, the metadata folder of "cloud", does not exist; the downloaded metadata in /assets is open',
    },
  ],
  [
    'a UDE profile without a download falls back to the default',
    onUde,
    {},
    {
      root: '/default',
      source: 'default',
      unavailableReason: expect.stringMatching(/^UDE metadata not downloaded yet/),
    },
  ],
  [
    'a relative folder is reported',
    { aotRoot: 'aot' },
    {},
    {
      root: '/default',
      source: 'default',
      unavailableReason: expect.stringMatching(
        /^the setting aotRoot: “aot” isn't a whole path.*; \/default is open$/,
      ),
    },
  ],
  [
    'a relative folder of a stored profile is reported, too',
    { ...onLocal, environmentProfiles: [{ ...local, metadataRoot: 'aot' }] },
    {},
    {
      root: '/legacy',
      unavailableReason: expect.stringMatching(/^the metadata folder of "vm": “aot” isn't a whole path/),
    },
  ],
  [
    'an invalid profile is reported',
    { ...onLocal, environmentProfiles: [{ ...local, kind: 'x' }] },
    {},
    {
      root: '/legacy',
      source: 'legacy-setting',
      unavailableReason:
        'no valid environment profile named "vm"; /legacy is open, and nothing is deployed until this is corrected',
    },
  ],
  [
    'nothing is stored',
    {},
    {},
    { root: '/default', source: 'default', configId: null, unavailableReason: null },
  ],
])('%s', async (_what, settings, sources, expected) => {
  expect(await resolveMetadataRoot(settings, { ...noSources, ...sources })).toMatchObject(expected)
})

test('what replaces a missing folder or a mistyped profile never belongs to another environment', async () => {
  const packages = { 'P/Descriptor/P.xml': '', 'P/P/AxClass/A.xml': '' }
  const files = ['10.0.41', '10.0.40'].flatMap((version) =>
    Object.keys(packages).map((path) => [`Microsoft/Dynamics365/${version}/${path}`, '']),
  )
  const localAppData = tempFolder(Object.fromEntries(files))
  const home = tempFolder()
  vi.stubEnv('LOCALAPPDATA', localAppData)
  // A blank variable is ignored, whereas one set on the developer's machine would override the
  // settings under test.
  vi.stubEnv('XPP_AOT_ROOT', '')
  // `homedir()` reads `USERPROFILE` on Windows and `HOME` elsewhere. Without this, the per-user
  // folder would be created in the real home.
  vi.stubEnv(process.platform === 'win32' ? 'USERPROFILE' : 'HOME', home)
  onTestFinished(() => void vi.unstubAllEnvs())
  const assets = (version: string) => join(localAppData, 'Microsoft', 'Dynamics365', version)
  // Each folder in `taken` becomes the metadata folder of another profile, so it may no longer
  // replace the missing one.
  const openWith = async (active: string, ...taken: string[]) => {
    const others = taken.map((metadataRoot) => ({ ...ude, name: metadataRoot, metadataRoot }))
    const stored = { environmentProfiles: [ude, ...others], activeEnvironmentProfile: active }
    return (await resolveCurrentMetadataRoot({ load: () => stored })).root
  }
  expect(await openWith('cloud')).toBe(assets('10.0.41'))
  // With 10.0.41 taken, the search goes on to 10.0.40 instead of giving up.
  expect(await openWith('cloud', assets('10.0.41'))).toBe(assets('10.0.40'))
  const all = [assets('10.0.41'), assets('10.0.40')]
  expect(await openWith('cloud', ...all)).toBe(defaultAotRoot())
  // `clodu` matches no profile, so a typing error takes another way through the code, but it must
  // end in the same per-user folder when all the others are taken.
  for (const active of ['cloud', 'clodu'])
    expect(await openWith(active, ...all, defaultAotRoot())).toBe(join(home, '.tarn-forge', 'aot'))
})

test.each<[SettingsEnvelope, object]>([
  [onConfig, { carrier: 'config', configId: 'mine' }],
  [onLocal, { carrier: 'profile', configId: null }],
  [
    { ...onLocal, activeEnvironmentProfile: 'unknown' },
    { carrier: 'legacy', configId: null },
  ],
  [{}, { carrier: 'legacy', configId: null }],
])('a chosen folder is stored so that it becomes the resolved root', async (settings, expected) => {
  // `retargetRootChoice` changes the object that it gets, and the constants above are shared
  // between cases. The copy is shallow: the lists in it are still the shared ones.
  const changed = { ...settings }
  expect(retargetRootChoice(changed, '/new')).toMatchObject(expected)
  expect((await resolveMetadataRoot(changed, noSources)).root).toBe('/new')
  // A profile must have a folder, so a blank choice is refused rather than stored.
  expect(() => retargetRootChoice({ ...onLocal }, ' ')).toThrow('required string field "metadataRoot"')
})

test('the default root is the sample folder in a checkout, and otherwise a per-user folder', () => {
  const checkout = tempFolder({ 'samples/readme.txt': '' })
  expect(defaultAotRoot(checkout)).toBe(join(checkout, 'samples'))
  const home = tempFolder()
  // The empty home serves as the application folder, too: it has no `samples`, so the per-user
  // folder is returned.
  expect(defaultAotRoot(home, home)).toBe(join(home, '.tarn-forge', 'aot'))
  expect(existsSync(defaultAotRoot(home, home))).toBe(true)
})

test('an invalid stored entry is reported, and so is the second of a name', () => {
  const broken = { ...local, metadataRoot: '' }
  const moved = { ...local, metadataRoot: '/moved' }
  // The position in this list is the `index` of an error. The entry at 2 is valid in itself, but
  // the broken one at 0 already has the name `vm`, so only the first `ude`, at 3, is listed.
  const settings: SettingsEnvelope = { environmentProfiles: [broken, 7, local, ude, ude], other: 1 }
  const repeated = 'an earlier environment profile has this name'
  expect(environmentProfiles.list(settings)).toEqual({
    entries: [ude],
    active: '',
    errors: [
      { index: 0, name: 'vm', message: expect.stringContaining('"metadataRoot"') },
      { index: 1, name: null, message: expect.stringContaining('expected an object, got number') },
      { index: 2, name: 'vm', message: repeated },
      { index: 4, name: 'cloud', message: repeated },
    ],
  })
  expect(() => environmentProfiles.setActive(settings, 'vm')).toThrow(
    'no valid environment profile named "vm"',
  )

  // Replaces the broken entry at 0, the first with this name. That makes `vm` valid, so it can now
  // be activated.
  environmentProfiles.upsert(settings, moved)
  environmentProfiles.setActive(settings, 'vm')
  expect(environmentProfiles.active(settings)).toEqual(moved)
  // What is invalid, repeated or unknown stays in the settings untouched, as an update must not
  // lose the user's data.
  expect(settings).toEqual({
    environmentProfiles: [moved, 7, local, ude, ude],
    activeEnvironmentProfile: 'vm',
    other: 1,
  })
})
