import { shareNextRun } from '@tarn-forge/common/task-queue'

/**
 * Throttles `read`. A call is dropped while the previous read is running or started less than `intervalMs` ago.
 * A call with `force` is never dropped: if a read is running, which may miss the change, one more follows it.
 */
export function createThrottledRead(
  read: () => Promise<void>,
  intervalMs: number,
): (options: { force: boolean }) => void {
  let isReading = false
  let startedAt = Number.NEGATIVE_INFINITY
  const readNext = shareNextRun(async () => {
    isReading = true
    startedAt = performance.now()
    await read().finally(() => {
      isReading = false
    })
  })

  return ({ force }) => {
    if (force || (!isReading && performance.now() - startedAt >= intervalMs)) void readNext()
  }
}
