import { existsSync } from 'node:fs'
import { join } from 'node:path'
import { expectProcessGone } from '@tarn-forge/testing/process-gone'
import { installStandIn } from '@tarn-forge/testing/stand-in'
import { tempFolder } from '@tarn-forge/testing/temp-folder'
import { describe, expect, test } from 'vitest'
import { testHost } from '../testing/test-host'
import { createTestRunService } from './test-run-service'

/**
 * The two tests match the methods that setUp writes into A.xml, so each of them is expected to get
 * an outcome.
 */
const request = { classes: ['A'], tests: ['testA', 'testB'].map((method) => ({ className: 'A', method })) }

/**
 * Entries in files are added to the folder with class A. Entries in deps replace the defaults
 * below, because they are spread last.
 */
function setUp(
  files: Record<string, string> = {},
  deps: Partial<Parameters<typeof createTestRunService>[0]> = {},
) {
  const root = tempFolder({ 'P/M/AxClass/A.xml': 'void testA() {} void testB() {}', ...files })
  const { log, operations, runTextTask, useCompiledOutput } = testHost()
  const seen = { output: '', logLines: [] as string[], states: [] as object[] }
  const service = createTestRunService({
    log,
    operations,
    runTextTask,
    useCompiledOutput,
    // One folder serves as metadata root, tool root and compiled output, so the runner is expected
    // in its bin folder.
    metadataRoot: () => root,
    root: () => root,
    compiledFolder: () => root,
    profileKind: () => 'local-onebox',
    // This text is expected at the end of the run's description, which the first case of the table
    // checks.
    findUntestedChanges: async () => 'without the unbuilt changes in P',
    logLine: (line) => seen.logLines.push(line),
    onState: ({ nodeStates }) => seen.states.push(nodeStates),
    onOutput(text) {
      seen.output += text
    },
    ...deps,
  })
  return {
    service,
    seen,
    operations,
    // The version in the file name makes detection report 17.0. Options come after the default
    // delay and can override it.
    install: (options: object) =>
      installStandIn('sys-test-console', join(root, 'bin/SysTestConsole.17.0.exe'), {
        delayMs: 0,
        ...options,
      }),
    // Compares only the last published states, so intermediate ones don't matter. Matching against
    // an array with one element also proves that the run registered exactly one operation.
    expectEnd(outcome: string, text: string, nodeStates: object) {
      expect(seen.output).toContain(text)
      expect(seen.states.at(-1)).toEqual(nodeStates)
      expect(service.getState().running).toBe(false)
      expect(operations.list()).toMatchObject([{ outcome }])
    },
  }
}

