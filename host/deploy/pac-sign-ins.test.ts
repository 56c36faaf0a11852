import { readFileSync } from 'node:fs'
import { delimiter, join } from 'node:path'
import { installStandIn } from '@tarn-forge/testing/stand-in'
import { tempFolder } from '@tarn-forge/testing/temp-folder'
import { describe, expect, test, vi } from 'vitest'
import { testHost } from '../testing/test-host'
import { createPacSignIns } from './pac-sign-ins'

const A = 'https://a.crm.example'
const B = 'https://b.crm.example'
const C = 'https://c.crm.example'

// On Windows, only the installed `pac.exe` is called.
describe.skipIf(process.platform === 'win32')('with pac', () => {
  function setUp(options: object) {
    const folder = tempFolder()
    const pac = installStandIn('pac', join(folder, 'pac'), options)
    vi.stubEnv('PATH', `${folder}${delimiter}${process.env.PATH}`)
    const { shell, emitWillQuit } = testHost()
    const report = vi.fn()
    /** Each call is a start of the application. */
    const start = () => {
      const signIns = createPacSignIns(shell, report)
      return (
        dataverseUrl: string,
        create = async () => ({ ok: false }),
        signal = new AbortController().signal,
        onWait = vi.fn(),
        waitSignal?: AbortSignal,
      ) => signIns.use({ dataverseUrl, signal, waitSignal, create, onWait })
    }
    // The call is `auth select --index N`, so the number is the fourth argument.
    const selected = () => pac.calls().flatMap(({ args }) => (args[1] === 'select' ? Number(args[3]) : []))
    /** Resolves once no sign-in is replaced any more. */
    const restored = () =>
      expect
        .poll(() => readFileSync(join(shell.localDataFolder, 'pac-sign-in.json'), 'utf8'))
        .toMatch(/^null/)
    return { pac, start, selected, restored, emitWillQuit, report }
  }
  // Fails if the sign-in wasn't granted, and otherwise ends its use at once.
  const released = (result: { ok: boolean; release?(): void }) => {
    expect(result.ok).toBe(true)
    result.release?.()
  }

  test("the environment's own sign-in is active until all its operations have ended", async () => {
    const { start, selected } = setUp({ profiles: [A, B], active: 1 })
    const use = start()
    // Upper case and the trailing slash don't matter, since environments are compared by parsed
    // host.
    const first = await use(`${B.toUpperCase()}/`)
    const second = await use(B)
    released(first)
    const onWait = vi.fn()
    // Not awaited, because it can't resolve before `second` is released. `use` calls `onWait`
    // before its first await, so the next line can check it at once.
    const other = use(A, undefined, undefined, onWait)
    expect(onWait).toHaveBeenCalledWith(expect.stringContaining('in use for b.crm.example'))
    expect(selected()).toEqual([2])
    released(second)
    released(await other)
    // Restoring the former sign-in has already selected 1, so the operation for A finds its own
    // active and selects nothing.
    expect(selected()).toEqual([2, 1])
  })

  test('a wait for another environment can be cancelled, by either signal', async () => {
    const use = setUp({ profiles: [A, B] }).start()
    // Passes on only `ok` and drops `release`, so A stays in use and both requests for B have to
    // wait.
    released(await use(A).then((result) => ({ ok: result.ok })))
    const cancel = new AbortController()
    const waiting = Promise.all([
      use(B, undefined, cancel.signal),
      use(B, undefined, undefined, undefined, cancel.signal),
    ])
    cancel.abort()
    expect(await waiting).toEqual([{ ok: false }, { ok: false }])
  })

  test("a wait for another operation's sign-in to the same environment can be cancelled", async () => {
    const { start, selected } = setUp({ profiles: [A] })
    const use = start()
    let finish = (_result: { ok: boolean }) => {}
    const create = vi.fn(() => new Promise<{ ok: boolean }>((resolve) => (finish = resolve)))
    const signingIn = use(B, create)
    // Once `create` is called, the first operation occupies the queue, so the second one is
    // cancelled while it is still queued.
    await expect.poll(() => create.mock.calls.length).toBe(1)
    const cancel = new AbortController()
    const waiting = use(B, create, undefined, undefined, cancel.signal)
    cancel.abort()
    expect(await waiting).toEqual({ ok: false })
    finish({ ok: true })
    released(await signingIn)
    // The queued task sees the abort before it activates anything, so it never calls `create`.
    expect(create).toHaveBeenCalledOnce()
    expect(selected()).toEqual([])
  })

  test('after a new sign-in, and after a failed one, the former is selected again', async () => {
    const { pac, start, selected, restored } = setUp({ profiles: [A] })
    const use = start()
    const signIn = (ok: boolean) => async () => {
      // Stands for a sign-in that adds B and makes it active, even where it then reports failure.
      pac.setOptions({ profiles: [A, B], active: 2 })
      return { ok }
    }
    released(await use(B, signIn(true)))
    await restored()
    expect(selected()).toEqual([1])
    // There is nothing to release here: `use` gives up its hold itself when the sign-in fails,
    // which also triggers the restoring.
    expect(await use(C, signIn(false))).toEqual({ ok: false })
    await restored()
    expect(selected()).toEqual([1, 1])
  })

  test('what the user selects meanwhile stays', async () => {
    const { pac, start, selected } = setUp({ profiles: [A, B, C] })
    const use = start()
    const result = await use(B)
    // The user picks C while B is in use. The active index is then 3 and not the remembered 2, so
    // the release leaves it alone.
    pac.setOptions({ profiles: [A, B, C], active: 3 })
    released(result)
    released(await use(C))
    // C is already active for the second operation, which leaves the 2 for B as the only
    // selection.
    expect(selected()).toEqual([2])
  })

  test('nothing runs with the sign-in of another environment', async () => {
    const { start } = setUp({ profiles: [A, B], fail: 'select' })
    const detail = expect.stringContaining('could not be selected')
    expect(await start()(B)).toEqual({ ok: false, detail })
  })

  test.each(['quits', 'is killed'])(
    'the former is selected again when the application %s',
    async (ending) => {
      const { start, selected, restored, emitWillQuit } = setUp({ profiles: [A, B] })
      // The result is never released, so the restoring can come only from the quit handler or from
      // the state file.
      await start()(B)
      if (ending === 'quits') emitWillQuit()
      else start()
      // A second start finds the former sign-in in the state file and restores it, as after a
      // crash.
      await restored()
      expect(selected()).toEqual([2, 1])
    },
  )

  test('if that fails, the next start tries again', async () => {
    const { pac, start, selected, restored, report } = setUp({ profiles: [A, B] })
    const result = await start()(B)
    pac.setOptions({ profiles: [A, B], active: 2, fail: 'select' })
    released(result)
    // The failure is reported with the former sign-in's text, and the state file keeps its entry
    // for the next start.
    await expect.poll(() => report.mock.calls).toEqual([[expect.stringContaining(`${A}/`)]])
    pac.setOptions({ profiles: [A, B], active: 2 })
    start()
    await restored()
    // The 2 is for B, the first 1 is the failed attempt, which is recorded as a call too, and the
    // last 1 is the retry.
    expect(selected()).toEqual([2, 1, 1])
  })
})
