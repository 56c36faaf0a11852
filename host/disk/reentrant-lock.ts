import { AsyncLocalStorage } from 'node:async_hooks'
import { createTaskQueue } from '@tarn-forge/common/task-queue'

export interface ReentrantLock {
  /** Runs `work` after all earlier work has ended. A call from within `work` is part of it, so it runs at once. */
  withLock<T>(work: () => T | Promise<T>): Promise<T>
  isHeldByCaller(): boolean
}

export function createReentrantLock(): ReentrantLock {
  const enqueue = createTaskQueue()
  const holder = new AsyncLocalStorage<{ isRunning: boolean }>()
  const isHeldByCaller = () => holder.getStore()?.isRunning === true
  return {
    isHeldByCaller,
    async withLock(work) {
      if (isHeldByCaller()) return work()
      return enqueue(async () => {
        const hold = { isRunning: true }
        try {
          return await holder.run(hold, work)
        } finally {
          // Background work that `work` started has to queue from now on.
          hold.isRunning = false
        }
      })
    },
  }
}
