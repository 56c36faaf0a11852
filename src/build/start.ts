/*
 * Routes the host's build command and two menu commands to one page event, which opens the build
 * dialog under a focus claim and hands the resulting request to the build drawer. The folder of a
 * newly created package is passed to the dialog as well.
 */
import { reportUnexpected } from '@tarn-forge/common/report-unexpected'
import { bridge } from '../bridge'
import { claimForDialog } from '../dom/focus-claim'
import { dispatch, onPageEvent } from '../dom/page-events'
import type { Workbench } from '../workbench/workbench'

export function startBuild({ buildDrawer, menus }: Workbench): void {
  bridge.build.onMenuBuild(() => dispatch('xpp:build-model'))
  menus.handle('menu:run-start-build', () => dispatch('xpp:build-model'))
  menus.handle('menu:run-build-without-sync', () => dispatch('xpp:build-model'))
  /** The package of a new model, until the next build. */
  let createdPackage: string | undefined
  onPageEvent('xpp:model-created', ({ packageFolder }) => {
    createdPackage = packageFolder
  })
  onPageEvent('xpp:build-model', () => void claimForDialog(chooseAndBuild).catch(reportUnexpected))

  async function chooseAndBuild() {
    const { openBuildModelsDialog } = await import('./build-models-dialog')
    await openBuildModelsDialog((request, context) => {
      // Cleared here and not on opening, so a dialog that is closed without a build keeps the
      // package for next time.
      createdPackage = undefined
      buildDrawer.runBuild(request, context).catch(reportUnexpected)
    }, createdPackage)
  }
}
