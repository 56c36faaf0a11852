/*
 * Registers the three status requests on the router and answers them from the status store,
 * converting the channel and line count that the caller sent.
 */
import { optionalCount } from '../bridge/arguments'
import type { HostContext } from '../host-context'

export function startStatusService({ router, status }: Pick<HostContext, 'router' | 'status'>): void {
  router.handle('status:get', () => status.snapshot())
  router.handle('status:logTail', (_from, channel, lines) =>
    status.logTail(String(channel), optionalCount(lines)),
  )
  router.handle('status:channelEntries', (_from, channel, lines) =>
    status.channelEntries(String(channel), optionalCount(lines)),
  )
}
