/*
 * Runs the build service against stubbed tools and checks what its callers see: output lines,
 * pushed states, compiler arguments, and the outcome noted for a finished operation. A test calls
 * `setUp`, overriding just the stubs it cares about, then starts `buildRun` or `restart` and reads
 * the results through the accessors that `setUp` returns. Timers are fake throughout, so a stub
 * that waits finishes only when the test advances the clock. The toolchain and reference graph are
 * shared constants, while mocks and collected arrays belong to one `setUp` call.
 */
import type {
  CompileOptions,
  CompileResult,
  ToolchainInfo,
  ToolDiagnostic,
} from '@tarn-forge/compile-bridge/types'
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { testHost } from '../testing/test-host'
import { runInThisThread } from '../text-tasks/text-tasks'
import type { CompileEnd, PackagePart } from './build-records'
import {
  type BuildServiceDeps,
  createBuildService,
  DEFAULT_QUEUE_TIMEOUT_MS,
  type HostBuildRequest,
} from './build-service'
import type { BuildRequest, BuildState } from './channels'
import { createLatestFindings } from './latest-findings'
import { OwnerUnknownError } from './package-owner'
import type { OmitPrebuilt } from './prebuilt-packages'

/**
 * The null `reportscPath` is what makes the reports stage `unavailable` in the extended run; xppc,
 * xppbp and labelc have paths, so their stages can run.
 */
const TOOLCHAIN: ToolchainInfo = {
  xppcPath: '/store/bin/xppc',
  packagesPath: '/store',
  models: ['A', 'B', 'C'],
  xppbpPath: '/store/bin/xppbp',
  reportscPath: null,
  labelcPath: '/store/bin/labelc',
  modelUtilPath: null,
  packageTemplatePath: null,
  folders: { sources: '/store', compiled: '/store', references: ['/store'] },
}
/** A references B, which references C. */
const GRAPH = {
  models: TOOLCHAIN.models.map((name) => ({
    name,
    module: name,
    descriptorPath: `${name}/Descriptor/${name}.xml`,
  })),
  references: [
    { model: 'A', referencedModule: 'B' },
    { model: 'B', referencedModule: 'C' },
  ],
}
/**
 * Without a `scope` this counts against the build. The plain-run table adds `scope: 'environment'`
 * to the same error and then expects success with no error counted.
 */
const ERROR: ToolDiagnostic = { severity: 'error', message: 'broken' }
const WARNING: ToolDiagnostic = { severity: 'warning', message: 'odd' }
const TABLE = { axType: 'AxTable', name: 'T' }

// Has to happen before the service starts a timer, because the heartbeat test moves the clock
// itself and finally counts the timers left over.
beforeEach(() => void vi.useFakeTimers())
afterEach(() => void vi.useRealTimers())

/**
 * The defaults describe a successful compile whose two durations differ, so a summary shows which
 * was used: 7s from `xppcElapsedSeconds`, or 2s from 2400 ms when that is null. `fields` is spread
 * last and wins.
 */
function toolResult(fields: Partial<CompileResult> = {}): CompileResult {
  const empty = {
    cancelled: false,
    stdout: '',
    stderr: '',
    diagnostics: [],
    diagnosticsSource: 'stdout' as const,
  }
  return { ...empty, exitCode: 0, xppcElapsedSeconds: 7, durationMs: 2400, ...fields }
}

/**
 * Overrides are spread last over the stubs, so a test can replace any of them. The defaults save
 * nothing, omit no package and let the tools succeed.
 */
