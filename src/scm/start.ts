import { activities } from '../activity-bar/activities'
import type { Workbench } from '../workbench/workbench'
import { createGitPanel } from './git-panel'
import { createGitRemotePanel } from './git-remote-panel'

export function startSourceControl({ sideBar, saving }: Workbench): void {
  const panel = createGitPanel(createGitRemotePanel(), saving.unsavedPaths)
  sideBar.addSection(activities.sourceControl, activities.explorer.id, panel)
}
