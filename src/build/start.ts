import { reportUnexpected } from '@tarn-forge/common/report-unexpected'
import { onPageEvent } from '../dom/page-events'
import type { Workbench } from '../workbench/workbench'

export function startBuild({ buildDrawer }: Workbench): void {
  onPageEvent('xpp:build-model', () => void chooseAndBuild().catch(reportUnexpected))

  async function chooseAndBuild() {
    const { openBuildModelsDialog } = await import('./build-models-dialog')
    await openBuildModelsDialog((request) => void buildDrawer.runBuild(request).catch(reportUnexpected))
  }
}
