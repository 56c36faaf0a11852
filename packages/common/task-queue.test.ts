/*
 * Checks the order of queued tasks by logging them as they run.
 */
import { expect, test } from 'vitest'
import { createKeyedTaskQueue, createTaskQueue, shareNextRun } from './task-queue'

test('tasks of one key run one after another, and a failure reaches only its caller', async () => {
  const enqueue = createKeyedTaskQueue<string>()
  const log: string[] = []
  // This task waits for one of key "b", so it would never end if both keys shared a queue.
  // `otherKey` is set in time, because a task starts only after the current code has finished.
  const first = enqueue('a', async () => {
    await otherKey
    log.push('a1')
    throw new Error('disk full')
  })
  const second = enqueue('a', () => log.push('a2'))
  const otherKey = enqueue('b', () => log.push('b1'))
  await expect(first).rejects.toThrow('disk full')
  await second
  expect(log).toEqual(['b1', 'a1', 'a2'])
})

test('calls share a run until it starts', async () => {
  const enqueue = createTaskQueue()
  const runs: string[] = []
  const read = shareNextRun(async (key: string) => {
    runs.push(key)
    // This call comes too late for the run that makes it.
    if (runs.length === 1) later = read(key)
    return runs.length
  }, enqueue)
  let later: Promise<number> | undefined
  // Both calls for "a" get run 1. The call made during that run is queued behind "b" and becomes
  // run 3.
  expect(await Promise.all([read('a'), read('b'), read('a')])).toEqual([1, 2, 1])
  expect(await later).toBe(3)
  expect(runs).toEqual(['a', 'b', 'a'])
})
