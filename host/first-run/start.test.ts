/*
 * Starts the service on a test host with replaceable probes, and checks what it pushes, stores and
 * logs, and which tour status it serves. The push comes after the attempt to store the steps, so
 * once `finished` resolves, a test can read the settings and the log.
 */
import { expect, test } from 'vitest'
import { testHost } from '../testing/test-host'
import type { SetupSnapshot } from './channels'
import type { SetupProbes } from './setup-steps'
import { startFirstRunService } from './start'

function start(probes: Partial<SetupProbes> = {}, settings = {}) {
  const host = testHost(settings)
  startFirstRunService(host, {
    // With these defaults and no UDE profile, the statuses are "done skipped done". The null from
    // `detectUdeAssets` matters only with a UDE profile.
    detectToolchain: () => ({ xppcPath: 'xppc.exe' }),
    detectUdeAssets: () => null,
    isElevated: () => true,
    hasD365Tools: () => true,
    ...probes,
  })
  async function finished() {
    await expect.poll(() => host.pushes).toEqual([['setup:state', expect.anything()]])
    return host.pushes[0]![1] as SetupSnapshot
  }
  return { ...host, finished, tourStatus: () => host.request('firstRun:tourStatus') }
}

/**
 * The metadata folder is one that doesn't exist, so that the `detectUdeAssets` probe decides the
 * status of the step.
 */
const ude = {
  name: 'cloud',
  kind: 'ude',
  dataverseUrl: 'https://a.example',
  fnoUrl: 'https://b.example',
  metadataRoot: 'not-downloaded',
  authProfile: { method: 'device-code' },
}
const udeSettings = { environmentProfiles: [ude], activeEnvironmentProfile: 'cloud' }

// Each row has the probes to replace, the settings, the statuses in the order of `SETUP_STEP_IDS`,
// and a part of the summary.
test.each<[Partial<SetupProbes>, object, string, string]>([
  [{}, {}, 'done skipped done', 'all setup steps complete'],
  [
    { isElevated: () => false },
    {},
    'done skipped skipped',
    'setup complete (note: deploy-prerequisites needs elevation)',
  ],
  [
    { hasD365Tools: () => false },
    {},
    'done skipped pending',
    'deferred setup: deploy-prerequisites (pending) —',
  ],
  [
    { detectToolchain: () => ({ xppcPath: null }) },
    {},
    'pending skipped done',
    'compiler-toolchain (pending)',
  ],
  [
    { detectToolchain: () => Promise.reject(new Error('no access')) },
    {},
    'failed skipped done',
    'compiler-toolchain (failed)',
  ],
  [{}, udeSettings, 'done pending skipped', 'ude-assets (pending)'],
  [{ detectUdeAssets: () => 'assets' }, udeSettings, 'done done skipped', 'all setup steps complete'],
])('setup %# stores and logs its outcome', async (probes, settings, statuses, summary) => {
  const host = start(probes, settings)
  const snapshot = await host.finished()
  expect(Object.values(snapshot.steps).map(({ status }) => status)).toEqual(statuses.split(' '))
  expect(snapshot.summary).toContain(summary)
  expect(host.settings.load().setup).toMatchObject({ version: 1, steps: snapshot.steps })
  // The prefix appears because none of these settings contains earlier steps.
  expect(host.status.logTail('setup')[0]).toContain(`first-run setup: ${snapshot.summary}`)
})

// An invalid status is dropped, so "bogus" leaves no steps and the tour is pending. A valid step
// without a tour record means "done", and a tour record counts even next to malformed steps.
test.each([
  [undefined, 'pending'],
  ['nonsense', 'pending'],
  [{ steps: { 'ude-assets': { status: 'bogus' } } }, 'pending'],
  [{ steps: { 'ude-assets': { status: 'done' } } }, 'done'],
  [{ steps: 7, tour: { status: 'done' } }, 'done'],
])('with %j stored, the tour is %s before and after the setup', async (setup, expected) => {
  const host = start({}, { setup })
  expect(await host.tourStatus()).toBe(expected)
  await host.finished()
  // By now steps are stored, which alone would mean "done". A pending tour stays so only because
  // its status was stored with them.
  expect(await host.tourStatus()).toBe(expected)
})

test('a tour that is finished while a probe runs stays done', async () => {
  const host = start({
    // The request runs between the first reading of the settings and the update, which must prefer
    // the newer tour record. Its reply is truthy, so the probe reports elevation.
    isElevated: async (): Promise<boolean> => !!(await host.request('firstRun:markTourDone')),
  })
  await host.finished()
  expect(await host.tourStatus()).toBe('done')
})