function setUp(overrides: Partial<BuildServiceDeps> = {}) {
  const { log, operations, openContext, useCompiledOutput } = testHost()
  const finished = vi.spyOn(operations, 'noteFinished')
  const chunks: string[] = []
  const pushed: BuildState[] = []
  const recordEnd = vi.fn(async (_end: CompileEnd) => {})
  const deps = {
    log,
    operations,
    openContext,
    useCompiledOutput,
    detectToolchain: () => TOOLCHAIN,
    isUdeProfile: () => false,
    saveDirtyDocuments: async () => ({ saved: 0, unsaved: [] }),
    followSources: () => ({ texts: new Map(), locate: async (findings) => findings, release() {} }),
    readReferences: async () => GRAPH,
    runCompiler: vi.fn(async () => toolResult()),
    runStage: vi.fn(async () => toolResult()),
    runSync: vi.fn<BuildServiceDeps['runSync']>(async () => ({ ok: true })),
    records: {
      findOutdated: vi.fn(async () => null),
      hasBuilt: async () => true,
      begin: vi.fn(async ({ incremental = false }: PackagePart) => ({
        allowsIncremental: incremental,
        deleted: [],
        leavesOut: () => true,
        end: recordEnd,
      })),
    },
    latestFindings: createLatestFindings(runInThisThread),
    omitPrebuilt: async (packages) => [...packages],
    logLine() {},
    onState: (state) => void pushed.push(state),
    // Chunks are kept as the service emits them, so one entry can hold several pieces of tool
    // output joined together.
    onOutput: ({ text }) => void chunks.push(text),
    onFinished: vi.fn(),
    onDone: vi.fn(),
    ...overrides,
  } satisfies BuildServiceDeps
  return {
    ...createBuildService(deps),
    deps,
    recordEnd,
    pushed,
    /** The output, with the frames of status lines removed. */
    lines: () => chunks.map((text) => text.replace(/^\n--- (.*) ---\n$/, '$1')),
    // Reads the second argument of the latest `noteFinished` call, and `summary` the third; both
    // are undefined until a run has finished.
    outcome: () => finished.mock.lastCall?.[1],
    summary: () => finished.mock.lastCall?.[2],
    // Works only while `runCompiler` is a mock. A test that overrides it with a plain function has
    // no recorded calls to read.
    compiles: () =>
      vi.mocked(deps.runCompiler).mock.calls.map(([options]) => [options.moduleName, options.extraArgs]),
  }
}

/** One string per package: its name and status, then the statuses of its stages. */
function statuses({ run }: BuildState) {
  // The stage array is turned into text by the template, which joins it with commas, as in `C
  // failed: failed,skipped`. A state without a run gives undefined.
  return run?.packages.map(
    ({ module, status, stages }) => `${module} ${status}: ${stages.map((stage) => stage.status)}`,
  )
}

test("the task center's entry of a plain run names the unsaved files", async () => {
  const build = setUp({ saveDirtyDocuments: async () => ({ saved: 0, unsaved: ['Draft.xml'] }) })
  await build.buildRun({ modules: ['A'] })
  expect(build.summary()).toBe('without the unsaved changes of Draft.xml')
})

// Each row gives the compiler's result, the outcome and the only output line. Zero elapsed seconds
// means up to date only when no error was reported: with `ERROR` present the same zero still ends
// as failed. A cancelled result takes precedence over its exit code of -1.
test.each<[Partial<CompileResult>, string, string]>([
  [{ diagnostics: [WARNING] }, 'succeeded', 'Build succeeded — 1 warning(s) — compiled in 7s'],
  [{ xppcElapsedSeconds: null }, 'succeeded', 'Build succeeded — 0 warning(s) — compiled in 2s'],
  [
    { xppcElapsedSeconds: 0 },
    'succeeded',
    'Build succeeded — 0 files compiled (model up to date; xppc elapsed 00:00:00)',
  ],
  [
    { diagnostics: [{ ...ERROR, scope: 'environment' }] },
    'succeeded',
    'Build succeeded — 0 warning(s) — compiled in 7s',
  ],
  [
    { diagnostics: [ERROR, WARNING], xppcElapsedSeconds: 0 },
    'failed',
    'Build FAILED — 1 error(s), 1 warning(s)',
  ],
  [{ exitCode: -1 }, 'failed', 'Build FAILED — xppc exited with code -1 — 0 error(s), 0 warning(s)'],
  [{ exitCode: -1, cancelled: true }, 'cancelled', 'Build cancelled by user — the compile did not finish'],
])('a plain run whose compiler returns %j has %s', async (fields, outcome, line) => {
  const build = setUp({ runCompiler: async () => toolResult(fields) })
  // The empty module name is dropped, so the result names `A` rather than a package count. Asking
  // for `xref` still leaves a plain run with a single output line.
  const state = await build.buildRun({ modules: ['', 'A'], options: { xref: true } })
  expect([build.outcome(), build.lines()]).toEqual([outcome, [line]])
  expect(state.lastResult).toMatchObject({
    module: 'A',
    exitCode: fields.exitCode ?? 0,
    upToDate: line.includes('up to date'),
  })
  // A plain run pushes exactly two states, one at the start and one at the end. Both carry the
  // same number of keys, so adding a field to the state means updating this count.
  expect(build.pushed.map((pushed) => [pushed.building, Object.keys(pushed).length])).toEqual([
    [true, 6],
    [false, 6],
  ])
})

