/*
 * Assembles what the windows show about a workspace's projects and gives other code the active
 * project. Access comes at three costs: `getActiveProjectFile` only checks that the file exists,
 * `getActiveProjectContext` also parses it, and `getState` scans the workspace and resolves the
 * active project's elements against the index. Nothing is cached here, so each call starts from
 * the current workspace folder and the stored setting.
 */
import { realpath } from 'node:fs/promises'
import { join } from 'node:path'
import { sameName } from '@tarn-forge/common/model-rules'
import { buildProjectTree } from '@tarn-forge/common/project-rules'
import type {
  ActiveProjectContext,
  ActiveProjectDetail,
  ProjectElementNode,
  ProjectSummary,
  ProjectsState,
} from './channels'
import type { ProjectServiceDeps } from './project-deps'
import { findProjectModel } from './project-models'
import { findProjectFile, projectNameOfFile, relativeProjectPath, resolveProjectPath } from './project-paths'
import { discoverProjects, type ProjectFile, readProject } from './read-project'

/**
 * Entries must be lower case, because the element's type is lowered before it is looked up here.
 */
const STARTUP_ELIGIBLE_TYPES = ['axform', 'axclass', 'axmenuitemoutput']

export async function getState(deps: ProjectServiceDeps): Promise<ProjectsState> {
  const workspaceRoot = deps.workspaceRoot()
  if (workspaceRoot === null) return { ok: true, workspaceRoot, projects: [], active: null }

  // Read before the first `await`, so that the setting and the workspace folder belong together
  // even if another folder is opened during the scan.
  const stored = deps.getActiveProjectSetting()
  const { projects, isCutOff } = await discoverProjects(workspaceRoot, deps.runTextTask)
  const state: ProjectsState = { ok: true, workspaceRoot, projects: projects.map(summarize), active: null }
  if (isCutOff) state.isCutOff = true
  if (stored === null) return state

  const discovered = projects.find(({ relPath }) => sameName(relPath, stored))
  // A project that was opened explicitly can be deeper than discovery looks.
  const active = discovered ?? (await readStoredProject(deps, workspaceRoot, stored))
  // The setting is kept and its path reported, so the project becomes active again once its file
  // is back.
  if (!active) return { ...state, activeMissing: stored }
  // The list should contain the active project even if the scan missed it. It goes at the end,
  // outside the sorted order.
  if (!discovered) state.projects.push(summarize(active))
  return { ...state, active: await buildActiveModel(deps, active) }
}

export interface ActiveProjectFile {
  absPath: string
  /** Relative to the workspace folder, with "/". */
  relPath: string
  name: string
}

/** Returns null if no project is active or its file doesn't exist. The file isn't read. */
export function getActiveProjectFile(deps: ProjectServiceDeps): ActiveProjectFile | null {
  const root = deps.workspaceRoot()
  // A missing setting becomes "", for which `findProjectFile` returns null.
  const absPath = root && findProjectFile(root, deps.getActiveProjectSetting() ?? '')
  return absPath
    ? { absPath, relPath: relativeProjectPath(root, absPath), name: projectNameOfFile(absPath) }
    : null
}

/** Reads only the project file, so it is cheap enough to call whenever the project is needed. */
export async function getActiveProjectContext(
  deps: ProjectServiceDeps,
): Promise<ActiveProjectContext | null> {
  const root = deps.workspaceRoot()
  const stored = deps.getActiveProjectSetting()
  const project = root !== null && stored !== null && (await readStoredProject(deps, root, stored))
  if (!project) return null
  return { absPath: project.absPath, ...propertiesOf(project), elements: project.data.elements }
}

async function readStoredProject(
  { runTextTask }: ProjectServiceDeps,
  root: string,
  relPath: string,
): Promise<ProjectFile | null> {
  // The stored path is checked again: one with a ".." segment or outside the workspace counts as a
  // missing project.
  const absPath = resolveProjectPath(root, relPath)
  return absPath === null ? null : readProject(root, absPath, runTextTask)
}

async function buildActiveModel(
  deps: ProjectServiceDeps,
  project: ProjectFile,
): Promise<ActiveProjectDetail> {
  const { model, elements } = project.data
  // The three requests don't depend on each other. `rows` has one entry per element in the same
  // order, which lets the nodes below pick theirs by index.
  const [graph, otherModelCopy, rows] = await Promise.all([
    deps.modelGraph(),
    deps.findOtherModelCopy(project.absPath, model),
    deps.lookupElements(elements.map(({ name, axType }) => ({ name, type: axType, model }))),
  ])
  const nodes = elements.map(
    (ref, index): ProjectElementNode => ({
      ...ref,
      filePath: rows[index]?.file_path ?? null,
      startupEligible: STARTUP_ELIGIBLE_TYPES.includes(ref.axType.toLowerCase()),
    }),
  )
  const { root, folders } = buildProjectTree(nodes)
  // A null result marks the model as missing, unless the project names no model at all.
  const found = await findProjectModel(model, graph, deps.aotRoot())
  // While the index is unusable the lookup matches nothing, so `unresolved` equals the number of
  // elements. `indexReady` tells that case from elements that really don't exist.
  return {
    ...propertiesOf(project),
    publisher: found?.publisher ?? null,
    layer: found?.layer ?? null,
    isModelMissing: model !== '' && !found,
    rootElements: root,
    folders,
    unresolved: nodes.filter(({ filePath }) => filePath === null).length,
    indexReady: graph.ready,
    modelFolder: await findModelFolder(deps.aotRoot(), nodes),
    otherModelCopy,
    hasContentReferences: await deps.runTextTask('hasContentReferences', project.text),
  }
}

/**
 * One resolved element is enough, as the lookup was limited to the project's model. The first two
 * segments of its path are taken: `PackA/ModelB/AxClass/Foo.xml` gives `PackA/ModelB` under the
 * root. With no resolved element the folder is unknown and the result is null.
 */
async function findModelFolder(root: string, nodes: ProjectElementNode[]): Promise<string | null> {
  const path = nodes.find(({ filePath }) => filePath !== null)?.filePath
  if (!path) return null
  const folder = join(root, ...path.split('/').slice(0, 2))
  // Follows links to the real folder, and keeps the joined path if that fails.
  return realpath(folder).catch(() => folder)
}

/**
 * Shared by the detail and the context, so that both carry the same properties. Publisher and
 * layer are left out because they need a model lookup.
 */
function propertiesOf({ name, relPath, data }: ProjectFile) {
  const { model, startupObjectType, startupObject, company, partition, syncDbOnBuild } = data
  return { name, relPath, model, startupObjectType, startupObject, company, partition, syncDbOnBuild }
}

function summarize({ name, relPath, data }: ProjectFile): ProjectSummary {
  return { name, relPath, model: data.model, elementCount: data.elements.length }
}
