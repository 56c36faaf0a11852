/*
 * Tests the settings editor against an in-memory settings file, together with the schema, the
 * default lookup and the cleaning of UDE options. `setUp` wraps a plain object as the file, so a
 * test passes in what is stored, calls `get` or `set`, and then inspects the same object. The
 * tables cover accepted and refused values, one row for each rule or edge case.
 */
import { expect, test } from 'vitest'
import type { SettingsSchemaEntry } from './channels'
import { type SettingsEnvelope, textSetting } from './envelope'
import { findSettingSchema, SETTINGS_SCHEMA, validateSettingValue } from './schema'
import { createSettingsEditor } from './settings-editor'
import { sanitizeUdeOptions } from './ude-options'

/**
 * The environment defaults to an empty object; without it the editor would fall back to
 * `process.env`, and a variable set on the machine could change the results.
 */
function setUp(stored: SettingsEnvelope, environment = {}, lastsForRunOnly = false) {
  const file = {
    path: '/data/settings.json',
    load: () => ({ ...stored }),
    // Changes the caller's own object, which is how the tests see what `set` has stored or
    // deleted.
    update: <T>(change: (settings: SettingsEnvelope) => T) => change(stored),
  }
  return createSettingsEditor(file, environment, { lastsForRunOnly })
}

test('a snapshot shows what is stored, never a secret', () => {
  const stored = {
    recentItems: [],
    settingsVersion: 3,
    themeChosen: true,
    kimiApiKey: 'sk-1',
    colorTheme: 'light',
    notes: 'x'.repeat(200),
  }
  const snapshot = setUp(stored).get()
  // `modified` follows the order of the schema, not of the file, and `unknown` leaves out
  // `settingsVersion`. The notes are 202 characters as JSON, so the preview keeps 117 of them, the
  // opening quote and 116 letters, and adds the ellipsis.
  expect(snapshot).toMatchObject({
    ok: true,
    values: { colorTheme: 'light', themeChosen: true },
    modified: ['colorTheme', 'themeChosen'],
    writeOnly: { kimiApiKey: { configured: true, source: 'settings' } },
    unknown: [
      { key: 'recentItems', preview: '[]' },
      { key: 'notes', preview: `"${'x'.repeat(116)}…` },
    ],
    path: '/data/settings.json',
  })
  // `toMatchObject` ignores additional properties, so only a search through the whole serialized
  // snapshot shows that the key appears nowhere in it.
  expect(JSON.stringify(snapshot)).not.toContain('sk-1')
  expect(setUp(stored, { RUD_URIV_UZA_ZER: 'sk-2' }).get().writeOnly.kimiApiKey?.source).toBe('env')
  expect(setUp(stored, {}, true).get().writeOnly.kimiApiKey).toMatchObject({ lastsForRunOnly: true })
  expect(setUp({}).get().writeOnly.kimiApiKey).toEqual({ configured: false, source: null })
})

const profile = { kind: 'local-onebox', name: 'vm', metadataRoot: 'K:/' }
// An expected value of undefined means that the key is removed. A blank removes `workspaceRoot`,
// which has `blankClears`, but is stored for `lastSeenVersion`, which hasn't; null removes a key
// either way.
test.each<[string, unknown, unknown]>([
  ['autoSave', true, true],
  ['workspaceRoot', '"C:\\my repo" ', 'C:\\my repo'],
  ['workspaceRoot', '   ', undefined],
  ['lastSeenVersion', '', ''],
  ['gitAuthorName', null, undefined],
  ['kimiApiKey', 'sk-1', 'sk-1'],
  ['environmentProfiles', [profile], [profile]],
])('setting %s to %j stores %j', (key, value, expected) => {
  // The old value makes a removal visible, and `other` shows that a change leaves the remaining
  // keys alone.
  const stored: SettingsEnvelope = { [key]: 'before', other: 1 }
  expect(setUp(stored).set(key, value)).toMatchObject({ ok: true, snapshot: { ok: true } })
  expect(stored).toEqual(expected === undefined ? { other: 1 } : { [key]: expected, other: 1 })
})

// The reasons are matched as substrings, so the last row fixes the index of the bad profile but
// not the full text of its error.
test.each<[string, unknown, string]>([
  ['recentItems', [], '"recentItems" is not a declared setting — the Settings GUI only edits schema keys.'],
  ['autoSave', 'yes', '"autoSave" expects a boolean (true/false)'],
  ['aotRoot', 7, '"aotRoot" expects a string'],
  ['kimiApiKey', 7, '"kimiApiKey" expects a string (the new value)'],
  ['colorTheme', 'blue', '"colorTheme" must be one of "dark", "light", got "blue"'],
  ['colorTheme', 7, '"colorTheme" expects one of its declared options'],
  ['aosBaseUrl', 'devvm.example.com', '"aosBaseUrl" must be an https:// URL, got "devvm.example.com"'],
  ['setup', { at: new Date() }, '"setup" expects a JSON-serializable value (plain objects/arrays/scalars)'],
  ['environmentProfiles', {}, '"environmentProfiles" expects an array of profile objects'],
  [
    'environmentProfiles',
    [profile, { kind: 'ude' }],
    'environmentProfiles[1]: invalid environment profile at profile: ',
  ],
])('setting %s to %j is refused', (key, value, reason) => {
  const stored = {}
  expect(setUp(stored).set(key, value)).toEqual({ ok: false, reason: expect.stringContaining(reason) })
  expect(stored).toEqual({})
})

test('a setting that cannot be written is refused with the reason', () => {
  // `set` has to turn an exception from the file into a refusal, with the error code put into
  // words.
  const update = () => {
    throw Object.assign(new Error('ENOSPC: no space left on device, write'), { code: 'ENOSPC' })
  }
  const editor = createSettingsEditor({ path: '', load: () => ({}), update })
  expect(editor.set('autoSave', true)).toEqual({
    ok: false,
    reason: 'could not save "autoSave": the disk is full',
  })
})

test('a setting that is absent or of the wrong type has its default', () =>
  expect([{}, { colorTheme: 7 }].map((stored) => textSetting(stored, 'colorTheme'))).toEqual([
    'dark',
    'dark',
  ]))

test('every default is a valid value', () => {
  // Null stands for no default. It has to be skipped, because the password entry would refuse it
  // as not being a string.
  const problems = SETTINGS_SCHEMA.filter((entry) => entry.default !== null).map((entry) =>
    validateSettingValue(entry, entry.default),
  )
  expect(problems.filter(Boolean)).toEqual([])
})

test('a number stays within its bounds', () => {
  // No declared setting is a number, so the entry is made from another one, with its key and type
  // replaced.
  const entry: SettingsSchemaEntry = {
    ...findSettingSchema('autoSave')!,
    key: 'n',
    type: 'number',
    min: 1,
    max: 2,
  }
  expect([1, 2, 0, 3, Infinity].map((value) => validateSettingValue(entry, value))).toEqual([
    undefined,
    undefined,
    '"n" must be ≥ 1, got 0',
    '"n" must be ≤ 2, got 3',
    '"n" expects a finite number',
  ])
})

// An option of the wrong type and an unknown one are dropped singly, while the valid one is kept;
// a value that isn't an object gives no options.
test.each([
  [
    { autoSetupOnFirstRun: 'yes', suppressExplorerWhileDeploying: true, extra: 1 },
    { suppressExplorerWhileDeploying: true },
  ],
  [null, {}],
  [[true], {}],
])('UDE options %j are cleaned to %j', (value, expected) => {
  expect(sanitizeUdeOptions(value)).toEqual(expected)
})