// Follows three different fates. C's compile reports an error, so its later stages are skipped;
// B's label tool throws, so its remaining stages stay pending; A is still built although packages
// it references failed. The sync belongs to the last package and is skipped because C and B were
// not built.
test('an extended run builds in reference order, goes on after a failed stage, and pushes its lists last', async () => {
  // Findings with this code go to `tasks` instead of `diagnostics`. All three compiles return the
  // same one, yet the final list holds one entry, so equal tasks are merged.
  const todo: ToolDiagnostic = {
    severity: 'info',
    code: 'TaskListItem',
    message: 'tidy',
    file: 'dynamics://Class/X',
    line: 3,
  }
  const build = setUp({
    saveDirtyDocuments: async () => ({ saved: 2, unsaved: ['Draft.xml'] }),
    runCompiler: async ({ moduleName }) =>
      toolResult({ diagnostics: moduleName === 'C' ? [ERROR, todo] : [todo] }),
    async runStage(tool, { moduleName }) {
      // A tool that throws fails its stage without ending the run. The message appears in the
      // output, but no diagnostic is counted, hence `0 error(s)` on B's labels line.
      if (moduleName === 'B') throw new Error('no memory')
      return toolResult({ diagnostics: tool === 'labelc' ? [WARNING] : [] })
    },
  })
  const options = {
    buildReferencedPackages: true,
    runBpChecks: true,
    buildReports: true,
    buildLabels: true,
    syncDatabase: true,
  }
  const state = await build.buildRun({ modules: ['A'], options })

  expect(statuses(state)).toEqual([
    'C failed: failed,skipped,skipped,skipped',
    'B failed: succeeded,failed,pending,pending',
    'A succeeded: succeeded,succeeded,unavailable,succeeded,skipped',
  ])
  expect(build.lines()).toEqual([
    'saved 2 dirty file(s) before build',
    'warning: this build is without the unsaved changes of Draft.xml',
    'referenced packages added: B, C',
    'C: compile FAILED — 1 error(s), 0 warning(s)',
    'C: later stages skipped (compile failed)',
    'B: compile succeeded — 0 warning(s)',
    'B: running labels (labelc)',
    'compile-bridge: no memory\n',
    'B: labels FAILED — 0 error(s), 0 warning(s)',
    'A: compile succeeded — 0 warning(s)',
    'A: running labels (labelc)',
    'A: labels succeeded — 1 warning(s)',
    'A: reports unavailable (reportsc not found under the toolchain bin)',
    'A: running BP checks (xppbp)',
    'A: BP checks succeeded — 0 warning(s)',
    'database sync skipped — not built: C, B',
    'Build FAILED — 2/3 package(s) failed (C, B) — 1 error(s), 1 warning(s) — not run, because the tool is missing: reports — without the unsaved changes of Draft.xml',
  ])
  // The single error comes from C's compile and the single warning from A's labels. B counts among
  // the failed packages but adds to neither number.
  expect(state.lastResult).toMatchObject({ module: '3 package(s)', errors: 1, warnings: 1, exitCode: 1 })
  expect(state.diagnostics.at(-1)).toEqual({ ...WARNING, source: 'LabelC', module: 'A' })
  expect(state.tasks).toHaveLength(1)
  // Takes the final state off the array, so the next check sees only the earlier pushes, whose
  // finding lists must still be empty.
  expect(build.pushed.pop()).toEqual(state)
  expect(build.pushed.flatMap(({ diagnostics, tasks }) => [diagnostics, tasks].flat())).toEqual([])
  // C has four stages here while A ends with five, because the sync stage is added to the last
  // package only.
  expect(statuses(build.pushed[2]!)?.[0]).toBe('C active: active,pending,pending,pending')
})

