import type { HostContext } from '../host-context'
import { textSetting } from '../settings/envelope'
import { isAosReachable } from './aos-ping'

const PING_EVERY_MS = 60_000

/** Keeps the status bar informed whether the AOS answers that the settings named at the start. */
export function startAosService({ settings, status }: Pick<HostContext, 'settings' | 'status'>): void {
  const baseUrl = textSetting(settings.load(), 'aosBaseUrl')
  status.aosConfigured(baseUrl)
  if (!baseUrl) return
  const ping = async () => status.aosPing(await isAosReachable(baseUrl))
  void ping()
  setInterval(ping, PING_EVERY_MS).unref()
}
