/*
 * Exercises the database sync from command building up to the service, with tools that the tests
 * install on PATH in place of PowerShell and `whoami`. `setUp` creates a fresh service whose
 * dependencies let a local sync succeed, and a test overrides just those it is about. The tool
 * handles it returns steer the processes, for example to hang or to exit with a code, and record
 * their calls. Results are compared as the caller of `run` gets them, since refusals, failures and
 * cancels resolve rather than reject.
 */
import { detectToolchain } from '@tarn-forge/compile-bridge'
import { expectProcessGone } from '@tarn-forge/testing/process-gone'
import { tempFolder } from '@tarn-forge/testing/temp-folder'
import { installToolchain } from '@tarn-forge/testing/toolchain'
import { afterEach, describe, expect, test, vi } from 'vitest'
import { createBuildRecords } from '../build/build-records'
import { testHost } from '../testing/test-host'
import { hasD365Tools, isElevated } from './probes'
import { buildPartialSyncCommands } from './sync-command'
import { createSyncService, type SyncServiceDeps } from './sync-service'
import type { ProjectSyncScope, SyncRequest } from './sync-types'
import type { UdeSyncHooks } from './ude-sync'

const FULL: SyncRequest = { model: 'Fleet', scope: { scope: 'full' } }
const CANCELLED = { ok: false, reason: 'database sync cancelled' }
/**
 * Matches part of the reason, but no further properties under `toEqual`, so an unexpected
 * `detached` or `correlationIds` fails the comparison.
 */
const refusal = (text: string) => ({ ok: false, reason: expect.stringContaining(text) })

function project(lists: Partial<ProjectSyncScope>): ProjectSyncScope {
  return { scope: 'project', tables: [], views: [], tableExtensions: [], elements: [], ...lists }
}

/**
 * `deps` is spread last and therefore wins over the defaults. PATH stays changed until `afterEach`
 * restores it, because the probes and the sync look up their programs in the environment of this
 * process.
 */
function setUp(deps: Partial<SyncServiceDeps> = {}) {
  const tools = installToolchain(tempFolder({ 'Fleet/bin/Fleet.dll': '' }))
  vi.stubEnv('PATH', tools.env.PATH)
  const service = createSyncService({
    ...testHost(),
    packageFolders: () => detectToolchain(tools).folders,
    profileKind: () => 'local-onebox',
    foreignFolder: async () => undefined,
    records: { ...createBuildRecords(tempFolder()), hasBuilt: async () => true },
    missingChanges: { describe: async () => 'without the unbuilt changes in Other' },
    // Elevation is fixed, while `hasD365Tools` stays the real probe and starts PowerShell itself.
    // Tests that compare the list of PowerShell calls replace that probe, or its call would be
    // listed too.
    isElevated: async () => true,
    hasD365Tools,
    onOutput() {},
    ...deps,
  })
  return { ...tools, ...service }
}

afterEach(() => vi.unstubAllEnvs())

// Every quote character inside a name is doubled, also the typographic ones, so `x’; rm` can't end
// its string early and run as a command. The list without names leaves no parameter behind.
test.each([
  [{ tables: ["A'B", 'x’; rm ‘‚‛'], views: ['V'] }, "-SyncList 'A''B','x’’; rm ‘‘‚‚‛‛','V'"],
  [{ tableExtensions: ['T.Ext'] }, "-SyncExtensionsList 'T.Ext'"],
])('the partial sync of %j', (lists, parameters) => {
  expect(buildPartialSyncCommands(project(lists))).toEqual([
    `Invoke-D365DbSyncPartial -SyncMode PartialList ${parameters}`,
  ])
})

