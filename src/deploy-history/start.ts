/*
 * Registers the DEPLOYS tab, whose view is loaded by a dynamic import instead of with this module.
 */
import { lazyView } from '../layout/view'
import type { Workbench } from '../workbench/workbench'

export function startDeployHistory({ layout }: Workbench): void {
  const view = lazyView(async () => (await import('./deploy-history-view')).createDeployHistoryView())
  layout.registerPanelTab('deploys', 'DEPLOYS', view)
}
