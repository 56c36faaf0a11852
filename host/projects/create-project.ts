/*
 * Creates project files, either in the open workspace or at a location that the user picks, and
 * proposes such a location. Both ways check the name, the target and the model before they write,
 * so a refusal at that stage leaves the disk as it was. The file is then written inside
 * `changeFiles`, and `activateNew` stores the project as the active one and announces it. The
 * helpers throw for invalid input, and `refuseOnError` around each creation turns that into a
 * refusal, while checks in the creations themselves return one directly.
 */
import { existsSync } from 'node:fs'
import { basename, dirname, join, resolve } from 'node:path'
import { type IpcResult, messageOf, type Refusal, refuse, refuseOnError } from '@tarn-forge/common/ipc-result'
import { sameName } from '@tarn-forge/common/model-rules'
import { validateProjectName } from '@tarn-forge/common/project-rules'
import { isWholePath, needsWholePath, unquoted } from '@tarn-forge/common/typed-path'
import { createFiles } from '../disk/create-files'
import { isInside, relativeToMetadataRoot } from '../disk/inside'
import type { ProjectCreateAtRequest, ProjectCreateAtResult, ProjectCreateRequest } from './channels'
import { documentsFolder } from './documents-folder'
import type { ProjectServiceDeps } from './project-deps'
import { listProjectModels, resolvePublisherLayer } from './project-models'
import { projectNameOfFile, relativeProjectPath, scanProjectFiles } from './project-paths'
import { emptyProjectData, type ProjectData, serializeProject } from './rnrproj'
import { seedProjectFolder } from './seed-project-folder'

/** Writes only the project file, in a new folder of the workspace, and activates it. */
export function createProject(deps: ProjectServiceDeps, request: ProjectCreateRequest): Promise<IpcResult> {
  return refuseOnError(async () => {
    const root = deps.workspaceRoot()
    if (root === null) return refuse('no workspace folder is open (File → Open Folder…)')
    const name = await requireNewName(root, request.name)
    const data = await newProjectData(deps, request.model)
    const path = projectPathIn(root, name)
    // The name check covers the projects that the scan lists. This one covers the exact target,
    // whatever the scan found.
    if (existsSync(path)) return refuse(`${basename(path)} already exists on disk`)

    await deps.changeFiles(() => createFiles([{ path, content: serializeProject(data) }]))
    // `activateNew` returns undefined on success, so a refusal takes precedence over the plain
    // result.
    return activateNew(deps, root, path) ?? { ok: true }
  })
}

/**
 * Returns the workspace folder, or its parent if it is itself the folder of a project. Where `createProjectAt` would
 * refuse that, returns a folder in the user's documents.
 */
export async function proposeLocation({ workspaceRoot, aotRoot }: ProjectServiceDeps): Promise<string> {
  const root = workspaceRoot()
  if (root !== null) {
    // The two are equal only for a file directly in the root: "Fleet.rnrproj" matches, but
    // "Fleet/Fleet.rnrproj" doesn't. A new project would otherwise be proposed inside another
    // project's folder.
    const isProjectFolder = (await scanProjectFiles(root)).files.some(
      (path) => basename(path) === relativeProjectPath(root, path),
    )
    const location = isProjectFolder ? dirname(root) : root
    // "New" is a placeholder, because the user hasn't chosen a name yet. Null means that the path
    // is outside the metadata root.
    if ((await relativeToMetadataRoot(aotRoot(), projectPathIn(location, 'New'))) === null) return location
  }
  return join(await documentsFolder(), 'TarnForgeProjects')
}

