import { reportUnexpected } from '@tarn-forge/common/report-unexpected'
import { startDeploy } from '../deploy/start'
import { dispatch, onPageEvent } from '../dom/page-events'
import { initPackageUi } from '../package/start'
import type { Workbench } from '../workbench/workbench'
import { createBuildDrawer } from './build-drawer'
import { openDynamicsUri } from './dynamics-uri'

export function startBuild(workbench: Workbench): void {
  const drawer = createBuildDrawer(workbench.layout, ({ file = '', line, column }) => {
    openDynamicsUri(workbench, file, line, column).catch(reportUnexpected)
  })
  onPageEvent('xpp:build-model', () => void chooseAndBuild().catch(reportUnexpected))
  registerBuildActions(workbench)
  initPackageUi(workbench, drawer)
  startDeploy(workbench, drawer)

  async function chooseAndBuild() {
    const { openBuildModelsDialog } = await import('./build-models-dialog')
    await openBuildModelsDialog((request) => void drawer.runBuild(request).catch(reportUnexpected))
  }
}

function registerBuildActions({ editorGroups }: Workbench) {
  editorGroups.addEditorAction({
    id: 'xpp.buildModel',
    label: 'X++: Build Model…',
    run: () => dispatch('xpp:build-model'),
  })
  editorGroups.addEditorAction({
    id: 'xpp.buildProject',
    label: 'X++: Build Project',
    run: () => dispatch('xpp:build-project'),
  })
}
