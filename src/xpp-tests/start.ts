import { activities } from '../activity-bar/activities'
import { bridge } from '../bridge'
import { lazyView } from '../layout/view'
import { createLogView } from '../widgets/log-view'
import type { Workbench } from '../workbench/workbench'

export function startXppTests({ sideBar, opener }: Workbench): void {
  // The log exists before the view, because a code lens or another window can start a run before it is opened.
  const output = createLogView('Run output')
  bridge.tests.onOutput(({ text }) => output.append(text))
  const view = lazyView(async () => (await import('./test-explorer')).createTestExplorer(opener, output))
  sideBar.addView(activities.testing, view)
}
