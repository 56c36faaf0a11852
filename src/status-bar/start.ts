/*
 * Makes the status bar follow the active editor, both at startup and after each switch, and sends
 * the changed-file count to the side bar's source control badge.
 */
import { activities } from '../activity-bar/activities'
import type { Workbench } from '../workbench/workbench'
import { startSourceControlBadge } from './source-control-badge'

export function startStatusBar({ statusBar, editorGroups, sideBar }: Workbench): void {
  statusBar.trackCursorPosition(editorGroups.activeEditor())
  editorGroups.onDidChangeActiveEditor(statusBar.trackCursorPosition)
  startSourceControlBadge((count) => sideBar.setBadge(activities.sourceControl.id, count))
}
