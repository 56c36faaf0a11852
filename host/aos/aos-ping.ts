import type { StatusStore } from '../status/status-store'

const PING_TIMEOUT_MS = 4000
const PING_EVERY_MS = 60_000

/** Keeps the status store informed whether the AOS at this address answers. */
export function watchAos(baseUrl: string, status: StatusStore): void {
  const ping = async () => status.aosPing(await isAosReachable(baseUrl))
  void ping()
  setInterval(ping, PING_EVERY_MS).unref()
}

/** An AOS that asks for a login, or leads to one, is there. */
export async function isAosReachable(baseUrl: string, timeoutMs = PING_TIMEOUT_MS): Promise<boolean> {
  try {
    const { ok, status } = await fetch(baseUrl, {
      credentials: 'omit',
      signal: AbortSignal.timeout(timeoutMs),
    })
    return ok || status === 401 || status === 302
  } catch {
    return false
  }
}
