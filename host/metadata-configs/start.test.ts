/*
 * Sends requests to the metadata configuration service on a host that records root switches. One
 * test follows a configuration from storing to activation, and the other checks the report for
 * each field. Folders and asset versions are real directories, created as the cases need them.
 */
import { mkdirSync } from 'node:fs'
import { join } from 'node:path'
import { tempFolder } from '@tarn-forge/testing/temp-folder'
import { expect, test } from 'vitest'
import { followSettings } from '../environment/follow-settings'
import { rootSwitchHost } from '../testing/root-switch-host'
import { startMetadataConfigService } from './start'

/**
 * `followSettings` returns the function that the service calls to apply a newly activated
 * configuration.
 */
function start() {
  const host = rootSwitchHost({})
  startMetadataConfigService(host, followSettings(host))
  return host
}

test('a stored configuration switches the root only when it is activated', async () => {
  const { request, switches } = start()
  // The folder doesn't exist, yet storing and activating both succeed. Activation tells of the
  // missing folder in `unavailableReason` instead of failing.
  const config = { name: 'mine', customMetadataFolder: '/gone', referenceMetadataFolders: [] }
  expect(await request('metaconfig:upsert', config)).toEqual({ ok: true })
  expect(await request('metaconfig:set-active', 'default')).toEqual({
    ok: false,
    error: 'no valid metadata config named "default"',
  })
  // Neither storing a configuration nor a refused activation may switch the root.
  expect(switches).toEqual([])

  expect(await request('metaconfig:set-active', 'mine')).toEqual({
    ok: true,
    root: '/gone',
    unavailableReason: expect.stringContaining('does not exist on disk'),
  })
  expect(switches).toEqual([{ root: '/gone', configId: 'mine' }])
  expect(await request('metaconfig:list')).toEqual({ configs: [config], active: 'mine', errors: [] })
  expect(await request('metaconfig:active')).toEqual(config)
})

test('validation reports the shape, or else each folder and the version', async () => {
  const { request, assets } = start()
  // Contains one entry named "file", used below as a reference folder that exists but isn't a
  // directory.
  const folder = tempFolder({ file: '' })
  const validate = (fields: object) =>
    request('metaconfig:validate', { name: 'mine', customMetadataFolder: folder, ...fields })
  const report = (field: string, ok: boolean, text?: string) => ({
    field,
    ok,
    message: text ? expect.stringContaining(text) : null,
  })
  const custom = report('customMetadataFolder', true)

  // A wrong shape gives a single "config" entry in place of the reports on folders and version.
  expect(await validate({ extra: 1 })).toEqual({
    ok: true,
    valid: false,
    fields: [report('config', false, 'unknown field "extra"')],
  })
  // No assets folder can be listed yet, so the version passes with a remark.
  expect(await validate({ appVersion: '10.0.9' })).toMatchObject({
    valid: true,
    fields: [custom, report('appVersion', true, 'could not be checked')],
  })
  // The underscore keeps "_downloads" out of the versions, so the last case lists 10.0.40 alone as
  // available.
  for (const name of ['10.0.40', '_downloads']) mkdirSync(join(assets, name), { recursive: true })
  expect(await validate({ appVersion: '10.0.40' })).toMatchObject({ valid: true })
  const referenceMetadataFolders = [join(folder, 'file'), join(folder, 'gone')]
  expect(await validate({ appVersion: '10.0.9', referenceMetadataFolders })).toMatchObject({
    valid: false,
    fields: [
      custom,
      report('referenceMetadataFolders[0]', false, 'exists but is not a directory'),
      report('referenceMetadataFolders[1]', false, 'does not exist or is not readable'),
      report('appVersion', false, '(available: 10.0.40)'),
    ],
  })
})
