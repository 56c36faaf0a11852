import { readFileSync } from 'node:fs'
import { join } from 'node:path'
import { onTeardown } from '@tarn-forge/testing/on-teardown'
import { tempFolder } from '@tarn-forge/testing/temp-folder'
import { expect, test, vi } from 'vitest'
import { startAotService } from './aot/start'
import { boot } from './boot'
import { createRouter } from './bridge/router'
import { type BridgeMember, bridgeMembers, MENU_RELAY_CHANNEL, PAGE_ERROR_CHANNEL } from './bridge/table'
import { createOpenContext } from './environment/open-context'
import { logFileNameFor } from './log/log-file'
import { testHost } from './testing/test-host'

vi.mock('./aot/start', { spy: true })
vi.mock('./bridge/router', { spy: true })

// No window opens here, but the services start their workers from the built application.
test('every channel of the table has a handler before the first window opens', async () => {
  vi.stubEnv('XPP_AOT_ROOT', tempFolder())
  const { shell, emitWillQuit } = testHost(
    {},
    { windows: () => [], openWindow: () => new Promise(() => {}), onAllWindowsClosed: () => () => {} },
  )
  const router = createRouter(shell.windows, createOpenContext({}), () => {})
  const handle = vi.spyOn(router, 'handle')
  const on = vi.spyOn(router, 'on')
  vi.mocked(createRouter).mockReturnValue(router)
  onTeardown(emitWillQuit)

  // The boot never finishes, because its window never opens. The race reports an error thrown before that.
  await Promise.race([boot(shell), Promise.resolve()])
  // The first-run setup and the index write to the data folder, so they have to finish before that is removed.
  const logFile = join(shell.dataFolder, 'Logs', logFileNameFor(new Date()))
  await expect.poll(() => readFileSync(logFile, 'utf8')).toContain('first-run setup')
  await expect.poll(() => vi.mocked(startAotService).mock.results[0]?.value.isReady()).toBe(true)

  const channelsOf = (kind: BridgeMember['kind']) =>
    bridgeMembers.filter((member) => member.kind === kind).map(({ channel }) => channel)
  const missing = (channels: string[], registrations: unknown[][]) =>
    channels.filter((channel) => !registrations.some(([registered]) => registered === channel))
  expect(missing(channelsOf('request'), handle.mock.calls)).toEqual([])
  expect(missing([...channelsOf('send'), MENU_RELAY_CHANNEL, PAGE_ERROR_CHANNEL], on.mock.calls)).toEqual([])
})
