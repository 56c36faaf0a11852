import { reportUnexpected } from '@tarn-forge/common/report-unexpected'
import { bridge } from '../bridge'
import type { BuildDrawer } from '../build/build-drawer'
import { dispatch, onPageEvent } from '../dom/page-events'
import type { Workbench } from '../workbench/workbench'

export function initPackageUi({ editorGroups }: Workbench, drawer: BuildDrawer): void {
  const requestDialog = () => dispatch('xpp:create-package')
  editorGroups.addEditorAction({
    id: 'xpp.createPackage',
    label: 'X++: Create Deployable Package…',
    run: requestDialog,
  })
  bridge.pkg.onMenuPackage(requestDialog)
  bridge.pkg.onProgress((message) => drawer.appendBuildOutput(`  ${message}`))
  onPageEvent('xpp:create-package', () => {
    import('./package-dialog')
      .then(({ createPackageDialog }) => createPackageDialog(drawer))
      .catch(reportUnexpected)
  })
}
