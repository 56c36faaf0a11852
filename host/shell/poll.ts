import { setTimeout as sleep } from 'node:timers/promises'

const POLL_INTERVAL_MS = 20

/** Calls `attempt` until it returns a value other than undefined or false. Rejects with `failure` after the timeout. */
export async function poll<T>(
  attempt: () => Promise<T | undefined | false>,
  timeoutMs: number,
  failure: string,
): Promise<T> {
  for (const deadline = Date.now() + timeoutMs; Date.now() < deadline; ) {
    const found = await attempt()
    if (found !== undefined && found !== false) return found
    await sleep(POLL_INTERVAL_MS)
  }
  throw new Error(failure)
}
