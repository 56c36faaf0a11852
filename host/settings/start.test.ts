/*
 * Checks which settings changes the service pushes to pages. Changes go in as page requests,
 * direct updates or writes to the settings file, and come out in `pushes`, which grows until a
 * test empties it. Pushes caused by the file are awaited, while a push to the other pages is there
 * once the request is answered.
 */
import { writeFileSync } from 'node:fs'
import { expect, onTestFinished, test, vi } from 'vitest'
import { testHost } from '../testing/test-host'
import { testPage } from '../testing/test-page'
import { startSettingsService } from './start'

function setUp() {
  const host = testHost()
  startSettingsService(host)
  return host
}

test('external changes are pushed to the pages, even after the file was replaced, but their own are not', async () => {
  const { settings, pushes, request } = setUp()
  for (const theme of ['light', 'dark']) {
    // This bypasses the router, so there is no own write to compare with, and the change is
    // broadcast.
    settings.update((all) => {
      all.colorTheme = theme
    })
    const snapshot = expect.objectContaining({ values: { colorTheme: theme } })
    // Polling empties the list, so the second theme is checked without the first one's push.
    await expect.poll(() => pushes.splice(0)).toEqual([['settings:changed', snapshot]])
  }

  expect(await request('settings:set', 42, true)).toEqual({
    ok: false,
    reason: 'settings:set expects a string key',
  })
  // With the clock stopped, it doesn't matter how late the file watcher reports the write.
  vi.setSystemTime(Date.now())
  onTestFinished(() => void vi.useRealTimers())
  const fileChanged = new Promise<void>((resolve) => settings.onChanged(resolve))
  // Without a value the handler takes null, which removes the theme set above.
  expect(await request('settings:set', 'colorTheme')).toMatchObject({ ok: true, snapshot: { modified: [] } })
  await fileChanged
  expect(pushes).toEqual([])

  // A manual edit right after that write is still pushed.
  writeFileSync(settings.path, '{"autoSave":true}')
  await new Promise<void>((resolve) => settings.onChanged(resolve))
  // The clock still stands within the 400 ms, so only the different snapshot tells this change
  // from an echo.
  expect(pushes).toEqual([['settings:changed', expect.objectContaining({ values: { autoSave: true } })]])
})

test('a change made in one window is pushed to the others at once', async () => {
  const { router, pushes } = setUp()
  const second = testPage(router)
  await second.request('settings:set', 'colorTheme', 'light')
  const snapshot = expect.objectContaining({ values: { colorTheme: 'light' } })
  expect(pushes).toEqual([['settings:changed', snapshot]])
})

test('a syntax error in a manual edit is logged and pushed', async () => {
  const { settings, status, pushes } = setUp()
  settings.load()
  writeFileSync(settings.path, '{"autoSave":true')
  const explained = expect.stringContaining("[settings] corrupt-file: settings.json can't be read (line 1")
  await expect.poll(() => status.logTail('aot')).toEqual([explained])
  expect(pushes[0]?.[1]).toMatchObject({
    loadIssue: expect.stringContaining('the last valid settings apply'),
  })
  // This load may leave the damaged file's issue behind, which the service must drop once the file
  // is corrected.
  settings.load()
  pushes.length = 0
  writeFileSync(settings.path, '{"autoSave":true}')
  await expect.poll(() => pushes).toHaveLength(1)
  expect(pushes[0]?.[1]).not.toHaveProperty('loadIssue')
})
