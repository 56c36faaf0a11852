import { setImmediate } from 'node:timers/promises'
import { expect, test } from 'vitest'
import { runInSteps } from './run-in-steps'

test('other tasks run between the steps, and can stop them', async () => {
  let steps = 0
  function* count() {
    for (;;) {
      const end = performance.now() + 5
      while (performance.now() < end);
      steps++
      yield
    }
  }
  let tasks = 0
  const result = runInSteps(count(), () => tasks >= 5)
  while (tasks < 5) {
    await setImmediate()
    tasks++
  }
  expect(await result).toBeUndefined()
  expect(steps).toBeLessThan(20)
})
