/*
 * Checks how `createCompiledOutputLock` makes uses of one folder take turns. Each test starts uses
 * that last until it ends them, and then compares the steps that they logged, both the reasons for
 * waiting and the starts of the work.
 */
import { createEmitter } from '@tarn-forge/common/emitter'
import { expect, test } from 'vitest'
import { createCompiledOutputLock } from './use-compiled-output'

function setUp() {
  const useCompiledOutput = createCompiledOutputLock()
  const steps: (string | null)[] = []
  return {
    steps,
    /** Returns the functions that end the work and cancel it. */
    use(name: string, folder = '/store', work = async () => {}) {
      const controller = new AbortController()
      const ending = createEmitter<[]>()
      // The listener is registered at once, so `end` also works before the work has begun.
      const ended = new Promise<void>((resolve) => ending.on(resolve))
      const result = useCompiledOutput(
        { name, folder, signal: controller.signal, onWait: (reason) => steps.push(reason) },
        async () => {
          steps.push(`${name} starts`)
          await work()
          await ended
          return `${name} ended`
        },
      )
      return { result, end: ending.emit, cancel: () => controller.abort() }
    },
  }
}

test('one use waits for the other, says for what, and can be cancelled meanwhile', async () => {
  const { use, steps } = setUp()
  const build = use('the build')
  const sync = use('the sync')
  const deploy = use('the deploy')
  // The sync is still queued here, so its work must never start. The deploy's message named it,
  // but that of the tests, which come later, must not.
  sync.cancel()
  expect(await sync.result).toBe('cancelled')
  const tests = use('the tests')
  build.end()
  expect(await build.result).toBe('the build ended')
  deploy.end()
  await deploy.result
  tests.end()
  await tests.result
  // A null means that a wait is over, and comes right before the start of that work. The build
  // never waited, so it has none.
  expect(steps).toEqual([
    'waiting for the build to end',
    'waiting for the build, the sync to end',
    'the build starts',
    'waiting for the build, the deploy to end',
    null,
    'the deploy starts',
    null,
    'the tests starts',
  ])
})

test('a nested use is part of its holder, and another folder is independent', async () => {
  const { use, steps } = setUp()
  const build = use('the build', '/store', async () => {
    // The build awaits this sync while it holds the folder itself. If the sync had to wait for its
    // holder, neither would ever end.
    const sync = use('its sync', '/STORE')
    sync.end()
    await sync.result
  })
  const other = use('another build', '/other')
  for (const { end, result } of [build, other]) {
    end()
    await result
  }
  // The steps are sorted because the order of the starts doesn't matter here. That no waiting
  // message is among them shows that none of the three had to wait.
  expect(steps.toSorted()).toEqual(['another build starts', 'its sync starts', 'the build starts'])
})
