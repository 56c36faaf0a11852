/*
 * Checks the validators and resolvers for environment profiles and metadata configurations. The
 * valid objects at the top serve as a base, and each refused case spreads one and spoils a single
 * field, so that the expected message can have only that cause. Messages are compared in full,
 * since callers see the path and the field name in them.
 */
import { expect, test } from 'vitest'
import {
  resolveEnvironmentProfile,
  resolveMetadataConfig,
  validateEnvironmentProfile,
  validateMetadataConfig,
} from './index'

/**
 * The space before "vm" must survive: validation refuses blank names but doesn't trim the others.
 */
const local = { kind: 'local-onebox', name: ' vm', metadataRoot: 'K:/AosService' }
const principal = { method: 'service-principal', clientId: 'c', tenantId: 't' }
/**
 * The capital scheme and the trailing slash are deliberate, as accepted addresses come back
 * without being normalised.
 */
const ude = {
  kind: 'ude',
  name: 'cloud',
  metadataRoot: 'C:/meta',
  dataverseUrl: 'HTTPS://org.example.com',
  fnoUrl: 'https://fno.example.com/',
  authProfile: principal,
}
const config = { name: 'mine', customMetadataFolder: 'C:/meta' }

test.each([
  ['a local profile', { aossUrl: 'https://vm', ...local }],
  ['a cloud profile', ude],
  ['a cloud profile with a device code', { ...ude, authProfile: { method: 'device-code' } }],
])('%s is accepted unchanged', (_what, profile) => {
  expect(validateEnvironmentProfile(profile)).toEqual(profile)
})

const noRecord = 'expected an object, got'
// Some rows depend on the order of the checks. `{}` lacks every field but is refused for its kind,
// which is tested first. A null `aossUrl` is refused although the field is optional, because the
// validator asks whether the key is present, not whether it has a value.
test.each<[unknown, string]>([
  [null, `profile: ${noRecord} null`],
  ['vm', `profile: ${noRecord} string`],
  [[], `profile: ${noRecord} object`],
  [{ ...local, kind: 'Ude' }, 'profile: unknown or missing kind "Ude" (expected "local-onebox" or "ude")'],
  [{}, 'profile: unknown or missing kind (expected "local-onebox" or "ude")'],
  [{ ...local, name: '   ' }, 'profile: missing or empty required string field "name"'],
  [{ ...local, metadataRoot: '' }, 'profile: missing or empty required string field "metadataRoot"'],
  [
    { ...local, dataverseUrl: 'https://x' },
    'profile: unknown field "dataverseUrl" (allowed: kind, name, metadataRoot, aossUrl)',
  ],
  [{ ...local, aossUrl: 'http://vm' }, 'profile: field "aossUrl" must be an https:// URL, got "http://vm"'],
  [{ ...local, aossUrl: 'https://' }, 'profile: field "aossUrl" is not a valid URL: "https://"'],
  [{ ...local, aossUrl: null }, 'profile: missing or empty required string field "aossUrl"'],
  [{ ...ude, authProfile: undefined }, 'profile.authProfile: "authProfile" must be an object'],
  [
    { ...ude, authProfile: { ...principal, clientSecret: 's' } },
    'profile.authProfile: unknown field "clientSecret" (allowed: method, clientId, tenantId)',
  ],
  [
    { ...ude, authProfile: { method: 'password' } },
    'profile.authProfile: unknown authProfile.method "password" (expected "device-code" or "service-principal")',
  ],
])('profile %j is refused', (profile, message) => {
  // Given a plain string, `toThrow` would accept a message that merely contains it; the matcher
  // demands the exact text.
  expect(() => validateEnvironmentProfile(profile)).toThrow(
    expect.objectContaining({ message: `invalid environment profile at ${message}` }),
  )
})

// The index in a message is that of the faulty entry: in `['/x', ' ']` the first folder passes and
// the blank one is reported as [1].
test.each<[unknown, string]>([
  [7, `${noRecord} number`],
  [
    { ...config, folder: 'x' },
    'unknown field "folder" (allowed: name, customMetadataFolder, referenceMetadataFolders, appVersion, xrefServer, xrefDatabase)',
  ],
  [
    { ...config, referenceMetadataFolders: 'x' },
    'field "referenceMetadataFolders" must be an array of folder paths',
  ],
  [
    { ...config, referenceMetadataFolders: ['/x', ' '] },
    'referenceMetadataFolders[1] must be a non-empty folder path',
  ],
  [
    { ...config, referenceMetadataFolders: ['x'] },
    "referenceMetadataFolders[0]: “x” isn't a whole path — type it from the drive or the root",
  ],
  [{ ...config, appVersion: null }, 'missing or empty required string field "appVersion"'],
])('configuration %j is refused', (value, message) => {
  expect(() => validateMetadataConfig(value)).toThrow(
    expect.objectContaining({ message: `invalid metadata config at config: ${message}` }),
  )
})

test('a configuration without reference folders gets an empty list', () => {
  expect(validateMetadataConfig({ appVersion: '10.0.40', ...config })).toEqual({
    ...config,
    referenceMetadataFolders: [],
    appVersion: '10.0.40',
  })
})

// The implicit profile has an empty `metadataRoot`, which `validateEnvironmentProfile` refuses. It
// must therefore be returned without validation, and passing it back in as a value would throw.
test('a missing value gives the implicit profile and configuration', () => {
  expect(resolveEnvironmentProfile()).toEqual({ kind: 'local-onebox', name: 'local', metadataRoot: '' })
  expect(resolveMetadataConfig()).toEqual({
    name: 'default',
    customMetadataFolder: '',
    referenceMetadataFolders: [],
  })
})
