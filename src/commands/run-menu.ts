import { STEP_ROWS } from '@tarn-forge/common/menus'
import { reportUnexpected } from '@tarn-forge/common/report-unexpected'
import { bridge } from '../bridge'
import { followState } from '../workbench/follow-state'
import type { Menus } from './menus'

/** Enables the Run menu's rows according to the build and debug state. */
export function installRunMenu(menus: Menus): void {
  let canRestart = false

  followState(bridge.build.state, bridge.build.onState, ({ building, module, lastResult }) => {
    canRestart ||= module !== null || lastResult !== null
    updateTitleBarRunMenu(menus, { building, canRestart })
  }).catch(reportUnexpected)
  const readDebugState = async () => (await bridge.debug.state()).state
  followState(readDebugState, bridge.debug.onState, (state) => updateTitleBarDebugMenu(menus, state)).catch(
    reportUnexpected,
  )
}

function updateTitleBarRunMenu(
  menus: Menus,
  { building, canRestart }: { building: boolean; canRestart: boolean },
) {
  menus.setEnabled('menu:run-cancel-build', building)
  menus.setEnabled('menu:run-restart-build', canRestart && !building)
}

function updateTitleBarDebugMenu(menus: Menus, { phase }: { phase: string }) {
  for (const id of STEP_ROWS) menus.setEnabled(`menu:${id}`, phase === 'paused')
}
