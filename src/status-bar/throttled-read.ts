/**
 * Throttles `read`. A call is dropped while the previous read is running or started less than `intervalMs` ago.
 * A call with `force` is never dropped: if a read is running, which may miss the change, one more follows it.
 */
export function createThrottledRead(
  read: () => Promise<void>,
  intervalMs: number,
): (options: { force: boolean }) => void {
  let running = false
  let isStale = false
  let startedAt = Number.NEGATIVE_INFINITY

  return async ({ force }) => {
    isStale ||= force
    if (running || (!force && performance.now() - startedAt < intervalMs)) return
    running = true
    try {
      do {
        isStale = false
        startedAt = performance.now()
        await read()
      } while (isStale)
    } finally {
      running = false
    }
  }
}