/** Creates and activates a seeded project. If its folder is outside the workspace, it becomes the workspace. */
export function createProjectAt(
  deps: ProjectServiceDeps,
  request: ProjectCreateAtRequest,
): Promise<ProjectCreateAtResult> {
  return refuseOnError<ProjectCreateAtResult>(async () => {
    const location = unquoted(request.location).trim()
    if (!location) return refuse('pick a location for the project folder')
    if (!isWholePath(location)) return refuse(needsWholePath(location))
    const name = await requireNewName(deps.workspaceRoot(), request.name)
    // Each project gets a folder of its own: the location "C:\Work" and the name "Fleet" give
    // "C:\Work\Fleet\Fleet.rnrproj", and `folder` is "C:\Work\Fleet".
    const path = projectPathIn(resolve(location), name)
    const folder = dirname(path)
    const aotRoot = deps.aotRoot()
    if ((await relativeToMetadataRoot(aotRoot, folder)) !== null)
      return refuse(
        `the project location is inside the AOT packages root (${aotRoot}) — ` +
          'the indexer and the AOT explorer would crawl it; pick a folder outside it',
      )
    const data = await newProjectData(deps, request.model)
    if (existsSync(path)) return refuse(`${path} already exists — pick another name or location`)

    // The project file and the seeded files are written as one change. The seed gets `data.model`,
    // which has the spelling of the model list, not that of the request.
    await deps.changeFiles(async () => {
      await createFiles([{ path, content: serializeProject(data) }])
      await seedProjectFolder(folder, { name, model: data.model, seedAi: request.seedAi })
    })

    // Read again after the writes, because the workspace may have changed during the awaits above.
    const root = deps.workspaceRoot()
    // With the workspace "C:\Work", the folder "C:\Work\Fleet" is inside and nothing is switched.
    // With no workspace, or one elsewhere, the new folder is adopted.
    const adopted = root === null || !isInside(root, folder, true)
    if (adopted) {
      const adoption = deps.adoptWorkspace(folder)
      // The files stay on disk in this case, so the message names the path for the user to open by
      // hand.
      if (!adoption.ok)
        return refuse(
          `the project was created on disk (${path}) but the workspace could not be switched to its folder: ` +
            (adoption.error || 'unknown error'),
        )
    }
    // The stored path depends on the root: "Fleet.rnrproj" after an adoption,
    // "Fleet/Fleet.rnrproj" in a workspace that stays open.
    return activateNew(deps, adopted ? folder : root, path) ?? { ok: true, path, adopted }
  })
}

/** Returns a refusal if the project exists now but can't be activated, as with a full data folder. */
function activateNew(deps: ProjectServiceDeps, root: string, path: string): Refusal | undefined {
  try {
    deps.setActiveProjectSetting(root, relativeProjectPath(root, path))
  } catch (error) {
    const reason = `the settings can't be saved (${messageOf(error)})`
    return refuse(`the project was created on disk (${path}) but could not be opened, because ${reason}`)
  } finally {
    // Announced even if the setting wasn't saved, because the project exists on disk and lists of
    // projects must show it.
    deps.changed('create')
  }
  return undefined
}

function projectPathIn(location: string, name: string): string {
  return join(location, name, `${name}.rnrproj`)
}

/** Returns the trimmed name. Throws if it is invalid or a project of the workspace has it. */
async function requireNewName(root: string | null, name: string): Promise<string> {
  // Without a workspace there are no other projects to collide with, so only the rules for the
  // name itself apply.
  const files = root === null ? [] : (await scanProjectFiles(root)).files
  const problem = validateProjectName(name, files.map(projectNameOfFile))
  if (problem) throw new Error(problem)
  return name.trim()
}

/** Throws if there is no such model. */
async function newProjectData(deps: ProjectServiceDeps, requestedModel: string): Promise<ProjectData> {
  const wanted = requestedModel.trim()
  if (!wanted) throw new Error('a project must belong to a D365 model — pick one')
  const graph = await deps.modelGraph()
  const list = await listProjectModels(graph, deps.aotRoot())
  if (!list.ok) throw new Error(list.reason)
  // The result keeps the list's spelling, so the project file names the model as it is installed,
  // not as it was typed.
  const model = list.models.find((name) => sameName(name, wanted))
  if (!model) throw new Error(`model "${wanted}" was not found (${list.source} scan)`)
  // The order matters: the model, the publisher and the layer replace the defaults of an empty
  // project.
  return { ...emptyProjectData(), model, ...(await resolvePublisherLayer(model, graph, deps.aotRoot())) }
}
