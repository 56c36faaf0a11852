/*
 * Connects deploy and database sync to the page. Menu pushes become page events, whose handlers
 * load the flows on demand and run them under a dialog's focus claim. When a pipeline ends, the
 * build drawer gets any bad outcome, then the operation log.
 */
import { reportUnexpected } from '@tarn-forge/common/report-unexpected'
import { bridge } from '../bridge'
import { claimForDialog } from '../dom/focus-claim'
import { dispatch, onPageEvent } from '../dom/page-events'
import { fileUriToPath } from '../editor/file-uri'
import type { Workbench } from '../workbench/workbench'

const END_STAGES = ['done', 'failed', 'cancelled']

export function startDeploy({ buildDrawer, editorGroups }: Workbench): void {
  type UseFlows = (flows: typeof import('./deploy-flows')) => Promise<void>
  // One catch covers both a failed import and a failed flow.
  const withFlows = (use: UseFlows) => import('./deploy-flows').then(use).catch(reportUnexpected)
  const openDialog = (use: UseFlows) => void claimForDialog(() => withFlows(use))

  const openFile = () => fileUriToPath(editorGroups.activeEditor().getModel()?.uri.toString() ?? '') ?? ''

  // Every window gets this push, whichever one started the deploy.
  bridge.deploy.onState(({ stage, error }) => {
    if (!END_STAGES.includes(stage)) return
    // For example `pipeline failed: timeout`, or just `pipeline cancelled` when there is no error
    // text.
    if (stage !== 'done') buildDrawer.appendBuildOutput(`pipeline ${stage}${error ? `: ${error}` : ''}`)
    void withFlows((flows) => flows.appendUdeOperationLog(buildDrawer))
  })
  bridge.deploy.onMenuSync(() => dispatch('xpp:db-sync'))
  bridge.deploy.onMenuDeploy(() => dispatch('xpp:deploy'))
  onPageEvent('xpp:db-sync', () => openDialog((flows) => flows.runDatabaseSync(buildDrawer, openFile())))
  onPageEvent('xpp:deploy', () => openDialog((flows) => flows.runDeploy(buildDrawer, openFile())))
}
