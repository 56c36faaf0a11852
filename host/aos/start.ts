import type { HostContext } from '../host-context'
import { textSetting } from '../settings/envelope'
import { isAosReachable } from './aos-ping'

const PING_INTERVAL_MS = 60_000

/** Pings the configured AOS periodically for the status bar. Its URL is read once, at start-up. */
export function startAosService({ settings, status }: Pick<HostContext, 'settings' | 'status'>): void {
  const baseUrl = textSetting(settings.load(), 'aosBaseUrl')
  status.aosConfigured(baseUrl)
  if (!baseUrl) return
  const ping = async () => status.aosPing(await isAosReachable(baseUrl))
  void ping()
  setInterval(ping, PING_INTERVAL_MS).unref()
}
