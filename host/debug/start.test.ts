import { symlinkSync } from 'node:fs'
import { join } from 'node:path'
import { pathToFileURL } from 'node:url'
import { onTeardown } from '@tarn-forge/testing/on-teardown'
import { expectProcessGone } from '@tarn-forge/testing/process-gone'
import { installStandIn } from '@tarn-forge/testing/stand-in'
import { tempFolder } from '@tarn-forge/testing/temp-folder'
import { expect, test, vi } from 'vitest'
import { testHost } from '../testing/test-host'
import { resolveAdapterSpec } from './adapter-spec'
import type { DebugStateSnapshot } from './channels'
import { startDebugService } from './start'

function setUp(settings = {}) {
  const folder = tempFolder({ 'a.xpp': 'one\ntwo\nthree' })
  const program = join(folder, 'a.xpp')
  const adapter = installStandIn('debug-adapter', join(folder, 'adapter'))
  const host = testHost(settings)
  const states: DebugStateSnapshot[] = []
  startDebugService(host, {
    updateDebugMenuState: (state) => states.push(state),
    getAotRoot: () => folder,
    unsavedDocuments: async () => [],
    saveDocuments: async () => {},
    missingChanges: { describeUnbuilt: async (packages) => `unbuilt: ${packages}` },
  })
  // Quitting shuts the service down, so a test that ends with a paused or looping program leaves
  // no adapter process behind.
  onTeardown(host.emitWillQuit)
  // Extra arguments come after the default program, so a test can name another one with a second
  // `--program`.
  const spec = (args: string[]) => ({ command: adapter.path, args: ['--program', program, ...args] })
  return {
    host,
    program,
    start: (...args: string[]) => host.request('debug:start', spec(args)),
    // The `true` has the host send the breakpoints and "configurationDone" itself. After a plain
    // `start` a test does so through `ask`.
    launch: (...args: string[]) => host.request('debug:start', spec(args), true),
    ask: (command: string, args = {}) => host.request('debug:request', command, args),
    expectState: (state: Partial<DebugStateSnapshot>) =>
      expect.poll(() => states.at(-1)).toMatchObject(state),
    outcome: () => host.operations.list()[0]?.outcome,
    lastRequest: () => adapter.records('request').at(-1),
    expectGone: () => expectProcessGone(adapter.calls()[0]!.pid),
  }
}

// Text that isn't JSON and JSON that isn't an array both count as no arguments. Items that aren't
// strings are dropped, so `["a",1,"b"]` leaves `a` and `b`.
test.each([
  ['{', []],
  ['{"a":"b"}', []],
  ['["a",1,"b"]', ['a', 'b']],
])('XPP_DAP_ADAPTER_ARGS=%s gives %j', (XPP_DAP_ADAPTER_ARGS, args) => {
  expect(resolveAdapterSpec(null, { XPP_DAP_ADAPTER: 'x', XPP_DAP_ADAPTER_ARGS })).toEqual({
    command: 'x',
    args,
  })
})

test.each([
  [null, 'no DAP adapter configured', 'unavailable'],
  [{ command: 'no-such-adapter' }, 'failed to spawn debug adapter (process error)', 'failed'],
])('starting %j is refused', async (spec, text, expectedOutcome) => {
  // An adapter set in the machine's own environment would otherwise be used for the `null` row,
  // which expects a refusal.
  vi.stubEnv('XPP_DAP_ADAPTER', '')
  const { host, expectState, outcome } = setUp()
  const reason = expect.stringContaining(text)
  expect(await host.request('debug:start', spec)).toEqual({ ok: false, reason })
  await expectState({ phase: 'idle', reason, opId: null })
  expect(outcome()).toBe(expectedOutcome)
})

test('a session pauses, resumes without "continued", and refuses a second start and evaluation', async () => {
  const { start, ask, program, expectState } = setUp()
  await start('--loop')
  const setLines = (...lines: number[]) =>
    ask('setBreakpoints', { source: { path: program }, breakpoints: lines.map((line) => ({ line })) })
  await setLines(2)
  await ask('configurationDone')
  await expectState({ phase: 'paused', threadId: 7 })
  expect(await start()).toMatchObject({ reason: expect.stringContaining('already running') })
  expect(await ask('evaluate')).toMatchObject({ reason: expect.stringContaining('is not allowed') })
  expect(await ask('next', { threadId: 1 })).toEqual({ ok: false, reason: 'no such thread' })
  await ask('next', { threadId: 7 })
  await expectState({ phase: 'paused' })
  await setLines()
  await ask('continue', { threadId: 7 })
  await expectState({ phase: 'running', threadId: null })
})

// The rows cover the orders that `launchDebuggee` allows for: "initialized" after "launch", a
// response to "launch" after "configurationDone", and both at once.
test.each([[['--late-launch']], [['--late-initialized']], [['--late-initialized', '--late-launch']]])(
  'a program launched with %j stops at breakpoints set before, during and after the launch',
  async (args) => {
    const { host, program, launch, ask, expectState } = setUp()
    const uri = pathToFileURL(program).href
    const setLine = (line: number) =>
      host.request('breakpoints:replaceAll', { files: { [uri]: [{ line }, { line: 1, enabled: false }] } })
    const expectStopAt = async (line: number) => {
      await expectState({ phase: 'paused' })
      expect(await ask('stackTrace')).toMatchObject({ body: { stackFrames: [{ line }, {}] } })
    }
    await setLine(2)
    await launch('--loop', ...args)
    await setLine(3)
    await expectStopAt(3)
    await setLine(2)
    await ask('continue', { threadId: 7 })
    await expectStopAt(2)
  },
)

