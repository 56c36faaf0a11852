/*
 * Runs the workspace service on a test host and checks it from a page's side, by the replies to
 * its requests and the messages pushed to it. The tests cover changes of the folder, recent items
 * that vanish and return, and invalid requests.
 */
import { writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { removePathSync } from '@tarn-forge/common/remove-path'
import { tempFolder } from '@tarn-forge/testing/temp-folder'
import { expect, test, vi } from 'vitest'
import { followSettings } from '../environment/follow-settings'
import { testHost } from '../testing/test-host'
import { startWorkspaceService } from './start'

const CLOSED = { root: null, name: null }
const FOLDER = join(tempFolder({ 'Fleet/a': '' }), 'Fleet')
const FLEET = { root: FOLDER, name: 'Fleet' }

test('every page follows the workspace folder', async () => {
  // The mock picks the folder once and then returns undefined, which the service treats as a
  // canceled dialog.
  const host = testHost({ theirs: 1 }, { chooseFolder: vi.fn().mockResolvedValueOnce(FOLDER) })
  const { request, pushes, settings } = host
  followSettings(host)
  startWorkspaceService(host)
  expect(await request('workspace:get')).toEqual(CLOSED)
  expect(await request('workspace:choose')).toEqual({ ok: true, ...FLEET })
  expect(await request('workspace:choose')).toEqual({ ok: false, canceled: true })
  expect(await request('workspace:clear')).toEqual({ ok: true, info: CLOSED })
  // Closing the folder keeps it in the recent list.
  expect(await request('workspace:listRecent')).toEqual([{ path: FOLDER, kind: 'folder' }])
  expect(settings.load()).toMatchObject({ theirs: 1 })

  // This changes the stored folder without using a workspace channel, and the pages must still
  // hear of it.
  settings.update((all) => {
    all.workspaceRoot = FOLDER
  })
  await vi.waitFor(() => expect(pushes).toHaveLength(3))
  // One push each for choosing, clearing and the settings change; the canceled choice pushes
  // nothing.
  expect(pushes).toEqual([FLEET, CLOSED, FLEET].map((info) => ['workspace:changed', info]))
})

test('the recent list leaves out what is gone, until it is back', async () => {
  const folder = tempFolder({ a: '', b: '' })
  const [a, b] = ['a', 'b'].map((name) => ({ path: join(folder, name), kind: 'file' }))
  const host = testHost({ recentItems: [a, b] })
  const { request, pushes } = host
  startWorkspaceService(host)
  removePathSync(a!.path)
  // This reply may still list the missing file. The push shows that the check behind it has
  // finished.
  await request('workspace:listRecent')
  await expect.poll(() => pushes).toHaveLength(1)
  expect(await request('workspace:listRecent')).toEqual([b])
  writeFileSync(a!.path, '')
  // The path was never removed from the settings, so a new check is enough to bring it back in its
  // old place.
  await request('workspace:listRecent')
  await expect.poll(() => request('workspace:listRecent')).toEqual([a, b])
})

// The first and last are refused by the channel's own type checks, the blank path by an error
// thrown while changing the settings.
test.each([
  ['workspace:set', [7], 'workspace:set needs a path string'],
  ['workspace:set', [' '], 'workspace folder path must be a non-empty string'],
  ['workspace:addRecent', ['/a', 'sheet'], 'workspace:addRecent needs (path: string, kind: folder|file)'],
])('%s %j: %s', async (channel, args, error) => {
  const host = testHost()
  startWorkspaceService(host)
  expect(await host.request(channel, ...args)).toEqual({ ok: false, error })
  expect(host.pushes).toEqual([])
})
