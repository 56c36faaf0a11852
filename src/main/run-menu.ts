import { reportUnexpected } from '@tarn-forge/common/report-unexpected'
import { bridge } from '../bridge'
import type { TitleBar } from '../title-bar/title-bar'

/** Keeps the Run rows of the title bar in step with build and debugger, and answers what "Restart Build" does. */
export function followRuns(titleBar: TitleBar): { restartBuild: () => void } {
  let building = false
  let lastModule: string | undefined

  bridge.debug.onState(titleBar.updateTitleBarDebugMenu)
  bridge.build.onState((state) => {
    building = state.building
    lastModule = state.module ?? state.lastResult?.module ?? lastModule
    titleBar.updateTitleBarRunMenu({ building, canRestart: lastModule !== undefined })
  })
  return {
    restartBuild() {
      if (lastModule !== undefined && !building) bridge.build.start(lastModule).catch(reportUnexpected)
    },
  }
}
