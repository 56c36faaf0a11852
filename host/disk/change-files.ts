import { AsyncLocalStorage } from 'node:async_hooks'
import { createTaskQueue } from '@tarn-forge/common/task-queue'

/**
 * Runs `work` while nothing else in this process changes the user's files: saves, renames, deletions and git run one
 * after another. Read the files again inside `work` and compare them with what you expect, because an earlier change
 * may have replaced, renamed or removed them. Wait for servers, questions and approvals outside: saves wait for `work`.
 */
export type ChangeFiles = <T>(work: () => T | Promise<T>) => Promise<T>

/** A call from within `work` is part of the same change, so it runs at once. */
export function createFileChangeLock(): ChangeFiles {
  const enqueue = createTaskQueue()
  const holder = new AsyncLocalStorage<{ isRunning: boolean }>()
  return async (work) => {
    if (holder.getStore()?.isRunning) return work()
    return enqueue(async () => {
      const change = { isRunning: true }
      try {
        return await holder.run(change, work)
      } finally {
        // Background work that `work` started has to queue from now on.
        change.isRunning = false
      }
    })
  }
}
