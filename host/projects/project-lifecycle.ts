// Activating, opening and deleting projects.
import { basename, dirname, resolve } from 'node:path'
import { type IpcResult, messageOf, refuse, refuseOnError } from '@tarn-forge/common/ipc-result'
import { sameName } from '@tarn-forge/common/model-rules'
import { removePath } from '@tarn-forge/common/remove-path'
import { isInside } from '../disk/inside'
import type { Declined, ProjectOpenResult } from './channels'
import type { ProjectServiceDeps } from './project-deps'
import {
  findProjectFile,
  isFile,
  isProjectFile,
  NO_WORKSPACE,
  projectNameOfFile,
  relativeProjectPath,
} from './project-paths'

/**
 * Shared by the flows that ask the user. The `canceled` flag sets the user's own refusal apart
 * from a failure.
 */
const DECLINED: Declined = { ok: false, reason: 'canceled', canceled: true }

/** Null or "" closes the active project. */
export function setActive(deps: ProjectServiceDeps, relPath: string | null): Promise<IpcResult> {
  return refuseOnError(() => {
    const root = deps.workspaceRoot()
    // This comes before the workspace check, so a project can be closed even when no workspace is
    // open.
    if (!relPath) {
      deps.setActiveProjectSetting(root, null)
      deps.changed('close')
      return { ok: true }
    }
    if (root === null) return refuse(NO_WORKSPACE)
    const path = findProjectFile(root, relPath)
    if (!path) return refuse(`project file not found in the workspace: ${relPath}`)
    activate(deps, root, path)
    return { ok: true }
  })
}

/** Activates the project. If it is outside the workspace, asks whether its folder should become the workspace. */
export function openProjectFile(deps: ProjectServiceDeps, chosenPath: string): Promise<ProjectOpenResult> {
  return refuseOnError<ProjectOpenResult>(async () => {
    // The suffix is tested before `resolve`, which would turn a blank path into the current
    // folder.
    if (!isProjectFile(chosenPath.trim())) return refuse('pick a .rnrproj project file')
    const path = resolve(chosenPath.trim())
    if (!isFile(path)) return refuse(`project file not found: ${path}`)
    const root = deps.workspaceRoot()
    // With no workspace open there is nothing to be inside of, so the project goes through the
    // adoption question below.
    if (root !== null && isInside(root, path)) {
      activate(deps, root, path)
      return { ok: true, adopted: false }
    }

    const folder = dirname(path)
    const agreed = await deps.confirmAdopt(
      `Open "${basename(folder)}" as the workspace?`,
      `${path} lives outside the current workspace — its folder becomes the workspace root.`,
    )
    if (!agreed) return DECLINED
    // The workspace must be switched before the project is activated, because the setting is
    // ignored when it is written for a folder that isn't the open one. For
    // `/src/Demo/Demo.rnrproj` the new root is `/src/Demo` and the stored path is just
    // `Demo.rnrproj`.
    const adoption = deps.adoptWorkspace(folder)
    if (!adoption.ok) return refuse(`could not switch the workspace: ${adoption.error || 'unknown error'}`)
    activate(deps, folder, path)
    return { ok: true, adopted: true }
  })
}

/** Deletes only the project file: its folder and the elements are kept. */
export function deleteProject(deps: ProjectServiceDeps, requested: string): Promise<IpcResult | Declined> {
  return refuseOnError<IpcResult | Declined>(async () => {
    const root = deps.workspaceRoot()
    if (root === null) return refuse(NO_WORKSPACE)
    const path = findProjectFile(root, requested)
    // `findProjectFile` accepts any existing file in the workspace, so the suffix test is what
    // keeps a request for some other file from deleting it.
    if (!path || !isProjectFile(path)) return refuse(`project file not found: ${requested}`)
    // The request can be spelled differently from the setting, for example `./Apps/Demo.rnrproj`
    // for `Apps/Demo.rnrproj`. This form matches the one that `activate` stores, so the comparison
    // after the deletion works.
    const relPath = relativeProjectPath(root, path)
    const agreed = await deps.confirmDelete(
      `Delete project "${projectNameOfFile(path)}"?`,
      `${relPath} will be moved to the Recycle Bin. ` +
        "The project's elements are references only — no element XML is touched.",
    )
    // Removal starts only after the first agreement. Declining the second question, about
    // permanent deletion, ends here too, before anything is reported or the setting is touched.
    if (!agreed || !(await removeProjectFile(deps, path))) return DECLINED

    deps.reportFileChanges({ removed: [path] })
    // The setting is read only now, since another project may have been activated while the
    // dialogs were open. Passing the `root` from the start leaves a workspace opened meanwhile
    // alone.
    if (sameName(deps.getActiveProjectSetting() ?? '', relPath)) deps.setActiveProjectSetting(root, null)
    deps.changed('delete')
    return { ok: true }
  })
}

/**
 * The setting is written before the event goes out, so that a window which reacts by asking for
 * the state gets the new project.
 */
function activate(deps: ProjectServiceDeps, root: string, path: string) {
  deps.setActiveProjectSetting(root, relativeProjectPath(root, path))
  deps.changed('activate')
}

/** Returns false if the user keeps the file. */
async function removeProjectFile(deps: ProjectServiceDeps, path: string): Promise<boolean> {
  try {
    await deps.moveToRecycleBin(path)
  } catch (error) {
    // The error text is shown so that the user can judge why recycling failed before agreeing to a
    // deletion that can't be undone.
    const agreed = await deps.confirmDelete(
      `The Recycle Bin is unavailable. Delete "${projectNameOfFile(path)}" permanently?`,
      `${messageOf(error)}\n${path}`,
    )
    if (!agreed) return false
    // A failure here isn't caught: it rejects up to `refuseOnError` in `deleteProject`, so no
    // removal is reported.
    await deps.changeFiles(() => removePath(path))
  }
  return true
}
