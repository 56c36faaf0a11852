import { activities } from '../activity-bar/activities'
import type { Workbench } from '../workbench/workbench'
import { createGitPanel } from './git-panel'
import { createGitRemotePanel } from './git-remote-panel'

export function startSourceControl({ sideBar }: Workbench): void {
  sideBar.addSection(activities.sourceControl, activities.explorer.id, createGitPanel(createGitRemotePanel()))
}
