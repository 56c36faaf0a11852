/*
 * Runs the environment service against a host with temporary folders and a fake download, and
 * checks what is stored, which root is opened and what the caller is told. Most tests start from
 * two profiles, the local "vm" and the UDE profile "cloud". `switches` records the root changes,
 * so an empty list proves that a request left the open folder alone. `meanwhile` lets a test act
 * as the user while a download is still running.
 */
import { dirname, join } from 'node:path'
import { tempFolder } from '@tarn-forge/testing/temp-folder'
import { expect, test, vi } from 'vitest'
import type { MessageOptions } from '../shell/desktop-shell'
import { rootSwitchHost } from '../testing/root-switch-host'
import { udeProfile as ude } from '../testing/ude-profile'
import { askInContext } from './ask-in-context'
import { followSettings } from './follow-settings'
import { startEnvironmentService } from './start'

const SOURCE = 'https://host/meta.zip'
const local = { kind: 'local-onebox', name: 'vm', metadataRoot: '/vm' }

/**
 * The service gets a fake `acquire` that waits for `meanwhile` and then reports an empty temporary
 * folder as the downloaded root. That folder must exist, since the root of a UDE profile is
 * ignored when it isn't on disk.
 */
function start(active: string) {
  const host = rootSwitchHost({ environmentProfiles: [local, ude], activeEnvironmentProfile: active })
  const root = tempFolder()
  /** Runs in the middle of the download. */
  const meanwhile = vi.fn<() => unknown>()
  startEnvironmentService(host, followSettings(host), {
    async acquire() {
      await meanwhile()
      return { root, zipPath: '', entries: 7 }
    },
  })
  return { ...host, root, meanwhile, stored: () => host.settings.load().environmentProfiles }
}

test('activating a profile switches the root; saving one does not', async () => {
  const { request, switches } = start('vm')
  const moved = { ...local, metadataRoot: '/moved' }
  expect(await request('env:upsert', moved)).toEqual({ ok: true })
  expect(await request('env:upsert', {})).toEqual({
    ok: false,
    error: expect.stringContaining('missing kind'),
  })
  // The profile will name the parent of Packages, one level too high. The refusal has to name the
  // right folder.
  const packages = join(tempFolder({ 'Packages/Fleet/Descriptor/Fleet.xml': '' }), 'Packages')
  expect(await request('env:upsert', { ...local, metadataRoot: dirname(packages) })).toEqual({
    ok: false,
    error: expect.stringContaining(`use ${packages}`),
  })
  expect(await request('env:set-active', 'local')).toEqual({
    ok: false,
    error: 'no valid environment profile named "local"',
  })
  // One accepted and two refused edits, and a switch to an unknown name, have not moved the root.
  expect(switches).toEqual([])

  // /moved needn't exist: the root of a local-onebox profile is taken without looking at the disk,
  // unlike that of a UDE profile.
  expect(await request('env:set-active', 'vm')).toEqual({ ok: true, root: '/moved', unavailableReason: null })
  expect(switches).toEqual([{ root: '/moved', configId: null }])
  expect(await request('env:set-active', 'cloud')).toMatchObject({
    unavailableReason: expect.stringMatching(/^UDE metadata not downloaded yet/),
  })
  // Neither refused edit left a trace: `moved` is stored as first saved, and there are no errors.
  expect(await request('env:list')).toEqual({ profiles: [moved, ude], active: 'cloud', errors: [] })
})

test('a switch that XPP_AOT_ROOT overrides says so', async () => {
  const { request } = start('cloud')
  vi.stubEnv('XPP_AOT_ROOT', '/env')
  // A root from the environment variable resolves without a reason of its own, so this text comes
  // from `explainOtherFolder`.
  const unavailableReason =
    'The open metadata folder is /env, not /vm of "vm", because XPP_AOT_ROOT is set. File → Open AOT Folder… opens another.'
  expect(await request('env:set-active', 'vm')).toEqual({
    ok: true,
    root: '/env',
    unavailableReason,
  })
})

test('a failed switch is reported, and the name stays stored', async () => {
  const { request, rootSwitch } = start('cloud')
  // The step fails after the new name has been stored, and nothing takes the name back.
  rootSwitch.addStep(() => Promise.reject(new Error('disk full')))
  expect(await request('env:set-active', 'vm')).toEqual({ ok: false, error: 'disk full' })
  expect(await request('env:active')).toEqual(local)
})

// The kind is checked before the address, so "vm" is refused even with a good one. The second case
// also shows that user name, password and query are left out of the message, which may be
// displayed or logged.
test.each([
  ['vm', SOURCE, 'metadata acquisition only applies to ude profiles'],
  ['cloud', 'http://me:pw@host/a.zip?sig=1', 'metadata source must be an https URL, got "http://host/a.zip"'],
  ['cloud', 'https://', 'metadata source must be an https URL, got "https://"'],
  ['cloud', null, 'metadata source must be an https URL, got "(empty)"'],
])('under %s, a download from %s is refused', async (active, source, error) => {
  const { request, meanwhile } = start(active)
  expect(await request('env:acquire-metadata', source)).toEqual({ ok: false, error })
  expect(meanwhile).not.toHaveBeenCalled()
})

