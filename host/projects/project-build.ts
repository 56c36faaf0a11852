import { dirname } from 'node:path'
import { type IpcResult, refuse } from '@tarn-forge/common/ipc-result'
import { sameName } from '@tarn-forge/common/model-rules'
import type { ModelFolderEntry } from '../aot/channels'
import { listModelFolders } from '../aot/roots'
import type { HostBuildRequest } from '../build/build-service'
import type { BuildState } from '../build/channels'
import { findModelOwner } from '../environment/folder-owners'
import type { HostContext } from '../host-context'
import { readModel } from '../models/descriptors'
import type { ActiveProjectContext } from './channels'
import type { FindOtherModelCopy } from './model-copies'
import { readProject } from './read-project'
import type { ProjectData } from './rnrproj'

type BuiltProject = Pick<ActiveProjectContext, 'name' | 'absPath' | 'model'>

interface Dependencies {
  /** Returns the active project. */
  getContext(): Promise<BuiltProject | null>
  /** Resolves when the run has ended, or at once if it is refused. */
  runBuild(request: HostBuildRequest): Promise<Pick<BuildState, 'refused'>>
}

export function startProjectBuildService(
  {
    router,
    settings,
    status,
    runTextTask,
  }: Pick<HostContext, 'router' | 'settings' | 'status' | 'runTextTask'>,
  {
    getAotRoot,
    findOtherModelCopy,
    ...deps
  }: Dependencies & { getAotRoot(): string; findOtherModelCopy: FindOtherModelCopy },
): void {
  const listPackages = () => listModelFolders(getAotRoot(), (line) => status.logLine('compile', line))
  const findPackage = async (model: string) => (await readModel(getAotRoot(), model))?.packageFolder
  async function findOtherEnvironment({ absPath, model }: BuiltProject) {
    const copy = await findOtherModelCopy(absPath, model)
    return copy ? (await findModelOwner(settings.load(), copy.own))?.name : undefined
  }
  const readData = async (path: string) => (await readProject(dirname(path), path, runTextTask))?.data
  router.handle('projects:build', () =>
    handleProjectBuild({ ...deps, findOtherEnvironment, findPackage, listPackages, readData }),
  )
}

/** Builds the active project. A build that ran is `ok` whatever its outcome, which the build service reports. */
export async function handleProjectBuild(
  deps: Dependencies & {
    /** Returns the name of the environment that the project belongs to, unless that is the open one. */
    findOtherEnvironment(project: BuiltProject): Promise<string | undefined>
    /** Returns the package whose descriptors name the model. */
    findPackage(model: string): Promise<string | undefined>
    listPackages(): Promise<ModelFolderEntry[]>
    /** Returns undefined if the file can't be read. */
    readData(path: string): Promise<Pick<ProjectData, 'syncDbOnBuild' | 'elements'> | undefined>
  },
): Promise<IpcResult> {
  const project = await deps.getContext()
  if (!project)
    return refuse('no active project — create or select one in the Projects view, then Build Project')
  const { name, absPath, model } = project
  if (!model.trim())
    return refuse(`project "${name}" has no XppModel property — set the project's model before building`)

  // The open environment can have a model of the same name.
  const environment = await deps.findOtherEnvironment(project)
  if (environment)
    return refuse(
      `project "${name}" belongs to "${environment}" — select that environment in the status bar, then build`,
    )

  const packageName =
    (await deps.findPackage(model.trim())) ?? packageOfFolder(await deps.listPackages(), model.trim())
  const { refused } = await deps.runBuild({
    modules: [packageName ?? model],
    async readProject() {
      const data = await deps.readData(absPath)
      if (!data)
        return refuse(`project "${name}" was renamed or deleted, or its file can't be read: ${absPath}`)
      return {
        ok: true,
        options: data.syncDbOnBuild ? { syncDatabase: true } : {},
        elements: { projectName: name, refs: data.elements },
      }
    },
  })
  return refused
    ? refuse('a build is already running — wait for it or cancel it first (Run → Cancel Build)')
    : { ok: true }
}

/** Some packages have model folders without a descriptor. */
function packageOfFolder(packages: ModelFolderEntry[], model: string): string | undefined {
  const found =
    packages.find(({ name }) => sameName(name, model)) ??
    packages.find(({ modules }) => modules.some((folder) => sameName(folder, model)))
  return found?.name
}
