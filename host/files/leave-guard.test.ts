import { expect, test, vi } from 'vitest'
import type { ShellWindow } from '../shell/desktop-shell'
import { guardUnsavedText } from './leave-guard'

function guarded(answer: () => Promise<unknown>, pressed = 1) {
  let guard = async () => true
  const window: Partial<ShellWindow> = {
    run: vi.fn(answer),
    setLeaveGuard: (given) => {
      guard = given
    },
  }
  const showMessage = vi.fn(async () => pressed)
  guardUnsavedText({
    showMessage,
    onWindowOpened(listener) {
      listener(window as ShellWindow)
      return () => {}
    },
  })
  return { mayLeave: () => guard(), run: window.run, showMessage }
}

test.each([
  ['has nothing to ask yet', undefined, true],
  ['lets go', true, true],
  ['keeps its text', false, false],
])('a page that %s', async (_what, answer, mayLeave) =>
  expect(await guarded(async () => answer).mayLeave()).toBe(mayLeave),
)

test('two clicks on the close button ask once', async () => {
  const { mayLeave, run } = guarded(async () => false)
  expect(await Promise.all([mayLeave(), mayLeave()])).toEqual([false, false])
  expect(run).toHaveBeenCalledTimes(1)
  await mayLeave()
  expect(run).toHaveBeenCalledTimes(2)
})

test.each([
  [0, true],
  [1, false],
])('when the page breaks, its user decides: button %i', async (pressed, leaves) => {
  const broken = guarded(() => Promise.reject(new Error('x is not a function')), pressed)
  expect(await broken.mayLeave()).toBe(leaves)
})