test('a partial sync of many tables takes several command lines, none too long for Windows', () => {
  const names = (prefix: string) => Array.from({ length: 1000 }, (_, index) => `${prefix}Maintenance${index}`)
  const scope = project({ tables: names('FleetVehicle'), tableExtensions: names('CustTable.Fleet') })
  const commands = buildPartialSyncCommands(scope)
  expect(commands.every(({ length }) => length < 30_000)).toBe(true)
  // The pattern finds names between quotes but not the separating commas. Comparing the joined
  // matches shows that splitting loses, repeats and reorders nothing, with the tables before the
  // extensions.
  expect(commands.flatMap((command) => command.match(/(?<=')[\w.]+(?=')/g))).toEqual([
    ...scope.tables,
    ...scope.tableExtensions,
  ])
})

test('runs the cmdlet of each scope and passes its output on', async () => {
  let output = ''
  const { run, powershell } = setUp({
    hasD365Tools: async () => true,
    onOutput: (text) => {
      output += text
    },
  })
  expect(await run(FULL)).toEqual({ ok: true })
  expect(await run({ model: 'Fleet', scope: project({ tables: ['T'] }) })).toEqual({ ok: true })
  expect(powershell.calls().map(({ args }) => args)).toEqual([
    ['-NoProfile', '-Command', expect.stringMatching(/; Invoke-D365DbSync$/)],
    [
      '-NoProfile',
      '-Command',
      expect.stringMatching(/; Invoke-D365DbSyncPartial -SyncMode PartialList -SyncList 'T'$/),
    ],
  ])
  expect(output).toContain('Sync finished')
  // Two syncs ran, but only the full one asks for missing changes, so one warning is expected.
  expect(output.match(/warning: this sync is without the unbuilt changes in Other/g)).toHaveLength(1)
})

// Apart from the last case, the failure is recognized by the warning text. In the second,
// splitting at sentence ends drops "An error happened." and "More text."; in the fourth, the text
// before "WARNUNG:" has no full stop, so the prefix itself must act as the border.
test.each([
  [
    { warning: 'Stopping because SyncEngine.exe already running' },
    'Stopping because SyncEngine.exe already running',
  ],
  [
    { warning: 'An error happened. Stopping because of Exit Code. More text.' },
    'Stopping because of Exit Code.',
  ],
  [{ warning: "The K:\\x path wasn't found. Please check it." }, "The K:\\x path wasn't found."],
  [
    { warning: "Kein Satzende WARNUNG: [09:15:05][Test-PathExists] The K:\\x path wasn't found." },
    "The K:\\x path wasn't found.",
  ],
  [{ exitCode: 3 }, 'exit code 3'],
])('a sync with %j fails', async (options, reason) => {
  const { run, powershell } = setUp()
  powershell.setOptions(options)
  expect(await run(FULL)).toEqual({ ok: false, reason })
})

// From the second run on, a request also violates checks that come later, so the reason returned
// reveals which check ran first. "New" has no compiled binaries, yet elevation is reported before
// that.
test('checks the folder, the scope, elevation, the binaries and d365fo.tools, in this order', async () => {
  expect(await setUp({ foreignFolder: async () => 'of B' }).run(FULL)).toEqual(refusal('of B'))
  let elevated = false
  const { run, powershell } = setUp({ isElevated: async () => elevated })
  powershell.setOptions({ installed: false })
  // `JSON.parse` returns `any`, which lets a request without a scope past the type checker.
  expect(await run(JSON.parse('{"model":"New"}'))).toEqual(refusal('unsupported sync scope "?"'))
  expect(await run({ model: 'New', scope: project({}) })).toEqual(refusal('nothing to synchronize'))
  expect(await run({ ...FULL, model: 'New' })).toEqual(refusal('requires an elevated'))
  elevated = true
  expect(await run({ ...FULL, model: 'New' })).toEqual(refusal('no model-level bin'))
  expect(await run(FULL)).toEqual(refusal('d365fo.tools not installed'))
})

// On Windows the probe takes `whoami.exe` from the system folder and would bypass the one on PATH.
// `setUp` is called for that PATH entry, not for the service.
test.skipIf(process.platform === 'win32')('the elevation probe reads the integrity level', async () => {
  const { whoami } = setUp()
  expect(await isElevated()).toBe(true)
  whoami.setOptions({ elevated: false })
  expect(await isElevated()).toBe(false)
})

