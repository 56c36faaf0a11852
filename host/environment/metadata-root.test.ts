import { existsSync } from 'node:fs'
import { join } from 'node:path'
import { tempFolder } from '@tarn-forge/testing/temp-folder'
import { expect, test } from 'vitest'
import type { SettingsEnvelope } from '../settings/envelope'
import { udeProfile as ude } from '../testing/ude-profile'
import { defaultAotRoot } from './default-root'
import { resolveMetadataRoot, retargetRootChoice } from './metadata-root'
import { environmentProfiles } from './stored-entries'

const here = process.cwd()
const local = { kind: 'local-onebox', name: 'vm', metadataRoot: '/gone' }
const profiles = { environmentProfiles: [local, ude], aotRoot: '/legacy' }
const onLocal = { ...profiles, activeEnvironmentProfile: 'vm' }
const onUde = { ...profiles, activeEnvironmentProfile: 'cloud' }
const config = { name: 'mine', customMetadataFolder: here }
const onConfig = { ...onLocal, metadataConfigs: [config], activeMetadataConfig: 'mine' }

test.each<[string, SettingsEnvelope, object, object]>([
  [
    'the variable overrides all settings',
    onConfig,
    { envRoot: '/env' },
    { root: '/env', source: 'env-var', configId: null },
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
    { detectUdeAssets: () => '/assets' },
    { root: '/assets', source: 'ude-assets', unavailableReason: null },
  ],
  [
    'a UDE profile without a download falls back to the default',
    onUde,
    { detectUdeAssets: () => null },
    {
      root: '/default',
      source: 'default',
      unavailableReason: expect.stringMatching(/^UDE metadata not downloaded yet/),
    },
  ],
  [
    'an invalid profile is ignored',
    { ...onLocal, environmentProfiles: [{ ...local, kind: 'x' }, local] },
    {},
    { root: '/legacy', source: 'legacy-setting' },
  ],
  [
    'nothing is stored',
    {},
    {},
    { root: '/default', source: 'default', configId: null, unavailableReason: null },
  ],
])('%s', (_what, settings, sources, expected) => {
  expect(resolveMetadataRoot(settings, { defaultRoot: () => '/default', ...sources })).toMatchObject(expected)
})

test.each<[SettingsEnvelope, object]>([
  [onConfig, { carrier: 'config', configId: 'mine' }],
  [onLocal, { carrier: 'profile', configId: null }],
  [
    { ...onLocal, activeEnvironmentProfile: 'unknown' },
    { carrier: 'legacy', configId: null },
  ],
  [{}, { carrier: 'legacy', configId: null }],
])('a chosen folder is stored so that it becomes the resolved root', (settings, expected) => {
  const changed = { ...settings }
  expect(retargetRootChoice(changed, '/new')).toEqual(expected)
  expect(resolveMetadataRoot(changed, { defaultRoot: () => '/default' }).root).toBe('/new')
  expect(() => retargetRootChoice({ ...onLocal }, ' ')).toThrow('required string field "metadataRoot"')
})

test('the default root is the sample folder in a checkout, and otherwise a per-user folder', () => {
  const checkout = tempFolder({ 'samples/readme.txt': '' })
  expect(defaultAotRoot(checkout)).toBe(join(checkout, 'samples'))
  const home = tempFolder()
  expect(defaultAotRoot(home, home)).toBe(join(home, '.tarn-forge', 'aot'))
  expect(existsSync(defaultAotRoot(home, home))).toBe(true)
})

test('an invalid stored entry is reported, and kept until a valid one of that name replaces it', () => {
  const broken = { ...local, metadataRoot: '' }
  const settings: SettingsEnvelope = { environmentProfiles: [broken, 7, local], other: 1 }
  expect(environmentProfiles.list(settings)).toEqual({
    entries: [local],
    active: '',
    errors: [
      { index: 0, name: 'vm', message: expect.stringContaining('"metadataRoot"') },
      { index: 1, name: null, message: expect.stringContaining('expected an object, got number') },
    ],
  })
  expect(() => environmentProfiles.setActive(settings, 'local')).toThrow(
    'no valid environment profile named "local"',
  )

  environmentProfiles.setActive(settings, 'vm')
  expect(environmentProfiles.active(settings).name).toBe('local') // the first of that name is invalid
  environmentProfiles.upsert(settings, local)
  environmentProfiles.upsert(settings, ude)
  expect(settings).toEqual({
    environmentProfiles: [local, 7, local, ude],
    activeEnvironmentProfile: 'vm',
    other: 1,
  })
})
