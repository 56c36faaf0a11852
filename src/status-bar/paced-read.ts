/**
 * Answers a function that reads unless the last read still runs or, without `force`, began less than
 * `interval` ms ago. A call that comes too early is dropped, not queued.
 */
export function createPacedRead(
  read: () => Promise<void>,
  interval: number,
): (options: { force: boolean }) => void {
  let running = false
  let startedAt = Number.NEGATIVE_INFINITY

  return async ({ force }) => {
    const now = performance.now()
    if (running || (!force && now - startedAt < interval)) return
    running = true
    startedAt = now
    try {
      await read()
    } finally {
      running = false
    }
  }
}
