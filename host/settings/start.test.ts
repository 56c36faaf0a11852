import { writeFileSync } from 'node:fs'
import { setTimeout as pause } from 'node:timers/promises'
import { expect, test, vi } from 'vitest'
import { testHost } from '../testing/test-host'
import { startSettingsService } from './start'

function setUp() {
  const host = testHost()
  startSettingsService(host)
  return host
}

test('changes made elsewhere reach the pages, also after the file was replaced; their own do not', async () => {
  const { settings, pushes, request } = setUp()
  for (const theme of ['light', 'dark']) {
    settings.update((all) => {
      all.colorTheme = theme
    })
    const snapshot = expect.objectContaining({ values: { colorTheme: theme } })
    await vi.waitFor(() => expect(pushes.splice(0)).toEqual([['settings:changed', snapshot]]))
  }

  expect(await request('settings:set', 42, true)).toEqual({
    ok: false,
    reason: 'settings:set expects a string key',
  })
  expect(await request('settings:set', 'colorTheme')).toMatchObject({ ok: true, snapshot: { modified: [] } })
  await pause(300)
  expect(pushes).toEqual([])
})

test('a slip in a hand edit is explained in the log', async () => {
  const { settings, status } = setUp()
  writeFileSync(settings.path, '{"autoSave":true')
  const explained = expect.stringContaining('[settings] corrupt-file: settings.json was unreadable')
  await vi.waitFor(() => expect(status.logTail('aot')).toEqual([explained]))
})
