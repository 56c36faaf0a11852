import type { HostContext } from '../host-context'
import { LOG_TAIL } from './status-store'

export function startStatusService({ router, status }: Pick<HostContext, 'router' | 'status'>): void {
  router.handle('status:get', () => status.snapshot())
  router.handle('status:logTail', (_from, channel, lines) => status.logTail(String(channel), countOf(lines)))
  router.handle('status:channelEntries', (_from, channel, lines) =>
    status.channelEntries(String(channel), countOf(lines)),
  )
}

function countOf(lines: unknown): number {
  return Number.isInteger(lines) ? Number(lines) : LOG_TAIL
}
