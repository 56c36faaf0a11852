// The view keeps no project data: every "projects:changed" makes it read the whole state again, and its trees update
// only the rows that differ.
import { reportUnexpected } from '@tarn-forge/common/report-unexpected'
import { activities } from '../activity-bar/activities'
import { bridge } from '../bridge'
import { dispatch, onPageEvent } from '../dom/page-events'
import { reportOpenFailure } from '../toast/report-open-failure'
import { showToast } from '../toast/toast'
import type { Workbench } from '../workbench/workbench'
import { openNewProjectDialog } from './new-project-dialog'
import { guardedBridgeCall, runProjectBuild } from './project-requests'
import { createProjectsView } from './projects-view'

export function startProjects({ sideBar, layout, menus, opener, saving }: Workbench): void {
  const view = createProjectsView({
    openSource: (path, takesFocus) => reportOpenFailure(path, opener.openSource(path, takesFocus)),
    openToSide: (path) => reportOpenFailure(path, opener.openToSide(path)),
    openWorkspaceFile: (path, takesFocus) =>
      reportOpenFailure(path, opener.openWorkspaceFile(path, takesFocus)),
    revealInAotExplorer(element) {
      sideBar.showView(activities.explorer.id)
      dispatch('xpp:aot-reveal-element', element)
    },
    showChatPanel: () => layout.showPanelTab('chat'),
    showSourceControl: () => sideBar.showView(activities.sourceControl.id),
  })
  sideBar.addView(activities.projects, view)
  saving.addUnsavedWork(view.unsavedWork)

  menus.handle('menu:run-build-project', () => dispatch('xpp:build-project'))
  onPageEvent('xpp:build-project', () => void runProjectBuild())
  /** Created in this window, and without a project until now. */
  let newModel: string | undefined
  onPageEvent('xpp:model-created', (detail) => {
    newModel = detail?.model
  })
  const createProject = unlessStaying(() =>
    openNewProjectDialog(newModel, () => {
      newModel = undefined
    }),
  )
  const openProject = unlessStaying(openProjectWithDialog)
  onPageEvent('xpp:project-new', createProject)
  onPageEvent('xpp:project-open', openProject)
  bridge.projects.onMenuNewProject(createProject)
  bridge.projects.onMenuOpenProject(openProject)

  /** The project that is opened or created replaces the active one. */
  function unlessStaying(open: () => unknown) {
    const openIfAllowed = async () => {
      if (await view.mayLeaveProject()) await open()
    }
    // Without a question, the next key is already meant for the dialog.
    return () => (view.unsavedWork().length > 0 ? void openIfAllowed().catch(reportUnexpected) : void open())
  }
}

async function openProjectWithDialog() {
  const result = await guardedBridgeCall(bridge.projects.openFile(), 'could not open the project')
  if (result?.ok) showToast(`project opened${result.adopted ? ' — its folder is now the workspace' : ''}`)
  else if (result && !result.canceled) showToast(result.reason, 'error')
}
