/**
 * Runs `task` after all earlier ones have ended. Its failure reaches only its caller, and the next task still runs.
 * A task must not wait for another one of the same queue. To wait for all tasks so far, enqueue an empty one.
 */
export type TaskQueue = <T>(task: () => T | Promise<T>) => Promise<T>

/** Like `TaskQueue`, with an independent queue for each key. */
export type KeyedTaskQueue<Key> = <T>(key: Key, task: () => T | Promise<T>) => Promise<T>

export function createTaskQueue(): TaskQueue {
  const enqueue = createKeyedTaskQueue<null>()
  return (task) => enqueue(null, task)
}

export function createKeyedTaskQueue<Key>(): KeyedTaskQueue<Key> {
  const lastTasks = new Map<Key, Promise<unknown>>()
  return async (key, task) => {
    const result = Promise.allSettled([lastTasks.get(key)]).then(() => task())
    lastTasks.set(key, result)
    try {
      return await result
    } finally {
      if (lastTasks.get(key) === result) lastTasks.delete(key)
    }
  }
}

/**
 * Returns a function whose callers share the next run of `run`. They don't share a run that has started, since it may
 * have missed what has changed meanwhile. Calls with different keys don't share a run. Pass `enqueue` if the runs must
 * not overlap other tasks.
 */
export function shareNextRun<T, Key = void>(
  run: (key: Key) => Promise<T>,
  enqueue = createTaskQueue(),
): (key: Key) => Promise<T> {
  const waiting = new Map<Key, Promise<T>>()
  return (key) => {
    const shared =
      waiting.get(key) ??
      enqueue(() => {
        waiting.delete(key)
        return run(key)
      })
    waiting.set(key, shared)
    return shared
  }
}
