/*
 * Tests the terminal service first with replaced dependencies, for the refusals of create, and
 * then with real pseudo-terminals outside Windows. setUp builds a service with a single shell
 * profile and records what it broadcasts. The real-shell tests type commands into a session and
 * poll the recorded output, because a shell answers at its own pace.
 */
import { join } from 'node:path'
import { onTeardown } from '@tarn-forge/testing/on-teardown'
import { expectProcessGone } from '@tarn-forge/testing/process-gone'
import { installStandIn } from '@tarn-forge/testing/stand-in'
import { tempFolder } from '@tarn-forge/testing/temp-folder'
import { describe, expect, test, vi } from 'vitest'
import { loadPty } from './load-pty'
import { createTerminalService, type TerminalServiceDeps } from './terminal-service'

function setUp(deps: Partial<TerminalServiceDeps> = {}) {
  const root = tempFolder()
  const pwsh = installStandIn('pwsh', join(root, 'pwsh'))
  const pushes: unknown[][] = []
  const service = createTerminalService({
    loadPty,
    detectProfiles: () => [{ id: 'pwsh', label: 'PowerShell', program: pwsh.path, args: [] }],
    getRoot: () => root,
    broadcast: (...push) => void pushes.push(push),
    ...deps,
  })
  // Kills the shells that a test leaves running.
  onTeardown(service.disposeAll)
  // Joins the chunks of one session, since an expected text may be split between two pushes.
  const output = (sessionId = 'term-1') =>
    pushes
      .flatMap(([channel, id, data]) => (channel === 'term:data' && id === sessionId ? data : []))
      .join('')
  return { service, root, pushes, output }
}

const refusal = (reason: string) => ({ ok: false, reason })

test('a missing native module is loaded only once', async () => {
  const loadPty = vi.fn(async () => null)
  const { service } = setUp({ loadPty })
  // Both calls start before the load settles, so they must share one promise. Its null result is
  // kept as well and refuses both.
  const results = await Promise.all([service.create({}), service.create({})])
  const unavailable = { ...refusal('node-pty unavailable'), code: 'no-pty' }
  expect(results).toEqual([unavailable, unavailable])
  expect(loadPty).toHaveBeenCalledOnce()
})

test.each<[string, Partial<TerminalServiceDeps>]>([
  ['no shell profile available', { detectProfiles: () => [] }],
  [
    'access denied',
    {
      // Here the module loads but starting the program throws, which create turns into a refusal
      // with the error's message.
      loadPty: async () => () => {
        throw new Error('access denied')
      },
    },
  ],
])('create is refused with "%s"', async (reason, deps) => {
  expect(await setUp(deps).service.create({})).toEqual(refusal(reason))
})

describe.skipIf(process.platform === 'win32')('with a real shell', () => {
  test('sessions have their own folder, size and output', async () => {
    const { service, root, output } = setUp()
    const cwd = tempFolder()
    // An unknown profile id falls back to the first profile.
    expect(await service.create({ profileId: 'unlisted' })).toEqual({ ok: true, sessionId: 'term-1' })
    expect(await service.create({ cwd })).toEqual({ ok: true, sessionId: 'term-2' })
    // Fractions are rounded down, so 100.9 becomes 100 columns. The shell's "stty size" prints
    // rows first, hence "30 100" below.
    expect(service.resize('term-2', 100.9, 30)).toEqual({ ok: true })
    for (const rows of [0, -1, Number.NaN, '30'])
      expect(service.resize('term-2', 90, rows)).toEqual(refusal('invalid size'))
    // The session is live, but data that isn't a string gets the same refusal as an unknown id.
    expect(service.write('term-1', 5)).toEqual(refusal('unknown session'))

    for (const id of ['term-1', 'term-2']) service.write(id, 'echo "$(stty size) $TERM $PWD"\r')
    await expect.poll(() => output('term-1')).toContain(`24 80 xterm-256color ${root}`)
    await expect.poll(() => output('term-2')).toContain(`30 100 xterm-256color ${cwd}`)
  })

  // SIGKILL is signal 9, so the second case reports 128 + 9 = 137.
  test.each([
    ['exit 3', 3],
    ['kill -9 $$', 137],
  ])('"%s" is reported with code %i, after all output', async (command, exitCode) => {
    const { service, pushes, output } = setUp()
    await service.create({})
    service.write('term-1', `seq 1 300; ${command}\r`)
    // The exit handler flushes the waiting batch before it broadcasts the exit, so the exit must
    // be the last push.
    await expect.poll(() => pushes.at(-1)).toEqual(['term:exit', 'term-1', exitCode])
    expect(output()).toContain('299\r\n300\r\n')
    expect(service.write('term-1', 'x')).toEqual(refusal('unknown session'))
  })

  test('a large paste into a program that echoes it arrives whole', async () => {
    const { service, output } = setUp()
    await service.create({})
    // The quotes keep the echoed command line from containing "ready-now", so a match proves that
    // the shell has run the command.
    service.write('term-1', 'echo "ready"-now; tee /dev/tty | wc -c\r')
    await expect.poll(output).toContain('ready-now')
    // Each "é" takes two bytes in UTF-8, so a line has 35 × 2 + 1 = 71 bytes and 3000 lines have
    // 213,000, the count that wc prints. The final Ctrl+D ends the input.
    service.write('term-1', `${`${'é'.repeat(35)}\r`.repeat(3000)}\x04`)
    await expect.poll(() => output().slice(-500)).toContain('213000')
  })

  test('dispose kills a shell and its program even if they ignore the hang-up signal', async () => {
    const { service, pushes, output } = setUp()
    await service.create({})
    service.write('term-1', `trap '' HUP; sleep 600 & echo pids $$ $!.; wait\r`)
    // The closing dot ensures that the second id has arrived whole. The echoed command has no
    // digits after "pids" and can't match.
    const pids = /pids (\d+) (\d+)\./
    await expect.poll(output).toMatch(pids)
    expect(service.dispose('term-1')).toEqual({ ok: true })
    // The session is removed before its processes are killed, so a second call is refused even if
    // they are still ending.
    expect(service.dispose('term-1')).toEqual(refusal('unknown session'))
    await expectProcessGone(...pids.exec(output())!.slice(1).map(Number))
    // The exit is still broadcast after dispose, because its handler doesn't depend on the session
    // being listed.
    await expect.poll(() => pushes.at(-1)?.[0]).toBe('term:exit')
  })

  test('a root change is announced only while sessions are live', async () => {
    const { service, pushes } = setUp()
    expect([service.notifyRootChanged('/new'), pushes]).toEqual([0, []])
    await Promise.all([service.create({}), service.create({})])
    expect(service.notifyRootChanged('/new')).toBe(2)
    expect(pushes.at(-1)).toMatchObject(['term:root-notice', { root: '/new', sessions: 2 }])
  })
})
