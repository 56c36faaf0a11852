const PING_TIMEOUT_MS = 4000

/** An AOS that requires a login or redirects to one counts as reachable. */
export async function isAosReachable(baseUrl: string, timeoutMs = PING_TIMEOUT_MS): Promise<boolean> {
  try {
    const { ok, status } = await fetch(baseUrl, {
      credentials: 'omit',
      // The sign-in page is on another server, which may not be reachable from here.
      redirect: 'manual',
      signal: AbortSignal.timeout(timeoutMs),
    })
    return ok || status === 401 || (status >= 300 && status < 400)
  } catch {
    return false
  }
}
