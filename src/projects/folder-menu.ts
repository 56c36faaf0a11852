/*
 * Supplies the menu rows for a project folder: creating or adding elements in it, and renaming or
 * deleting it. The adding rows also work without a folder, for the project root. Rename and delete
 * both end in a single move operation that takes the new name, and a caller can replace that
 * operation with its own.
 */
import { type IpcResult, messageOf, refuse } from '@tarn-forge/common/ipc-result'
import { reportUnexpected } from '@tarn-forge/common/report-unexpected'
import { SCAFFOLD_TITLES, type ScaffoldKind } from '@tarn-forge/common/scaffold-kinds'
import type { ContextBridge } from '../../host/bridge/channels'
import type { ActiveProjectDetail } from '../../host/projects/channels'
import { dispatch } from '../dom/page-events'
import { showToast } from '../toast/toast'
import type { MenuRow } from '../widgets/context-menu'
import { confirmAction, promptText, SEPARATOR } from './overlays'

/**
 * The order here is the order of the rows in the menu.
 */
const PROJECT_NEW_OBJECT_KINDS: ScaffoldKind[] = [
  'classExtension',
  'tableExtension',
  'cocWrapper',
  'eventHandler',
]

/** The rows that put new or existing elements into a folder, or without one into the project root. */
export function addElementRows(project: ActiveProjectDetail, folder?: string): MenuRow[] {
  // The folder key is left out altogether when there is no folder, and is not sent as undefined.
  const prefill = { model: project.model, ...(folder && { folder }) }
  return [
    ...PROJECT_NEW_OBJECT_KINDS.map((kind) => ({
      label: `${SCAFFOLD_TITLES[kind]}…`,
      run: () => dispatch('xpp:new-object', { kind, prefill }),
    })),
    {
      label: 'Add Existing Element…',
      // The dialog's module is loaded on the first click. The final catch covers a failed load as
      // well as an error while opening.
      run: () =>
        import('./add-existing-dialog')
          .then(({ openAddExistingDialog }) => openAddExistingDialog(project, folder))
          .catch(reportUnexpected),
    },
  ]
}

/** `moveFolder` renames the folder, or deletes it when the new name is "", and returns the reason if that fails. */
export function folderMenuRows(
  project: ActiveProjectDetail,
  folder: string,
  context: ContextBridge,
  moveFolder: (newName: string) => Promise<string | undefined> = (newName) =>
    moveProjectFolder(context, project, folder, newName),
): MenuRow[] {
  return [
    ...addElementRows(project, folder),
    SEPARATOR,
    { label: 'Rename Folder…', run: renameFolder },
    { label: 'Delete Folder', run: deleteFolder },
  ]

  async function renameFolder() {
    // An empty name must stop here: passed on to `moveFolder`, it would delete the folder without
    // the confirmation that `deleteFolder` asks for. An unchanged name needs no request either.
    await promptText(`Rename folder "${folder}"`, 'New folder name', folder, undefined, async (newName) =>
      newName && newName !== folder ? moveFolder(newName) : undefined,
    )
  }

  async function deleteFolder() {
    const detail =
      'Its element references move to the project root — references are never removed by a folder delete.'
    if (!(await confirmAction(`Delete folder "${folder}"?`, detail, 'Delete Folder'))) return
    // The empty name selects deletion. Unlike the rename, there is no prompt left to take the
    // reason, so it is shown as a toast.
    const failure = await moveFolder('')
    if (failure) showToast(failure, 'error')
  }
}

async function moveProjectFolder(
  { projects }: ContextBridge,
  { relPath }: ActiveProjectDetail,
  folder: string,
  newName: string,
) {
  // A rejected call becomes a refusal, so callers get a reason back and never an exception from
  // the request.
  const result = await projects
    .renameFolder(relPath, folder, newName)
    .catch((error): IpcResult => refuse(messageOf(error)))
  if (!result.ok) return result.reason
  const text = newName
    ? `folder renamed to ${newName}`
    : 'folder deleted — elements moved to the project root'
  // A warning takes the place of the success text, so the user sees one toast and not two.
  showToast(result.warning ?? text)
  return undefined
}
