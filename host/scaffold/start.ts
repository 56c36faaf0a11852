/*
 * Connects three router requests to the scaffold service, handing each one the same sources: the
 * caller's services plus the text task runner and the file changer from the host context.
 */
import type { HostContext } from '../host-context'
import type { ScaffoldSources } from './scaffold-service'

/** Writes new table extensions, class extensions, chain-of-command wrappers and event handlers. */
export function startScaffoldService(
  {
    router,
    status,
    runTextTask,
    changeFiles,
  }: Pick<HostContext, 'router' | 'status' | 'runTextTask' | 'changeFiles'>,
  services: Omit<ScaffoldSources, 'runTextTask' | 'changeFiles'>,
): void {
  const sources = { ...services, runTextTask, changeFiles }
  // The import sits inside the handler, so the service module is loaded by the first request
  // instead of at start-up; later requests get the already loaded module. Progress lines go to the
  // status log under "aot".
  router.handle('scaffold:generate', async (_from, request) => {
    const { scaffold } = await import('./scaffold-service')
    return scaffold(request, sources, (line) => status.logLine('aot', line))
  })
  router.handle('scaffold:proposeName', async (_from, kind, targetName) => {
    const { proposeName } = await import('./scaffold-service')
    return proposeName(kind, targetName, sources)
  })
  router.handle('scaffold:listMembers', async (_from, kind, targetName, targetKind) => {
    const { listMembers } = await import('./scaffold-service')
    return listMembers({ kind, targetName, targetKind }, sources)
  })
}
