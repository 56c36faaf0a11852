import { reportUnexpected } from '@tarn-forge/common/report-unexpected'
import type { ContextBridge } from '../../host/bridge/channels'
import type { ActiveProjectDetail } from '../../host/projects/channels'
import { dispatch } from '../dom/page-events'
import type { MenuRow } from '../widgets/context-menu'
import { confirmAction, promptText, SEPARATOR } from './overlays'
import { reportProjectResult } from './project-requests'

const PROJECT_NEW_OBJECT_KINDS = [
  { kind: 'classExtension', label: 'Class Extension' },
  { kind: 'tableExtension', label: 'Table Extension' },
  { kind: 'cocWrapper', label: 'CoC Method Wrapper' },
  { kind: 'eventHandler', label: 'Event Handler' },
]

/** The rows that put new or existing elements into a folder, or without one into the project root. */
export function addElementRows(project: ActiveProjectDetail, folder?: string): MenuRow[] {
  const prefill = { model: project.model, ...(folder && { folder }) }
  return [
    ...PROJECT_NEW_OBJECT_KINDS.map(({ kind, label }) => ({
      label: `New ${label}…`,
      run: () => dispatch('xpp:new-object', { kind, prefill }),
    })),
    {
      label: 'Add Existing Element…',
      run: () =>
        import('./add-existing-dialog')
          .then(({ openAddExistingDialog }) => openAddExistingDialog(project, folder))
          .catch(reportUnexpected),
    },
  ]
}

/** `moveFolder` renames the folder, or deletes it when the new name is "". */
export function folderMenuRows(
  project: ActiveProjectDetail,
  folder: string,
  context: ContextBridge,
  moveFolder = (newName: string) => moveProjectFolder(context, project, folder, newName),
): MenuRow[] {
  return [
    ...addElementRows(project, folder),
    SEPARATOR,
    { label: 'Rename Folder…', run: renameFolder },
    { label: 'Delete Folder', run: deleteFolder },
  ]

  async function renameFolder() {
    const newName = await promptText(`Rename folder "${folder}"`, 'New folder name', folder)
    if (newName && newName !== folder) moveFolder(newName)
  }

  async function deleteFolder() {
    const detail =
      'Its element references move to the project root — references are never removed by a folder delete.'
    if (await confirmAction(`Delete folder "${folder}"?`, detail, 'Delete Folder')) moveFolder('')
  }
}

function moveProjectFolder(
  { projects }: ContextBridge,
  { relPath }: ActiveProjectDetail,
  folder: string,
  newName: string,
) {
  void reportProjectResult(
    projects.renameFolder(relPath, folder, newName),
    newName ? `folder renamed to ${newName}` : 'folder deleted — elements moved to the project root',
  )
}
