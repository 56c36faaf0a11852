/*
 * Keeps the AOS part of the status in step with the settings and with what the pings find.
 */
import type { HostContext } from '../host-context'
import { textSetting } from '../settings/envelope'
import { isAosReachable } from './aos-ping'

const PING_INTERVAL_MS = 60_000

/** Pings the configured AOS periodically for the status bar, and at once when its URL changes. */
export function startAosService({ settings, status }: Pick<HostContext, 'settings' | 'status'>): void {
  const readUrl = () => textSetting(settings.load(), 'aosBaseUrl')
  let baseUrl = readUrl()

  async function ping() {
    const url = baseUrl
    if (!url) return
    const isReachable = await isAosReachable(url)
    // The URL can change while a ping is under way; a late answer for the old one is dropped.
    if (url === baseUrl) status.aosPing(isReachable)
  }
  function configure() {
    status.aosConfigured(baseUrl)
    void ping()
  }

  configure()
  // The timer alone doesn't keep the process running.
  setInterval(ping, PING_INTERVAL_MS).unref()
  settings.onChanged(() => {
    const previous = baseUrl
    baseUrl = readUrl()
    // Other settings change too, and they must not reset the status.
    if (baseUrl !== previous) configure()
  })
}
