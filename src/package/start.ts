/*
 * Opens the package dialog on a page event, which the host's menu command also dispatches, and
 * copies the host's progress messages to the build drawer. The dialog's module is loaded only when
 * first needed.
 */
import { reportUnexpected } from '@tarn-forge/common/report-unexpected'
import { bridge } from '../bridge'
import { claimForDialog } from '../dom/focus-claim'
import { dispatch, onPageEvent } from '../dom/page-events'
import type { Workbench } from '../workbench/workbench'

export function startPackage({ buildDrawer }: Workbench): void {
  bridge.pkg.onMenuPackage(() => dispatch('xpp:create-package'))
  bridge.pkg.onProgress((message) => buildDrawer.appendBuildOutput(`  ${message}`))
  onPageEvent('xpp:create-package', () => {
    claimForDialog(async () => (await import('./package-dialog')).createPackageDialog(buildDrawer)).catch(
      reportUnexpected,
    )
  })
}