// Exit code 1 without a reported error marks the compile as failed but lets labels and sync go on.
// Both negative codes skip the later stages instead.
test.each([
  [1, ['B failed: failed,succeeded', 'A failed: failed,succeeded,succeeded']],
  [-1, ['B failed: failed,skipped', 'A failed: failed,skipped,skipped']],
  [-1073741819, ['B failed: failed,skipped', 'A failed: failed,skipped,skipped']],
])(
  'after a compile that exits with %i but reports no error, the stages are %j',
  async (exitCode, expected) => {
    const build = setUp({ runCompiler: async () => toolResult({ exitCode }) })
    const options = { buildLabels: true, syncDatabase: true }
    expect(statuses(await build.buildRun({ modules: ['A', 'B'], options }))).toEqual(expected)
  },
)

test('a cancel during the save starts no tool, and a second start meanwhile is refused', async () => {
  const build = setUp()
  // With no run active this prints nothing: the output checked at the end has one `build cancelled
  // by user (A)` line, from the second call.
  build.cancel()
  // Deliberately not awaited: the run is still at its save step when the second start and the
  // cancel arrive.
  const running = build.buildRun({ modules: ['A'] })
  const refused = build.buildRun({ modules: ['B'] })
  build.cancel()
  // The refused caller gets the state of the running build, so `module` is `A` although it asked
  // for `B`. The refusal does not stick: the first run ends with a null `unavailableReason`.
  expect(await refused).toMatchObject({
    building: true,
    module: 'A',
    unavailableReason: 'a build is already running',
    refused: true,
  })
  expect(await running).toMatchObject({
    unavailableReason: null,
    lastResult: { exitCode: -1, upToDate: false },
  })
  expect([build.outcome(), build.compiles(), build.lines()]).toEqual([
    'cancelled',
    [],
    ['build cancelled by user (A)', 'Build cancelled by user — the compile did not finish'],
  ])
})

test.each([
  [false, 'A failed: succeeded,failed', 'A: database sync FAILED — not elevated', 1],
  [true, 'A cancelled: succeeded,cancelled', 'A: database sync cancelled', -1],
])('a sync that does not succeed (cancelled: %s)', async (cancels, status, line, exitCode) => {
  const build = setUp({
    async runSync() {
      // The stub returns the same failure in both cases, so the cancel alone turns `failed` into
      // `cancelled` and the exit code from 1 into -1.
      if (cancels) build.cancel()
      return { ok: false, reason: 'not elevated' }
    },
  })
  const state = await build.buildRun({ modules: ['A'], options: { syncDatabase: true } })
  // The last line is the summary of the whole run, so the stage's own line is the one before it.
  expect([statuses(state), build.lines().at(-2)]).toEqual([[status], line])
  expect(state.lastResult).toMatchObject({ errors: 0, exitCode })
})

// The compile of A lasts as long as the entire queue budget. It still counts as succeeded, but its
// BP checks are skipped and B never starts.
test('a silent compile gets heartbeats, and a spent budget skips the rest', async () => {
  const runCompiler = vi.fn(async ({ onOutput }: CompileOptions) => {
    for (const text of ['one ', 'batch']) onOutput?.(text)
    await new Promise((resolve) => setTimeout(resolve, DEFAULT_QUEUE_TIMEOUT_MS))
    return toolResult()
  })
  // Without references the packages keep the requested order, A before B; the graph would have put
  // B first.
  const build = setUp({ runCompiler, readReferences: async () => null })
  const running = build.buildRun({ modules: ['A', 'B'], options: { runBpChecks: true } })
  // The clock must be advanced before `running` is awaited, since the compiler stub waits on a
  // fake timer and would otherwise never return.
  await vi.advanceTimersByTimeAsync(DEFAULT_QUEUE_TIMEOUT_MS)
  expect(statuses(await running)).toEqual(['A succeeded: succeeded,skipped', 'B skipped: pending,pending'])
  expect(build.deps.onFinished).toHaveBeenCalledWith(
    expect.objectContaining({ module: '2 packages', errors: 0, unsuccessful: true }),
  )
  expect(build.lines().slice(0, 3)).toEqual([
    'note: metadata index unavailable — building in requested order (dependency DAG not read)',
    'one batch',
    '... building A (30s)\n',
  ])
  expect(build.lines().at(-1)).toBe('Build STOPPED — queue timeout budget exhausted — 1 package(s) skipped')
  // The zero timer count shows that the run leaves no heartbeat or other timer behind.
  expect([build.outcome(), runCompiler.mock.lastCall?.[0].timeoutMs, vi.getTimerCount()]).toEqual([
    'failed',
    1_200_000,
    0,
  ])
})

