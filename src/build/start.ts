import { reportUnexpected } from '@tarn-forge/common/report-unexpected'
import { dispatch, onPageEvent } from '../dom/page-events'
import type { Workbench } from '../workbench/workbench'

export function startBuild({ buildDrawer, editorGroups }: Workbench): void {
  onPageEvent('xpp:build-model', () => void chooseAndBuild().catch(reportUnexpected))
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

  async function chooseAndBuild() {
    const { openBuildModelsDialog } = await import('./build-models-dialog')
    await openBuildModelsDialog((request) => void buildDrawer.runBuild(request).catch(reportUnexpected))
  }
}
