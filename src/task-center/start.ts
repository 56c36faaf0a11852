import { reportUnexpected } from '@tarn-forge/common/report-unexpected'
import { bridge } from '../bridge'
import { setToastHook } from '../toast/toast'
import type { Workbench } from '../workbench/workbench'
import { createTaskCenterView } from './task-center-view'
import { createTaskStore } from './task-store'

/** Adds the status bar's bell, which lists the host's operations and this window's toasts. */
export function startTaskCenter({ statusBar }: Pick<Workbench, 'statusBar'>): void {
  const store = createTaskStore()
  // The result is ignored: the host pushes the operation's new state.
  const cancel = (opId: string) => void bridge.lro.cancel(opId).catch(reportUnexpected)
  statusBar.addSegment('task-center', createTaskCenterView(store, cancel))
  setToastHook(store.recordToast)
  bridge.lro.onChanged(store.applyChange)
  bridge.lro.list().then(store.applySnapshot).catch(reportUnexpected)
}
