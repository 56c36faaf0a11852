import { once } from 'node:events'
import { realpathSync } from 'node:fs'
import { join } from 'node:path'
import { expectProcessGone } from '@tarn-forge/testing/process-gone'
import { installStandIn } from '@tarn-forge/testing/stand-in'
import { tempFolder } from '@tarn-forge/testing/temp-folder'
import { expect, onTestFinished, test, vi } from 'vitest'
import { childEnvironment } from './child-environment'
import { type RunOptions, runProcess } from './run-process'
import { startProcess } from './start-process'

const runScript = (script: string, options?: RunOptions) =>
  runProcess(process.execPath, ['-e', script], options)

/**
 * `setImmediate` stays real, because finishing a run can depend on it. The hook restores the
 * timers even if the test fails midway.
 */
function useFakeTimeouts() {
  vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout'] })
  onTestFinished(() => void vi.useRealTimers())
}

test('a tool is found on PATH and gets its arguments unchanged', async () => {
  // The temporary folder may be reached through a link, while a child reports its resolved working
  // folder.
  const folder = realpathSync(tempFolder())
  const tool = installStandIn('scripted', join(folder, 'tool'), { stdout: 'out', stderr: 'err', exitCode: 3 })
  const args = ['a b', '$(x) & y', '', '*']
  expect(await runProcess('tool', args, { cwd: folder, env: { PATH: folder } })).toEqual({
    outcome: 'exited',
    exitCode: 3,
    reason: 'exit code 3',
    stdout: 'out',
    stderr: 'err',
  })
  expect(tool.calls()).toMatchObject([{ args, cwd: folder }])
})

test('a child inherits the environment, except for the client secret', async () => {
  vi.stubEnv('XPP_UDE_CLIENT_SECRET', 'secret')
  vi.stubEnv('XPP_OTHER', 'kept')
  const script = 'console.log(process.env.XPP_UDE_CLIENT_SECRET, process.env.XPP_OTHER)'
  const { stdout } = await runProcess(process.execPath, ['-e', script]).finally(vi.unstubAllEnvs)
  expect(stdout.trim()).toBe('undefined kept')
})

// Windows PowerShell must be recognised by its full path and in any case, not just by its bare
// name.
test.each([
  ['C:\\Windows\\System32\\WindowsPowerShell\\v1.0\\PowerShell.EXE', false],
  ['powershell', false],
  ['pwsh', true],
])('%s inherits the module path of PowerShell 7: %s', (program, inherits) => {
  vi.stubEnv('PSModulePath', 'C:\\Program Files\\PowerShell\\7\\Modules')
  expect('PSModulePath' in childEnvironment(program)).toBe(inherits)
  vi.unstubAllEnvs()
})

test('output is streamed without splitting a character across chunks', async () => {
  // Three-byte characters straddle the borders of the 64 KB chunks.
  const input = '€'.repeat(200_000)
  const chunks: string[] = []
  const result = await runScript('process.stdin.pipe(process.stdout)', {
    input,
    onOutput: (text) => chunks.push(text),
  })
  expect(chunks.length).toBeGreaterThan(1)
  expect([chunks.join(''), result.stdout]).toEqual([input, input])
})

test('input that the process never reads is not an error', async () => {
  // This is far more than a pipe holds, so the child exits while input is still being written. The
  // resulting stream error must not surface.
  expect(await runScript('', { input: Buffer.alloc(5_000_000) })).toMatchObject({ exitCode: 0 })
})

// The second case fails inside `spawn`, which throws for a NUL byte with a message that quotes the
// argument. Only the error's code may reach the result.
test.each([
  ['no-such-program', 'secret'],
  [process.execPath, 'secret\0'],
])('a failure to start %s does not reveal the arguments', async (program, argument) => {
  const result = await runProcess(program, [argument])
  expect(result).toMatchObject({
    outcome: 'not-started',
    exitCode: -1,
    reason: expect.stringContaining(program),
  })
  expect(JSON.stringify(result)).not.toContain('secret')
})

test('nothing starts when the signal is already aborted', async () => {
  // The program doesn't exist, so an attempt to start it would give "not-started" instead.
  const result = await runProcess('no-such-program', [], { signal: AbortSignal.abort() })
  expect(result.outcome).toBe('cancelled')
})

test.skipIf(process.platform === 'win32')(
  'a signal from outside is not mistaken for an exit code',
  async () => {
    const result = await runScript('process.kill(process.pid, "SIGKILL")')
    expect(result).toMatchObject({ outcome: 'signalled', exitCode: -1, reason: 'signal SIGKILL' })
  },
)

test('cancelling kills the tool and its child', async () => {
  const tool = installStandIn('scripted', join(tempFolder(), 'tool'), { hang: true })
  const controller = new AbortController()
  const result = runProcess(tool.path, [], { signal: controller.signal })
  const pids = await tool.waitUntilHanging()
  controller.abort()
  // The cause is recorded before the kill, so the SIGKILL exit that follows doesn't turn the
  // outcome into "signalled".
  expect(await result).toMatchObject({ outcome: 'cancelled', exitCode: -1 })
  await expectProcessGone(...pids)
})

/** Starts a grandchild in its own process group, which inherits the pipes, and prints its id. */
const SPAWN_DETACHED = `
  const child = require('node:child_process').spawn(
    process.execPath, ['-e', 'setInterval(() => {}, 1000)'], { detached: true, stdio: 'inherit' })
  console.log(String(child.pid))`

// Skipped on macOS, where only the child's own process group is killed; Linux finds descendants
// through /proc, and Windows through taskkill.
test.skipIf(process.platform === 'darwin')('a timeout also kills a detached grandchild', async () => {
  useFakeTimeouts()
  const result = await runScript(SPAWN_DETACHED, {
    timeoutMs: 5000,
    // The clock moves only once the grandchild's id has arrived, so the timeout can't strike
    // before there is a grandchild to kill. The grace timer is fake as well, so the run ends when
    // the pipes close.
    onOutput: () => vi.advanceTimersByTime(5000),
  })
  vi.useRealTimers()
  expect(result).toMatchObject({ outcome: 'timed-out', exitCode: -1 })
  await expectProcessGone(Number(result.stdout))
})

test('a run finishes although a grandchild keeps the pipes open', async () => {
  // With `unref` the child exits by itself, but "close" can't come while the grandchild holds the
  // pipes. The grace period of 1.5 s ends the run.
  const result = await runScript(`${SPAWN_DETACHED}; child.unref()`)
  expect(result).toMatchObject({ exitCode: 0, stdout: expect.stringMatching(/^\d+\n$/) })
  // A normal exit kills no descendants, so the test has to clean up.
  process.kill(Number(result.stdout))
})

test('a long-lived child exchanges bytes until it is killed', async () => {
  const child = startProcess(process.execPath, ['-e', 'process.stdin.pipe(process.stdout)'])
  // 0xff never occurs in UTF-8, so it would not survive decoding as text. Waiting for each echo
  // keeps the two bytes in separate "data" events.
  for (const byte of [0xff, 0]) {
    child.stdin.write(Buffer.of(byte))
    expect(await once(child.stdout, 'data')).toEqual([Buffer.of(byte)])
  }
  child.kill()
  expect(await child.finished).toMatchObject({ outcome: 'cancelled' })
})
