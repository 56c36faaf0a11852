import { STEP_ROWS } from '@tarn-forge/common/menus'
import { bridge } from '../bridge'
import type { Menus } from './menus'

/** Enables the Run menu's rows according to the build and debug state. */
export function installRunMenu(menus: Menus): void {
  let canRestart = false

  bridge.build.onState(({ building, module, lastResult }) => {
    canRestart ||= module !== null || lastResult !== null
    updateTitleBarRunMenu(menus, { building, canRestart })
  })
  bridge.debug.onState((state) => updateTitleBarDebugMenu(menus, state))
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