// Once a session runs, the exit code decides the outcome: 3 fails, 0 succeeds. A closed connection
// counts as a failure, and the process that lingers after it must be gone too.
test.each([
  [['--crash', 'threads'], 'adapter exited with code 3', 'failed'],
  [['--crash', 'threads', '--exit-code', '0'], 'adapter exited with code 0', 'succeeded'],
  [['--close', 'threads', '--linger'], 'adapter closed the connection', 'failed'],
])('with %j the waiting request fails and the session ends', async (args, reason, expectedOutcome) => {
  const { start, ask, expectState, outcome, expectGone } = setUp()
  await start(...args)
  expect(await ask('threads')).toEqual({ ok: false, reason: 'debug session ended' })
  await expectState({ phase: 'terminated', reason })
  expect(outcome()).toBe(expectedOutcome)
  await expectGone()
})

// Exit code 0 means success in the test above, but not here, where the handshake hasn't finished.
test('an adapter that exits during the handshake fails the start', async () => {
  const { start, expectState, outcome } = setUp()
  expect(await start('--crash', 'initialize', '--exit-code', '0')).toMatchObject({
    reason: 'adapter initialize failed: debug session ended',
  })
  await expectState({ phase: 'terminated' })
  expect(outcome()).toBe('failed')
})

test('an adapter that outlives its program is killed without affecting the next session', async () => {
  const { start, ask, expectState, outcome, expectGone } = setUp()
  await start('--linger')
  await ask('configurationDone')
  await expectState({ phase: 'terminated', reason: 'debuggee terminated' })
  expect(outcome()).toBe('succeeded')
  // The new session begins while the first adapter may still be alive. `expectGone` waits for the
  // end of that first process, and the answer to "threads" shows that the second one was spared.
  await start()
  await expectGone()
  expect(await ask('threads')).toMatchObject({ ok: true })
})

test.each([[['--linger']], [['--silent', 'disconnect']]])(
  'Stop disconnects, then kills (%j)',
  async (args) => {
    const { host, start, expectState, outcome, lastRequest, expectGone } = setUp()
    await start(...args)
    await host.request('debug:stop')
    await expectState({ phase: 'terminated', reason: 'session stopped by the user' })
    expect(outcome()).toBe('cancelled')
    expect(lastRequest()).toEqual({ command: 'disconnect', arguments: { terminateDebuggee: true } })
    await expectGone()
  },
)

test.each(['task center', 'quit'])('a cancel by the %s kills without disconnecting', async (source) => {
  const { host, start, outcome, lastRequest, expectGone } = setUp()
  await start('--linger')
  if (source === 'quit') host.emitWillQuit()
  else host.operations.cancel(host.operations.list()[0]!.opId, 'test')
  await expectGone()
  await expect.poll(outcome).toBe('cancelled')
  // The handshake is the last thing `start` sends here, so finding it still last proves that no
  // "disconnect" followed.
  expect(lastRequest()).toMatchObject({ command: 'initialize' })
})

test('unbuilt changes are those of the packages with breakpoints', async () => {
  const { host, program } = setUp()
  // `..` removes the file name, so the path is `Fleet/Fleet/AxClass/Car.xml` below the root, which
  // belongs to package Fleet. The file elsewhere is outside the root and adds no package.
  const uri = pathToFileURL(join(program, '../Fleet/Fleet/AxClass/Car.xml')).href
  await host.request('breakpoints:replaceAll', {
    files: { [uri]: [{ line: 1 }], 'file:///elsewhere/a.xpp': [{ line: 1 }] },
  })
  expect(await host.request('debug:unbuilt')).toBe('unbuilt: Fleet')
})

test("a program doesn't stop at the breakpoints of another environment", async () => {
  const folder = tempFolder({ 'a/Shared.xml': 'one\ntwo', 'b/Shared.xml': 'one\ntwo' })
  const metadataRootOf = (name: string) => join(folder, name)
  const { host, launch, expectState } = setUp({
    environmentProfiles: ['a', 'b'].map((name) => ({
      kind: 'local-onebox',
      name,
      metadataRoot: metadataRootOf(name),
    })),
    activeEnvironmentProfile: 'b',
  })
  const fileOf = (name: string) => join(metadataRootOf(name), 'Shared.xml')
  await host.request('breakpoints:replaceAll', {
    files: Object.fromEntries(['a', 'b'].map((name) => [pathToFileURL(fileOf(name)).href, [{ line: 2 }]])),
  })
  await launch('--program', fileOf('a'))
  await expectState({ phase: 'terminated' })
  await launch('--program', fileOf('b'))
  await expectState({ phase: 'paused' })
})

test('breakpoints in a repository that both environments link are sent', async () => {
  const repository = tempFolder({ 'Isv/Car.xml': 'one\ntwo' })
  const [a, b] = [tempFolder(), tempFolder()]
  for (const root of [a, b]) symlinkSync(join(repository, 'Isv'), join(root, 'Isv'), 'junction')
  const { host, launch, expectState } = setUp({
    environmentProfiles: [a, b].map((metadataRoot) => ({
      kind: 'local-onebox',
      name: metadataRoot,
      metadataRoot,
    })),
    activeEnvironmentProfile: b,
  })
  host.openContext.replace({
    metadata: { root: b, configId: null, source: 'profile', unavailableReason: null },
  })
  // The tab was opened in the other environment.
  const file = join(a, 'Isv/Car.xml')
  // The path leads through `a` while `b` is active. Judged by its spelling alone the file would be
  // foreign, its breakpoint would be held back and the program wouldn't pause.
  await host.request('breakpoints:replaceAll', { files: { [pathToFileURL(file).href]: [{ line: 2 }] } })
  await launch('--program', file)
  await expectState({ phase: 'paused' })
})
