import { setTimeout as sleep } from 'node:timers/promises'

const POLL_INTERVAL_MS = 300
const POLL_TIMEOUT_MS = 6000

/** Reads a value until the condition holds for it or the timeout passes. Returns the last value either way. */
export async function pollUntil<T>(read: () => Promise<T>, holds: (value: T) => unknown): Promise<T> {
  const deadline = performance.now() + POLL_TIMEOUT_MS
  for (;;) {
    const value = await read()
    if (holds(value) || performance.now() >= deadline) return value
    await sleep(POLL_INTERVAL_MS)
  }
}
