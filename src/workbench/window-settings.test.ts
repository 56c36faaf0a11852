/*
 * Runs the window's settings against a fake host, and compares the values that an early and a late
 * follower receive.
 */
import { expect, test } from 'vitest'
import type { SettingsEditorSnapshot, SettingsSchemaEntry } from '../../host/settings/channels'
import { createWindowSettings } from './window-settings'

const schema: readonly Partial<SettingsSchemaEntry>[] = [{ key: 'autoSave', default: true }]
const snapshot = (values: object, writeOnly = {}) =>
  ({ ok: true, schema, values, writeOnly }) as SettingsEditorSnapshot

test('a window follows settings that it changes itself, or another one, and hears nothing of others', async () => {
  let push = (_snapshot: SettingsEditorSnapshot) => {}
  const settings = createWindowSettings({
    get: async () => snapshot({}),
    // The changed settings come back in the result of `set`; as in the real host, nothing is
    // pushed to the writer.
    set: async (key, value) =>
      value === 'bad' ? { ok: false, reason: 'no' } : { ok: true, snapshot: snapshot({ [key]: value }) },
    onChanged: (listener) => {
      push = listener
      return () => {}
    },
  })
  const applied: object[] = []
  settings.follow(['autoSave', 'kimiApiKey'], (values) => applied.push(values))
  await settings.write('autoSave', false)
  // A refused write has no snapshot, so followers hear nothing.
  await settings.write('autoSave', 'bad')
  // Just `other` differs here, which nobody follows, so no call results.
  push(snapshot({ autoSave: false, other: 1 }))
  push(snapshot({ autoSave: true }, { kimiApiKey: { configured: true } }))
  const late: object[] = []
  // Gets the latest values at once, without a new change.
  settings.follow(['autoSave'], (values) => late.push(values))
  expect([applied, late]).toEqual([
    [{ autoSave: true }, { autoSave: false }, { autoSave: true, kimiApiKey: { configured: true } }],
    [{ autoSave: true }],
  ])
})
