/*
 * Builds the git panel around the remote panel and registers it with the side bar under the
 * explorer's id. Paths chosen in it are opened as file URIs.
 */
import { activities } from '../activity-bar/activities'
import { pathToFileUri } from '../editor/file-uri'
import type { Workbench } from '../workbench/workbench'
import { createGitPanel } from './git-panel'
import { createGitRemotePanel } from './git-remote-panel'

export function startSourceControl({ sideBar, opener }: Workbench): void {
  const panel = createGitPanel(createGitRemotePanel(), (path, takesFocus) =>
    opener.openLocation(pathToFileUri(path), undefined, undefined, takesFocus),
  )
  sideBar.addSection(activities.sourceControl, activities.explorer.id, panel)
}
