import { readdirSync, readFileSync, writeFileSync } from 'node:fs'
import { tempFolder } from '@tarn-forge/testing/temp-folder'
import { beforeEach, expect, test, vi } from 'vitest'
import type { ProtectedStore } from '../shell/desktop-shell'
import { createSettingsFile } from './settings-file'

/** File operations that fail, as with a file that another program holds or a disk that is full. */
const failing = vi.hoisted(() => new Set<string>())
vi.mock('node:fs', async (importReal) => {
  const real = await importReal<typeof import('node:fs')>()
  const failable = <A extends unknown[], R>(name: string, call: (...args: A) => R) => {
    return (...args: A) => {
      if (failing.has(name)) throw Object.assign(new Error(`${name} refused`), { code: 'EBUSY' })
      return call(...args)
    }
  }
  return {
    ...real,
    readFileSync: failable('read', real.readFileSync),
    renameSync: failable('rename', real.renameSync),
    copyFileSync: failable('copy', real.copyFileSync),
    fsyncSync: failable('flush', real.fsyncSync),
  }
})
beforeEach(() => failing.clear())

function fakeSecrets(initial: Record<string, string> = {}) {
  const stored = new Map(Object.entries(initial))
  const state = { readable: true }
  const secrets: ProtectedStore = {
    lastsForRunOnly: false,
    values: () => (state.readable ? Object.fromEntries(stored) : null),
    set: (name, value) => void stored.set(name, value),
    remove: (name) => void stored.delete(name),
  }
  return { secrets, stored, state }
}

function setUp(text?: string, initialSecrets?: Record<string, string>) {
  const folder = tempFolder(text === undefined ? {} : { 'settings.json': text })
  const protectedStore = fakeSecrets(initialSecrets)
  const settings = createSettingsFile(folder, protectedStore.secrets)
  const textOnDisk = () => readFileSync(settings.path, 'utf8')
  return { folder, settings, textOnDisk, ...protectedStore }
}

test('a first save writes its keys and the version', () => {
  const { settings, textOnDisk } = setUp()
  expect(settings.load()).toEqual({})
  expect(settings.takeLoadIssue()).toBeNull()
  settings.update((all) => {
    all.autoSave = true
  })
  expect(textOnDisk()).toBe('{\n  "autoSave": true,\n  "settingsVersion": 3\n}')
})

test.each([
  [
    'unknown keys, in their order',
    '{"z":1,"settingsVersion":3,"a":[2]}',
    { z: 1, settingsVersion: 3, a: [2], k: 1 },
    undefined,
  ],
  ['a byte-order mark', '\uFEFF{"settingsVersion":3}', { settingsVersion: 3, k: 1 }, undefined],
  ['no version', '{"a":1}', { a: 1, settingsVersion: 3, k: 1 }, undefined],
  [
    'a newer version',
    '{"settingsVersion":7,"a":1}',
    { settingsVersion: 7, a: 1, k: 1 },
    /newer Tarnforge \(settingsVersion 7 > 3\)/,
  ],
  [
    'a strange version',
    '{"settingsVersion":"2"}',
    { settingsVersion: 3, k: 1 },
    /unreadable settingsVersion \("2"\)/,
  ],
])('a file with %s survives a load and a save', (_what, text, saved, warning) => {
  const { settings, textOnDisk } = setUp(text)
  settings.load()
  expect(textOnDisk()).toBe(text)
  const issue = settings.takeLoadIssue()
  if (warning) expect(issue).toEqual({ kind: 'migration-warning', message: expect.stringMatching(warning) })
  else expect(issue).toBeNull()

  settings.update((all) => {
    all.k = 1
  })
  expect(textOnDisk()).toBe(JSON.stringify(saved, null, 2))
})

test.each([
  ['{"autoSave":tr', 'corrupt-file', {}],
  ['[]', 'migration-warning', { settingsVersion: 3 }],
])('the damaged file %s is backed up and reported once', (text, kind, loaded) => {
  const { folder, settings } = setUp(text)
  expect(settings.load()).toEqual(loaded)
  const [backup, ...others] = readdirSync(folder)
  expect(others).toEqual([])
  expect(backup).toMatch(/^settings\.json\.corrupt-\d{4}-\d\d-\d\dT\d\d-\d\d-\d\d-\d{3}Z\.bak$/)
  expect(readFileSync(`${folder}/${backup}`, 'utf8')).toBe(text)

  const issue = settings.takeLoadIssue()
  expect(issue?.kind).toBe(kind)
  if (issue?.backupPath)
    expect(issue.message).toContain(`— the original was preserved at ${backup} and settings were reset`)
  expect(settings.takeLoadIssue()).toBeNull()
  settings.save({})
  expect(settings.load()).toEqual({ settingsVersion: 3 })
})