test.each<[string, () => ToolchainInfo, RegExp]>([
  [
    'unavailable',
    () => ({ ...TOOLCHAIN, xppcPath: null }),
    /^Build unavailable: xppc.exe not found — builds/,
  ],
  [
    'failed',
    () => {
      throw new Error('boom')
    },
    /^Build FAILED — internal error: boom$/,
  ],
])(
  'a run that ends %s before its queue keeps the last result, and the next one starts',
  async (outcome, detect, line) => {
    const detectToolchain = vi.fn(() => TOOLCHAIN)
    // The rejected save does not stop a run: the first and third calls still build their package.
    const build = setUp({ detectToolchain, saveDirtyDocuments: () => Promise.reject(new Error('no window')) })
    const { lastResult } = await build.buildRun({ modules: ['A'] })
    // Replaces one detection only, so the second run ends early and the third finds the toolchain
    // again.
    detectToolchain.mockImplementationOnce(detect)
    const available = outcome !== 'unavailable'
    expect(await build.buildRun({ modules: ['B'] })).toMatchObject({
      building: false,
      module: null,
      available,
      lastResult,
    })
    expect([build.outcome(), build.lines().at(-1)]).toEqual([outcome, expect.stringMatching(line)])
    // Two runs have ended by now but `onDone` fired once, so a run that stops before its queue
    // does not trigger it. This has to be checked before the third run.
    expect(build.deps.onDone).toHaveBeenCalledOnce()
    expect(await build.buildRun({ modules: ['B'] })).toMatchObject({
      available: true,
      lastResult: { module: 'B' },
    })
  },
)

// A table can be selected by name, but a view widens the compile to the whole package with
// `-incremental`. The scope also applies to just one requested package: with two it is ignored,
// and a referenced package that was added is compiled whole.
test.each<[string, Partial<BuildRequest>, unknown[], string]>([
  [
    'selects its elements',
    {},
    [['C', ['-tables=T']]],
    'element-scoped compile of 1 element(s) — 1 table(s), 0 class(es)',
  ],
  [
    'widens for a view',
    { elements: { projectName: 'P', refs: [{ axType: 'AxView', name: 'V' }] } },
    [['C', ['-incremental']]],
    '1 project element(s) of type(s) AxView',
  ],
  [
    'is ignored for two packages',
    { modules: ['C', 'B'] },
    [
      ['C', ['-incremental']],
      ['B', ['-incremental']],
    ],
    'scope ignored',
  ],
  [
    'leaves referenced packages whole',
    { modules: ['B'], options: { incremental: true, buildReferencedPackages: true } },
    [
      ['C', ['-incremental']],
      ['B', ['-tables=T']],
    ],
    'project build "P"',
  ],
])('a project scope %s', async (_name, request, compiles, note) => {
  const build = setUp()
  const elements = { projectName: 'P', refs: [TABLE] }
  // `request` is spread last and replaces whole properties, so a row that sets `options` must
  // repeat `incremental: true`.
  await build.buildRun({ modules: ['C'], options: { incremental: true }, elements, ...request })
  expect([build.compiles(), build.lines()[0]]).toEqual([compiles, expect.stringContaining(note)])
})

test('an incremental compile can succeed and still ask for a full one', async () => {
  // The wording of this warning is what asks for the full compile; its severity leaves the error
  // count at 0.
  const message = "Class 'K' has not been successfully compiled since it was last changed."
  const build = setUp({ runCompiler: async () => toolResult({ diagnostics: [{ ...WARNING, message }] }) })
  await build.buildRun({ modules: ['C'], options: { incremental: true } })
  expect(build.recordEnd.mock.lastCall?.[0]).toMatchObject({ errors: 0, asksForFullCompile: true })
})

