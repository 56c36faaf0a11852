import { activities } from '../activity-bar/activities'
import { fileUriToPath } from '../editor/file-uri'
import type { Workbench } from '../workbench/workbench'
import { createGitPanel } from './git-panel'
import { createGitRemotePanel } from './git-remote-panel'

export function startSourceControl({ sideBar, documents }: Workbench): void {
  const unsavedFiles = () => documents.dirtyModels().flatMap(({ uri }) => fileUriToPath(uri.toString()) ?? [])
  const panel = createGitPanel(createGitRemotePanel(), unsavedFiles)
  sideBar.addSection(activities.sourceControl, activities.explorer.id, panel)
}
