import { reportUnexpected } from '@tarn-forge/common/report-unexpected'
import { bridge } from '../bridge'
import type { TitleBar } from '../title-bar/title-bar'

/** What the build and the debugger allow at this moment. */
export interface Runs {
  isBuilding(): boolean
  /** Some build has named its model, and none runs. */
  canRestart(): boolean
  isPaused(): boolean
  /** Builds the last model again. */
  restartBuild(): void
}

/** Follows the build and the debugger, and keeps the Run rows of the title bar in step. */
export function followRuns(titleBar: TitleBar): Runs {
  let building = false
  let lastModule: string | undefined
  let isPaused = false

  bridge.debug.onState((state) => {
    isPaused = state.phase === 'paused'
    titleBar.updateTitleBarDebugMenu(state)
  })
  bridge.build.onState((state) => {
    building = state.building
    lastModule = state.module ?? state.lastResult?.module ?? lastModule
    titleBar.updateTitleBarRunMenu({ building, canRestart: lastModule !== undefined })
  })
  return {
    isBuilding: () => building,
    canRestart: () => !building && lastModule !== undefined,
    isPaused: () => isPaused,
    restartBuild() {
      if (lastModule !== undefined && !building) bridge.build.start(lastModule).catch(reportUnexpected)
    },
  }
}