test('the database is synchronized once, after the last package', async () => {
  const build = setUp()
  const state = await build.buildRun({ modules: ['A', 'B', 'C'], options: { syncDatabase: true } })
  expect(statuses(state)).toEqual([
    'C succeeded: succeeded',
    'B succeeded: succeeded',
    'A succeeded: succeeded,succeeded',
  ])
  expect(build.deps.runSync).toHaveBeenCalledOnce()
})

test('a restart repeats the last request, but not in another environment', async () => {
  const build = setUp()
  // Without an earlier request, a restart resolves without compiling anything.
  await build.restart()
  expect(build.compiles()).toEqual([])
  await build.buildRun({ modules: ['A', 'B'], options: { xref: true } })
  await build.restart()
  expect(build.compiles()).toEqual(
    [1, 2].flatMap(() => [
      ['B', ['-xref']],
      ['A', ['-xref']],
    ]),
  )
  build.deps.openContext.replace({
    environment: { kind: 'local-onebox', name: 'Other', metadataRoot: '/other' },
  })
  await expect(build.restart()).rejects.toThrow('the environment is now Other')
  // Two runs of two packages make four compiles, so the rejected restart added none.
  expect(build.compiles()).toHaveLength(4)
})

test('a build is cancelled with the question whose package it is', async () => {
  const omitPrebuilt = vi.fn<OmitPrebuilt>(async (packages) => [...packages])
  // This error counts as a cancel, unlike the plain `Error` thrown by toolchain detection above,
  // which ends the run as failed.
  const build = setUp({ omitPrebuilt: omitPrebuilt.mockRejectedValueOnce(new OwnerUnknownError()) })
  const state = await build.buildRun({ modules: ['A', 'B'] })
  expect(statuses(state)).toEqual(['B cancelled: pending', 'A cancelled: pending'])
  expect([build.outcome(), build.compiles()]).toEqual(['cancelled', []])
})

test('a project is read after the save, and again by a restart', async () => {
  const project = { ok: true as const, options: {}, elements: { projectName: 'P', refs: [TABLE] } }
  const build = setUp({
    async saveDirtyDocuments() {
      // The sync option appears only during the save, so `runSync` is called only if the project's
      // options are taken afterwards.
      project.options = { syncDatabase: true }
      return { saved: 1, unsaved: [] }
    },
  })
  const readProject = vi.fn<NonNullable<HostBuildRequest['readProject']>>(async () => project)
  await build.buildRun({ modules: ['C'], readProject })
  expect(build.deps.runSync).toHaveBeenCalledOnce()
  // Changes the project between runs. The restart must call `readProject` again to pass
  // `-classes=K`; reusing the first run's selection would compile only the table.
  project.elements.refs.push({ axType: 'AxClass', name: 'K' })
  await build.restart()
  expect(build.compiles()).toEqual([
    ['C', ['-tables=T']],
    ['C', ['-tables=T', '-classes=K']],
  ])
  // A project that can no longer be read ends the restart as failed, with the given reason as its
  // message.
  readProject.mockResolvedValue({ ok: false, reason: 'it was deleted' })
  await build.restart()
  expect(build.lines().at(-1)).toBe('Build FAILED — it was deleted')
})

test("a project's sync covers only its tables, and is skipped without any", async () => {
  const build = setUp()
  const buildProject = (ref: typeof TABLE) =>
    build.buildRun({
      modules: ['C'],
      options: { syncDatabase: true },
      elements: { projectName: 'P', refs: [ref] },
    })
  // A class gives the sync nothing to cover, so the stage is skipped and the package still
  // succeeds.
  expect(statuses(await buildProject({ axType: 'AxClass', name: 'K' }))).toEqual([
    'C succeeded: succeeded,skipped',
  ])
  await buildProject(TABLE)
  // A single recorded call confirms that the class-only build never reached `runSync`, and that
  // the second build passed only table `T`.
  expect(vi.mocked(build.deps.runSync).mock.calls.map(([{ scope }]) => scope)).toEqual([
    { scope: 'project', tables: ['T'], views: [], tableExtensions: [], elements: [TABLE] },
  ])
})