// On Windows a script can't take the place of an .exe file.
describe.skipIf(process.platform === 'win32')('with a runner', () => {
  // A key without a slash is the class, whose state is the worst of its methods. That is why A is
  // 'fail' below although testA passed.
  const passed = { A: 'pass', 'A/testA': 'pass', 'A/testB': 'pass' }
  const failed = { A: 'fail', 'A/testA': 'pass', 'A/testB': 'fail' }

  test.each<[string, object, string, string, object]>([
    [
      'a log line is not a test',
      { stdout: 'Error loading settings\n' },
      'succeeded',
      's) — without the unbuilt changes in P ---',
      passed,
    ],
    ['a test fails', { fail: ['testB'] }, 'failed', '1 passed, 1 failed', failed],
    [
      'the file overrides the console',
      { resultXml: '<UnitTestResult testName="testB" outcome="Failed"/>' },
      'failed',
      '1 passed, 1 failed',
      failed,
    ],
    [
      'one row of a data-driven test fails',
      {
        resultXml:
          '<test-case name="A.testA" success="true"/><test-case name="A.testB" success="false"/><test-case name="A.testB" success="true"/>',
        exitCode: 2,
      },
      'failed',
      '1 passed, 1 failed',
      failed,
    ],
    [
      'the exit code contradicts the results',
      { exitCode: 2 },
      'failed',
      '--- runner exit code 2 ---',
      passed,
    ],
    [
      'the file has an unknown shape',
      { resultXml: '<x/>' },
      'succeeded',
      'did not match a known shape',
      passed,
    ],
    [
      'the runner dies',
      { exitCode: 3, stderr: 'Login failed', resultXml: null },
      'failed',
      '--- runner exit code 3 — Login failed ---',
      passed,
    ],
  ])('%s', async (_name, options, outcome, text, nodeStates) => {
    const { service, install, expectEnd } = setUp()
    const runner = install(options)
    expect(await service.start(request)).toEqual({ ok: true })
    expectEnd(outcome, text, nodeStates)
    // The second argument is the result file's path behind the /xml: prefix. The service must have
    // removed that file by the time start resolves.
    expect(existsSync(runner.calls()[0]!.args[1]!.slice('/xml:'.length))).toBe(false)
  })

  test('shows outcomes during the run, refuses a second one, and a cancel kills the process tree', async () => {
    const { service, seen, install, expectEnd } = setUp()
    const runner = install({ hang: true })
    const ended = service.start(request)
    const pids = await runner.waitUntilHanging()
    // Output arrives asynchronously, hence the polling. testB has no outcome yet, and 'running'
    // outranks 'pass', so the class still counts as running.
    await expect
      .poll(() => seen.states.at(-1))
      .toEqual({ A: 'running', 'A/testA': 'pass', 'A/testB': 'running' })
    expect(await service.start(request)).toMatchObject({ ok: false, reason: 'busy' })
    service.cancel()
    await ended
    // Cancelling turns the outcome of testA into an old one. testB never got one, so its node
    // disappears instead of staying 'running'.
    expectEnd('cancelled', '1 passed, 0 failed before cancellation (A)', {
      A: 'old-pass',
      'A/testA': 'old-pass',
    })
    await expectProcessGone(...pids)
  })

  test('failures of earlier runs stay visible, marked as old', async () => {
    const { service, install } = setUp({ 'P/M/AxClass/B.xml': 'void testC() {}' })
    install({ fail: ['testC'] })
    // The first run covers both classes and fails testC. The second covers only A, so B keeps its
    // failure from before, now marked as old.
    await service.start({ classes: ['A', 'B'] })
    await service.start(request)
    const { nodeStates, oldFailures } = service.getState()
    expect(nodeStates).toEqual({ ...passed, B: 'old-fail', 'B/testC': 'old-fail' })
    expect(oldFailures).toMatchObject([{ method: 'testC', message: expect.stringContaining('Wrong rate') }])
  })

  test('more classes than fit on a command line take several starts, whose results are combined', async () => {
    // The names have 17 to 20 characters, 38,890 in total. With 1,999 commas that makes 40,889,
    // which is over the limit of 30,000 checked below and forces a second start.
    const classes = Array.from({ length: 2000 }, (_, index) => `FleetVehicleTest${index}`)
    const file = (name: string) => [`P/M/AxClass/${name}.xml`, 'void testIt() {}'] as const
    const first = classes[0]!
    const last = classes.at(-1)!
    // Only the first and the last class have a file, so results from exactly these two show that
    // the outcomes of different starts are combined.
    const { service, operations, install } = setUp(Object.fromEntries([file(first), file(last)]))
    const runner = install({})
    await service.start({ classes })
    const lists = runner.calls().map(({ args }) => args[0]!.slice('/test:'.length))
    expect(lists.every(({ length }) => length < 30_000)).toBe(true)
    // Joining the lists again must give the original order, with no class lost or repeated at a
    // boundary.
    expect(lists.join(',').split(',')).toEqual(classes)
    expect(service.getState().results.map(({ className }) => className)).toEqual([first, last])
    // The label names three classes and counts the rest: 2000 - 3 = 1997.
    const label = 'Test FleetVehicleTest0, FleetVehicleTest1, FleetVehicleTest2 and 1997 more'
    expect(operations.list()).toMatchObject([{ label }])
  })

  test('times out', async () => {
    const { service, install, expectEnd } = setUp({}, { timeoutMs: 1 })
    install({ delayMs: 600_000 })
    await service.start(request)
    expectEnd('failed', 'TIMED OUT', {})
  })
})

// Detection finds the empty file by its name, but the system can't execute it. The failed start
// must show up as exit code -1 and not as a rejected promise.
test('a runner that cannot be started fails the run', async () => {
  const { service, expectEnd } = setUp({ 'bin/SysTestConsole.exe': '' })
  await service.start(request)
  expectEnd('failed', 'runner exit code -1 — ', {})
})

test('a cancel right after the start is honoured', async () => {
  const { service, expectEnd } = setUp({ 'bin/SysTestConsole.exe': '' })
  // Without an await, start has only got as far as looking for the runner when cancel is called.
  // The run is already registered, so the cancel reaches it.
  const ended = service.start(request)
  service.cancel()
  await ended
  expectEnd('cancelled', 'the runner did not start', {})
})

// The rows stand for a missing runner, a profile without local runs and an exception while the run
// is prepared. The last one must still finish the operation, as 'failed'.
test.each([
  ['SysTestConsole.exe not found', 'unavailable', {}],
  ['cloud test execution', 'unavailable', { profileKind: () => 'ude' as const }],
  ['no root', 'failed', { root: () => expect.fail('no root') }],
])('gives the reason "%s"', async (reason, outcome, deps) => {
  const { service, seen, expectEnd } = setUp({}, deps)
  expect(await service.start(request)).toMatchObject({ ok: false, detail: expect.stringContaining(reason) })
  expectEnd(outcome, reason, {})
  expect(seen.logLines.at(-1)).toContain(reason)
})
