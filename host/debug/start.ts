import { join } from 'node:path'
import type { HostContext } from '../host-context'
import { resolveAdapterSpec } from './adapter-spec'
import { createBreakpointStore } from './breakpoint-store'
import type { DebugStateSnapshot } from './channels'
import { createDebugSessionService } from './debug-session-service'

/** Starts the breakpoint store and the debug session service. */
export function startDebugService(
  { shell, router, status, log, operations }: HostContext,
  { updateDebugMenuState }: { updateDebugMenuState(state: DebugStateSnapshot): void },
): void {
  const logLine = (line: string) => status.logLine('debug', line)

  const breakpoints = createBreakpointStore(join(shell.dataFolder, 'breakpoints.json'), logLine)
  router.handle('breakpoints:getAll', () => ({ ok: true, snapshot: breakpoints.snapshot() }))
  router.handle('breakpoints:replaceAll', (_from, snapshot) => breakpoints.replaceAll(snapshot))

  const service = createDebugSessionService({
    log,
    operations,
    logLine,
    onEvent: (event) => router.broadcast('debug:event', event),
    onState(state) {
      router.broadcast('debug:state', state)
      updateDebugMenuState(state)
    },
  })
  router.handle('debug:start', (_from, spec) => service.start(resolveAdapterSpec(spec, process.env)))
  router.handle('debug:request', (_from, command, args) => service.request(command, args))
  router.handle('debug:stop', () => service.stop())
  router.handle('debug:state', () => ({ ok: true, state: service.state() }))
  shell.onWillQuit(service.shutDown)
}
