// The host runs the debug adapter: it starts the program, sends the stored breakpoints and tracks the phase, so a
// reloaded page or a second window can join at any time. The pages edit the breakpoints, show the stops and send the
// steps.
import { join } from 'node:path'
import { canonicalUriToFsPath } from '@tarn-forge/common/canonical-file-uri'
import { refuseOnError } from '@tarn-forge/common/ipc-result'
import { reportUnexpected } from '@tarn-forge/common/report-unexpected'
import { type MissingChanges, packageOfPath } from '../build/missing-changes'
import { relativeToMetadataRoot } from '../disk/inside'
import { createForeignFileCheck } from '../environment/folder-owners'
import type { HostContext } from '../host-context'
import { resolveAdapterSpec } from './adapter-spec'
import { type BreakpointStore, createBreakpointStore } from './breakpoint-store'
import type { DebugStateSnapshot } from './channels'
import { createDebugSessionService } from './debug-session-service'
import { createEventBatcher } from './event-batcher'

interface Dependencies {
  updateDebugMenuState(state: DebugStateSnapshot): void
  /** "" while there is no metadata root. */
  getAotRoot(): string
  /** The URIs of the documents that have unsaved changes in any window. */
  unsavedDocuments(): Promise<string[]>
  /** Has every window save its documents. */
  saveDocuments(): Promise<unknown>
  missingChanges: Pick<MissingChanges, 'describeUnbuilt'>
}

/** Starts the breakpoint store, which is returned, and the debug session service. */
export function startDebugService(
  { shell, router, settings, openContext, status, log, operations }: HostContext,
  { updateDebugMenuState, getAotRoot, unsavedDocuments, saveDocuments, missingChanges }: Dependencies,
): Pick<BreakpointStore, 'followRename' | 'problem'> {
  const logLine = (line: string) => status.logLine('debug', line)

  const breakpoints = createBreakpointStore(join(shell.dataFolder, 'breakpoints.json'), logLine)
  router.handle('breakpoints:getAll', () =>
    refuseOnError(() => ({ ok: true as const, snapshot: breakpoints.snapshot() })),
  )
  router.handle('breakpoints:replaceAll', async (_from, snapshot) => {
    const result = await refuseOnError(() => breakpoints.replaceAll(snapshot))
    if (!result.ok) return result
    service.updateBreakpoints().catch(reportUnexpected)
    return result
  })

  const events = createEventBatcher((event) => router.broadcast('debug:event', event))
  const service = createDebugSessionService({
    log,
    operations,
    logLine,
    async followBreakpoints() {
      // Adapters may know elements only by name, and would stop in those of another customer's names. The program stays
      // that of the present environment, whatever the user opens meanwhile.
      const isForeign = await createForeignFileCheck(settings.load(), openContext.current())
      return () =>
        Object.fromEntries(
          Object.entries(breakpoints.snapshot().files).filter(
            ([uri]) => !isForeign(canonicalUriToFsPath(uri) ?? ''),
          ),
        )
    },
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
  router.handle('debug:unsaved', unsavedDocuments)
  router.handle('debug:save', () => saveDocuments().then(() => true))
  router.handle('debug:unbuilt', async () => {
    const paths = Object.keys(breakpoints.snapshot().files).flatMap((uri) => canonicalUriToFsPath(uri) ?? [])
    const relPaths = await Promise.all(paths.map((path) => relativeToMetadataRoot(getAotRoot(), path)))
    const packages = relPaths.flatMap((path) => (path ? packageOfPath(path) : []))
    return missingChanges.describeUnbuilt([...new Set(packages)])
  })
  shell.onWillQuit(service.shutDown)
  return breakpoints
}
