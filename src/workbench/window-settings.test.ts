import { expect, test } from 'vitest'
import type { SettingsEditorSnapshot } from '../../host/settings/channels'
import { createWindowSettings } from './window-settings'

const snapshot = (values: object, writeOnly = {}) =>
  ({ ok: true, values, writeOnly }) as SettingsEditorSnapshot

test('a window follows settings that it changes itself, or another one, and hears nothing of others', async () => {
  let push = (_snapshot: SettingsEditorSnapshot) => {}
  const settings = createWindowSettings({
    get: async () => snapshot({ auto: false }),
    set: async (key, value) =>
      value === 'bad' ? { ok: false, reason: 'no' } : { ok: true, snapshot: snapshot({ [key]: value }) },
    onChanged: (listener) => {
      push = listener
      return () => {}
    },
  })
  const applied: object[] = []
  settings.follow(['auto', 'key'], (values) => applied.push(values))
  await settings.write('auto', true)
  await settings.write('auto', 'bad')
  push(snapshot({ auto: true, other: 1 }))
  push(snapshot({ auto: true }, { key: { configured: true } }))
  const late: object[] = []
  settings.follow(['auto'], (values) => late.push(values))
  expect([applied, late]).toEqual([
    [{ auto: false }, { auto: true }, { auto: true, key: { configured: true } }],
    [{ auto: true }],
  ])
})
