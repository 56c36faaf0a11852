import type { HostContext } from '../host-context'
import type { ScaffoldSources } from './scaffold-service'

/** Writes new table extensions, class extensions, chain-of-command wrappers and event handlers. */
export function startScaffoldService(
  { router, status, runTextTask }: Pick<HostContext, 'router' | 'status' | 'runTextTask'>,
  services: Omit<ScaffoldSources, 'runTextTask'>,
): void {
  const sources = { ...services, runTextTask }
  router.handle('scaffold:generate', async (_from, request) => {
    const { scaffold } = await import('./scaffold-service')
    return scaffold(request, sources, (line) => status.logLine('aot', line))
  })
  router.handle('scaffold:proposeName', async (_from, kind, targetName) => {
    const { proposeName } = await import('./scaffold-service')
    return proposeName(kind, targetName, sources.aotIndexRequest)
  })
  router.handle('scaffold:listMembers', async (_from, kind, targetName, targetKind) => {
    const { listMembers } = await import('./scaffold-service')
    return listMembers({ kind, targetName, targetKind }, sources)
  })
}