test('one download runs at a time, can be retried, and becomes the root', async () => {
  const { request, meanwhile, root, switches, stored } = start('cloud')
  meanwhile.mockRejectedValueOnce(new Error('offline'))
  // Both requests start in the same turn. The first claims the slot before it waits for anything,
  // so the second is refused at once instead of queued. The failure of the first frees the slot
  // for the retry below.
  expect(await Promise.all([1, 2].map(() => request('env:acquire-metadata', SOURCE)))).toEqual([
    { ok: false, error: 'offline' },
    { ok: false, error: 'a metadata download is already running' },
  ])
  expect(await request('env:acquire-metadata', SOURCE)).toEqual({ ok: true, root, entries: 7 })
  expect(stored()).toEqual([local, { ...ude, metadataRoot: root }])
  // The failed attempt switched nothing; the retry stored the root in the active profile and
  // opened it once.
  expect(switches).toEqual([{ root, configId: null }])
})

test('a cancelled download changes neither the profile nor the root', async () => {
  const host = rootSwitchHost({ environmentProfiles: [ude], activeEnvironmentProfile: 'cloud' })
  startEnvironmentService(host, followSettings(host), {
    async acquire({ signal }) {
      // Cancels from inside the download, when the service surely holds its controller.
      // `throwIfAborted` then throws the reason given to `abort`, which becomes the error text
      // below.
      await host.request('env:cancel-acquire')
      signal?.throwIfAborted()
      return expect.unreachable()
    },
  })
  const error = 'the metadata download was canceled'
  expect(await host.request('env:acquire-metadata', SOURCE)).toEqual({ ok: false, error, canceled: true })
  expect([host.settings.load().environmentProfiles, host.switches]).toEqual([[ude], []])
})

test('the question before a download names the files that it replaces, also after a switch', async () => {
  const host = rootSwitchHost({ environmentProfiles: [local, ude], activeEnvironmentProfile: 'cloud' })
  // Switches to "vm" while the question is open, then answers 0, the Replace button. The answer
  // must still count, although `askInContext` can refuse answers from an outdated context.
  const showMessage = vi.fn(async (_options: MessageOptions) => {
    await host.request('env:set-active', 'vm')
    return 0
  })
  Object.assign(host.shell, askInContext({ ...host.shell, showMessage }, host.openContext))
  startEnvironmentService(host, followSettings(host), {
    async acquire({ confirmReplacing }) {
      // Makes 14 files, with the compiled one first. It is sorted to the end, so the 12 named are
      // 0.xml to 11.xml, and 12.xml and P.dll become "2 more".
      const files = ['P/bin/P.dll', ...Array.from({ length: 13 }, (_, index) => `${index}.xml`)]
      throw new Error(`replaced: ${await confirmReplacing('/meta', files)}`)
    },
  })
  expect(await host.request('env:acquire-metadata', SOURCE)).toEqual({ ok: false, error: 'replaced: true' })
  const [{ message, detail }] = showMessage.mock.lastCall!
  expect(message).toBe('Replace the metadata of cloud in /meta?')
  expect(detail).toContain('\n0.xml\n')
  expect(detail).toContain('\n11.xml\n… and 2 more\n')
})

test('a download does not replace the metadata of another environment', async () => {
  const at = (name: string, metadataRoot: string) => ({ ...ude, name, metadataRoot })
  const environmentProfiles = [
    at('a', '/assets/a/Packages'),
    at('b', '/assets/both'),
    at('c', '/assets/both'),
  ]
  const host = rootSwitchHost({ environmentProfiles, activeEnvironmentProfile: 'b' })
  startEnvironmentService(host, followSettings(host), {
    async acquire({ isTaken }) {
      // Folder "a" is taken because the profile a has its packages inside it. "both" is free for
      // b, although c names it too, since b already uses it. Nobody names "free".
      const areTaken = ['a', 'both', 'free'].map((name) => isTaken?.(`/assets/${name}`))
      throw new Error(`${await Promise.all(areTaken)}`)
    },
  })
  expect(await host.request('env:acquire-metadata', SOURCE)).toEqual({ ok: false, error: 'true,false,false' })
})

test('an edit and a switch during the download both survive', async () => {
  const { request, meanwhile, root, switches, stored } = start('cloud')
  const edited = { ...ude, fnoUrl: 'https://edited' }
  meanwhile.mockImplementation(async () => {
    await request('env:upsert', edited)
    await request('env:set-active', 'vm')
  })
  expect(await request('env:acquire-metadata', SOURCE)).toEqual({ ok: true, root, entries: 7 })
  // The new root is merged into the profile as it is stored at the end, so the edited fnoUrl isn't
  // overwritten by the copy from the start.
  expect(stored()).toEqual([local, { ...edited, metadataRoot: root }])
  // The download adds no switch of its own, because the settings now lead to /vm.
  expect(switches).toEqual([{ root: '/vm', configId: null }])
})

test('a profile deleted during the download does not come back', async () => {
  const { request, meanwhile, settings, switches, stored } = start('cloud')
  // Removes the profile directly in the settings, while "cloud" stays the active name. The
  // download still succeeds, but finds no profile to store its root in.
  meanwhile.mockImplementation(() =>
    settings.update((all) => Object.assign(all, { environmentProfiles: [local] })),
  )
  expect(await request('env:acquire-metadata', SOURCE)).toMatchObject({ ok: true })
  expect([stored(), switches]).toEqual([[local], []])
})