test('a cancel prevents the sync or kills its process tree, and a second sync is refused meanwhile', async () => {
  const { run, cancel, powershell } = setUp({ hasD365Tools: async () => true })
  const early = run(FULL)
  // `run` has already begun the operation when it returns its promise, so this cancel reaches it
  // before any process starts.
  cancel()
  expect(await early).toEqual(CANCELLED)
  expect(powershell.calls()).toEqual([])

  powershell.setOptions({ hang: true })
  const running = run(FULL)
  const pids = await powershell.waitUntilHanging()
  expect(await run(FULL)).toEqual(refusal('already running'))
  cancel()
  expect(await running).toEqual(CANCELLED)
  await expectProcessGone(...pids)
})

// The real probe hangs here. It is aborted one second after the cancel, and the refusal it then
// causes is discarded in favour of the cancelled result.
test('a cancel kills a probe that hangs', async () => {
  const { run, cancel, powershell } = setUp()
  powershell.setOptions({ hangInProbe: true })
  const running = run(FULL)
  const pids = await powershell.waitUntilHanging()
  cancel()
  expect(await running).toEqual(CANCELLED)
  await expectProcessGone(...pids)
})

describe('under a UDE profile', () => {
  // Without `hooks` there is no `ude` dependency, as for the sync of a build. An empty object
  // gives hooks that succeed.
  const setUpCloud = (hooks?: Partial<UdeSyncHooks>) =>
    setUp({
      profileKind: () => 'ude',
      ude:
        hooks &&
        (() => ({
          prepare: async () => ({ ok: true }),
          run: async () => ({ ok: true }),
          end() {},
          ...hooks,
        })),
    })

  // `toMatchObject` is needed because a failed sync also returns its `correlationIds`, which
  // `refusal` doesn't list. A rejecting `prepare` becomes an ordinary refusal in `run`.
  test.each<[Partial<UdeSyncHooks> | undefined, object]>([
    [undefined, refusal('choose Run → Database Sync')],
    [{ prepare: async () => ({ ok: false, detail: 'none' }) }, refusal('unavailable (pac-not-found): none')],
    [{ prepare: () => Promise.reject(new Error('broken')) }, refusal('broken')],
    [{ run: async () => ({ ok: true, correlationIds: ['a'] }) }, { ok: true, correlationIds: ['a'] }],
    [
      { run: async () => ({ ok: false, correlationIds: ['a', 'b'] }) },
      refusal('failed (server correlation: a, b)'),
    ],
  ])('hooks %# decide the result', async (hooks, result) => {
    expect(await setUpCloud(hooks).run(FULL)).toMatchObject(result)
  })

  test('a project scope is refused', async () => {
    const request = { model: 'Fleet', scope: project({ tables: ['T'] }) }
    expect(await setUpCloud({}).run(request)).toEqual(refusal('not available on UDE profiles'))
  })

  test('a cancel during the probe starts nothing; a later one detaches', async () => {
    const hooks = {
      run: vi.fn<UdeSyncHooks['run']>((link) => {
        link('4711-abcd')
        // Never settles and ignores the signal, so the sync can end only through the cancel
        // winning the race.
        return new Promise<never>(() => {})
      }),
    }
    const { run, cancel } = setUpCloud(hooks)
    const early = run(FULL)
    cancel()
    expect(await early).toEqual(CANCELLED)
    expect(hooks.run).not.toHaveBeenCalled()

    const running = run(FULL)
    // A cancel before the hook has been called would count as cancelled before the start, not as
    // detached.
    await vi.waitFor(() => expect(hooks.run).toHaveBeenCalled())
    cancel()
    expect(await running).toEqual({
      ...refusal('4711-abcd'),
      detached: true,
      correlationIds: ['4711-abcd'],
    })
    expect(hooks.run.mock.lastCall?.[1].aborted).toBe(true)
  })
})
