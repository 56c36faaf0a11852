/*
 * Turns debug and build states into enabled flags on the Run menu's rows through
 * `Menus.setEnabled`, which throws for a channel that no menu row has. The debug state is followed
 * here, while the build state is passed in by the caller.
 */
import { STEP_ROWS } from '@tarn-forge/common/menus'
import { reportUnexpected } from '@tarn-forge/common/report-unexpected'
import { bridge } from '../bridge'
import { followState } from '../workbench/follow-state'
import type { Menus } from './menus'

/** Enables the Run menu's debug rows according to the debug state. */
export function installRunMenu(menus: Menus): void {
  // Unwraps the reply, so that the first state has the same shape as the pushed ones.
  const readDebugState = async () => (await bridge.debug.state()).state
  followState(readDebugState, bridge.debug.onState, (state) => updateTitleBarDebugMenu(menus, state)).catch(
    reportUnexpected,
  )
}

export function updateTitleBarRunMenu(
  menus: Menus,
  { building, canRestart }: { building: boolean; canRestart: boolean },
): void {
  menus.setEnabled('menu:run-cancel-build', building)
  menus.setEnabled('menu:run-restart-build', canRestart && !building)
}

function updateTitleBarDebugMenu(menus: Menus, { phase }: { phase: string }) {
  for (const id of STEP_ROWS) menus.setEnabled(`menu:${id}`, phase === 'paused')
  // While the phase is "running", neither starting nor stepping is enabled.
  menus.setEnabled('menu:debug-start', phase === 'idle' || phase === 'terminated')
}
