import { reportUnexpected } from '@tarn-forge/common/report-unexpected'
import { activities } from '../activity-bar/activities'
import { bridge } from '../bridge'
import { lazyView } from '../layout/view'
import { createLogView } from '../widgets/log-view'
import { followState } from '../workbench/follow-state'
import type { Workbench } from '../workbench/workbench'
import { appendFailures } from './failures'

/** Connects the Testing view, and ends the output of each run with the reasons of its failures. */
export function startXppTests({ sideBar, opener }: Workbench): void {
  // The log exists before the view, because a code lens or another window can start a run before it is opened.
  const output = createLogView('Run output')
  bridge.tests.onOutput(({ text }) => output.append(text))
  let wasRunning = false
  followState(bridge.tests.state, bridge.tests.onState, ({ running, results }) => {
    if (wasRunning && !running) appendFailures(output, results, opener).catch(reportUnexpected)
    wasRunning = running
  }).catch(reportUnexpected)
  const view = lazyView(async () => (await import('./test-explorer')).createTestExplorer(opener, output))
  sideBar.addView(activities.testing, view)
}
