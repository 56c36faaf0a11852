/*
 * Counts the root switches that follow from changed settings: one for a real change, none for an
 * unknown profile or for a change already applied. `rootSwitchHost` supplies the settings and
 * records the switches in `switches`. Switching runs on after the change, so the tests poll for a
 * switch and wait one more turn before they conclude that none came.
 */
import { setTimeout as delay } from 'node:timers/promises'
import { tempFolder } from '@tarn-forge/testing/temp-folder'
import { expect, test, vi } from 'vitest'
import { createAotRootChooser } from '../aot/aot-root-chooser'
import type { ShellWindow } from '../shell/desktop-shell'
import { rootSwitchHost } from '../testing/root-switch-host'
import { followSettings } from './follow-settings'
import { startEnvironmentService } from './start'

const profile = (name: string) => ({ kind: 'local-onebox', name, metadataRoot: `/${name}` })

function start() {
  const host = rootSwitchHost({
    environmentProfiles: [profile('a'), profile('b')],
    activeEnvironmentProfile: 'a',
  })
  const apply = followSettings(host)
  const setActive = (name: string) =>
    host.settings.update((all) => Object.assign(all, { activeEnvironmentProfile: name }))
  return { ...host, apply, setActive }
}

test('a changed setting switches the root once, also when the environment picker changes it', async () => {
  const { settings, switches, apply, setActive, request, ...host } = start()
  startEnvironmentService({ ...host, settings }, apply)
  setActive('b')
  await expect.poll(() => switches).toEqual([{ root: '/b', configId: null }])

  // The listener has to be there before the request, which may store the setting and report it
  // before it returns.
  const changed = new Promise<void>((resolve) => settings.onChanged(resolve))
  await request('env:set-active', 'a')
  await changed
  // A second switch would begin after the same event.
  await delay(0)
  expect(switches.slice(1)).toEqual([{ root: '/a', configId: null }])
})

test('settings that could not be read when the environment was opened are applied later', async () => {
  const { switches, ...host } = rootSwitchHost({
    environmentProfiles: [profile('a')],
    activeEnvironmentProfile: 'a',
  })
  // The empty object stands for what was read at opening. Its keys differ from the stored ones, so
  // the `setImmediate` in `followSettings` switches without any change event.
  followSettings(host, {})
  await expect.poll(() => switches).toEqual([{ root: '/a', configId: null }])
})

test('an unknown profile switches nothing', async () => {
  const { settings, switches, setActive } = start()
  const changed = new Promise<void>((resolve) => settings.onChanged(resolve))
  // No profile has this name, so `follow` skips `apply` although the key has changed.
  setActive('c')
  await changed
  await delay(0)
  expect(switches).toEqual([])
})

test('a folder opened by the user replaces the one of XPP_AOT_ROOT', async () => {
  const folder = tempFolder()
  const { switches, apply, ...host } = start()
  // The variable overrides all settings when the root is resolved, so storing the chosen folder
  // alone would not open it.
  vi.stubEnv('XPP_AOT_ROOT', '/env')
  const shell = { ...host.shell, chooseFolder: async () => folder }
  expect(await createAotRootChooser({ ...host, shell }, apply)({} as ShellWindow)).toBe(true)
  await expect.poll(() => switches).toEqual([{ root: folder, configId: null }])
})
