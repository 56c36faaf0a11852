import { STEP_ROWS } from '@tarn-forge/common/menus'
import { reportUnexpected } from '@tarn-forge/common/report-unexpected'
import { bridge } from '../bridge'
import type { Menus } from './menus'

/** Enables the Run menu's rows according to the build and debug state, and handles Restart Build. */
export function installRunMenu(menus: Menus): void {
  let building = false
  let lastModule: string | undefined

  bridge.build.onState((state) => {
    building = state.building
    lastModule = state.module ?? state.lastResult?.module ?? lastModule
    updateTitleBarRunMenu(menus, { building, canRestart: lastModule !== undefined })
  })
  bridge.debug.onState((state) => updateTitleBarDebugMenu(menus, state))
  menus.handle('menu:run-restart-build', () => {
    if (lastModule !== undefined && !building) bridge.build.start(lastModule).catch(reportUnexpected)
  })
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
