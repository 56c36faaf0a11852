/**
 * Throttles `read`. A call is dropped, not queued, while the previous read is still running or, unless `force`
 * is set, if that read started less than `intervalMs` ago.
 */
export function createThrottledRead(
  read: () => Promise<void>,
  intervalMs: number,
): (options: { force: boolean }) => void {
  let running = false
  let startedAt = Number.NEGATIVE_INFINITY

  return async ({ force }) => {
    const now = performance.now()
    if (running || (!force && now - startedAt < intervalMs)) return
    running = true
    startedAt = now
    try {
      await read()
    } finally {
      running = false
    }
  }
}
