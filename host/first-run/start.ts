/*
 * Registers the handlers for the tour flag, then starts the setup evaluation without waiting for
 * it. The snapshot reaches the pages as a single push when all steps are evaluated.
 */
import { messageOf } from '@tarn-forge/common/ipc-result'
import type { HostContext } from '../host-context'
import { runDeferredSetup } from './deferred-setup'
import { markTourDone, readTourStatus } from './setup-state'
import type { SetupProbes } from './setup-steps'

/** Serves the tour flag and checks the setup in the background. The outcome goes to the "setup" log channel. */
export function startFirstRunService(
  {
    router,
    settings,
    openContext,
    status,
  }: Pick<HostContext, 'router' | 'settings' | 'openContext' | 'status'>,
  probes: SetupProbes,
): void {
  const log = (line: string) => status.logLine('setup', line)

  router.handle('firstRun:tourStatus', () => readTourStatus(settings.load()))
  router.handle('firstRun:markTourDone', () => {
    try {
      settings.update(markTourDone)
    } catch (error) {
      console.log(`[setup] could not persist the tour flag (${messageOf(error)}) — continuing in-memory`)
    }
    return { ok: true }
  })

  // The profile is looked up at each call, so a step sees the environment that is open at that
  // moment. A failure to load the settings also ends in the second callback, since the function is
  // async.
  runDeferredSetup(
    { ...probes, activeProfile: () => openContext.current().environment },
    { settings, log },
  ).then(
    (snapshot) => router.broadcast('setup:state', snapshot),
    (error: unknown) =>
      log(`deferred setup evaluation failed (${messageOf(error)}) — continuing with an empty state`),
  )
}
