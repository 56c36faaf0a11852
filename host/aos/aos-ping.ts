const PING_TIMEOUT_MS = 4000

/** An AOS that requires a login or redirects to one counts as reachable. */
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
