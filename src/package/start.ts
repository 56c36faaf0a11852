import { reportUnexpected } from '@tarn-forge/common/report-unexpected'
import { bridge } from '../bridge'
import { dispatch, onPageEvent } from '../dom/page-events'
import type { Workbench } from '../workbench/workbench'

export function startPackage({ buildDrawer, editorGroups }: Workbench): void {
  const requestDialog = () => dispatch('xpp:create-package')
  editorGroups.addEditorAction({
    id: 'xpp.createPackage',
    label: 'X++: Create Deployable Package…',
    run: requestDialog,
  })
  bridge.pkg.onMenuPackage(requestDialog)
  bridge.pkg.onProgress((message) => buildDrawer.appendBuildOutput(`  ${message}`))
  onPageEvent('xpp:create-package', () => {
    import('./package-dialog')
      .then(({ createPackageDialog }) => createPackageDialog(buildDrawer))
      .catch(reportUnexpected)
  })
}