test('a file that cannot be read stays in place, and is loaded as soon as it can be', async () => {
  const { folder, settings, textOnDisk } = setUp('{"autoSave":true}')
  failing.add('read')
  const save = () =>
    settings.update((all) => {
      all.colorTheme = 'light'
    })
  const whenReadable = new Promise<void>((resolve) => settings.onChanged(resolve))
  expect(settings.load()).toEqual({})
  expect(settings.takeLoadIssue()?.message).toContain('the default settings apply')
  expect(save).toThrow("settings.json can't be read (read refused)")

  failing.clear()
  await whenReadable
  expect(textOnDisk()).toBe('{"autoSave":true}')
  save()
  expect(settings.load()).toMatchObject({ autoSave: true, colorTheme: 'light' })
  expect(readdirSync(folder)).toEqual(['settings.json'])
})

test.each([
  ['{\n  "autoSave": true\n  "a": 1\n}', 'line 2: a comma'],
  ['[]', 'no settings object'],
  ['', 'line 1'],
])(
  'after the first load, the damaged file %j stays in place and the last valid settings apply',
  (text, reason) => {
    const { folder, settings, textOnDisk } = setUp('{"settingsVersion":3,"autoSave":true}', {
      kimiApiKey: 'key',
    })
    const valid = settings.load()
    const save = () => settings.update((all) => Object.assign(all, { colorTheme: 'light' }))
    writeFileSync(settings.path, text)
    expect(settings.load()).toEqual(valid)
    const message = expect.stringContaining(reason)
    expect(settings.takeLoadIssue()).toEqual({ kind: 'corrupt-file', message })
    expect(save).toThrow(expect.objectContaining({ message }))
    expect([textOnDisk(), readdirSync(folder)]).toEqual([text, ['settings.json']])

    writeFileSync(settings.path, '{"settingsVersion":3}')
    save()
    expect(settings.load()).toEqual({ settingsVersion: 3, colorTheme: 'light', kimiApiKey: 'key' })
  },
)

test('an interrupted save leaves the old file', () => {
  const { folder, settings, textOnDisk } = setUp('{"autoSave":true}')
  const loaded = settings.load()
  failing.add('flush')
  expect(() => settings.save({ ...loaded, autoSave: false })).toThrow('flush refused')
  expect(textOnDisk()).toBe('{"autoSave":true}')
  expect(readdirSync(folder)).toEqual(['settings.json'])
})

test('a secret is stored only in the protected store', () => {
  const { settings, textOnDisk, stored } = setUp('{"kimiApiKey":"by hand","autoSave":true}', {
    kimiApiKey: 'old',
  })
  expect(settings.load()).toMatchObject({ kimiApiKey: 'by hand' })
  settings.update(() => {})
  expect(textOnDisk()).toBe('{\n  "autoSave": true,\n  "settingsVersion": 3\n}')
  expect(settings.load()).toMatchObject({ kimiApiKey: 'by hand' })

  settings.update((all) => {
    delete all.kimiApiKey
  })
  expect(stored.size).toBe(0)
})

test('saving while the protected store is locked keeps its secrets', () => {
  const { settings, state } = setUp('{}', { kimiApiKey: 'secret' })
  state.readable = false
  const loaded = settings.load()
  expect(loaded).not.toHaveProperty('kimiApiKey')
  state.readable = true
  settings.save({ ...loaded, autoSave: true })
  expect(settings.load()).toMatchObject({ autoSave: true, kimiApiKey: 'secret' })
})

test('a manual edit takes effect at the next load', () => {
  const { settings } = setUp('{"settingsVersion":3}')
  settings.load()
  writeFileSync(settings.path, '{"settingsVersion":3,"aotRoot":"K:/"}')
  expect(settings.load()).toEqual({ settingsVersion: 3, aotRoot: 'K:/' })
})
