import { join } from 'node:path'
import { reportUnexpected } from '@tarn-forge/common/report-unexpected'
import type { HostContext } from '../host-context'
import { resolveAdapterSpec } from './adapter-spec'
import { createBreakpointStore } from './breakpoint-store'
import type { DebugStateSnapshot } from './channels'
import { createDebugSessionService } from './debug-session-service'
import { createEventBatcher } from './event-batcher'

/** Starts the breakpoint store and the debug session service. */
export function startDebugService(
  { shell, router, status, log, operations }: HostContext,
  { updateDebugMenuState }: { updateDebugMenuState(state: DebugStateSnapshot): void },
): void {
  const logLine = (line: string) => status.logLine('debug', line)

  const breakpoints = createBreakpointStore(join(shell.dataFolder, 'breakpoints.json'), logLine)
  router.handle('breakpoints:getAll', () => ({ ok: true, snapshot: breakpoints.snapshot() }))
  router.handle('breakpoints:replaceAll', (_from, snapshot) => {
    const result = breakpoints.replaceAll(snapshot)
    service.updateBreakpoints().catch(reportUnexpected)
    return result
  })

  const events = createEventBatcher((event) => router.broadcast('debug:event', event))
  const service = createDebugSessionService({
    log,
    operations,
    logLine,
    storedBreakpoints: () => breakpoints.snapshot().files,
    onEvent: events.push,
    onState(state) {
      events.flush()
      router.broadcast('debug:state', state)
      updateDebugMenuState(state)
    },
  })
  router.handle('debug:start', (_from, spec, launches) =>
    service.start(resolveAdapterSpec(spec, process.env), launches === true),
  )
  router.handle('debug:request', (_from, command, args) => service.request(command, args))
  router.handle('debug:stop', () => service.stop())
  router.handle('debug:state', () => ({ ok: true, state: service.state() }))
  shell.onWillQuit(service.shutDown)
}
