// Projects are read from disk for every request. A project file (`.rnrproj`) is never regenerated: `rnrproj/` changes
// only the properties and items that differ in the text as read, and refuses a file that it can't split. The dialogs
// share the rules for names, folders and startup objects with the host through `@tarn-forge/common/project-rules`.
import { extname, resolve } from 'node:path'
import { createEmitter } from '@tarn-forge/common/emitter'
import { type IpcResult, refuse, refuseOnError } from '@tarn-forge/common/ipc-result'
import { shareNextRun } from '@tarn-forge/common/task-queue'
import { fieldsOf, optionalString } from '@tarn-forge/common/type-guards'
import type { AotService } from '../aot/aot-service'
import type { Router } from '../bridge/router'
import { isInside } from '../disk/inside'
import type { FileChanges } from '../explorer/report-file-changes'
import type { HostContext } from '../host-context'
import { textSetting } from '../settings/envelope'
import type { WorkspaceService } from '../workspace/start'
import type {
  ActiveProjectContext,
  ElementAddRequest,
  ElementAddResult,
  ElementToAdd,
  ProjectPropertiesPatch,
} from './channels'
import { createProject, createProjectAt, proposeLocation } from './create-project'
import { createModelCopyFinder, type FindOtherModelCopy } from './model-copies'
import { createProjectAiHandlers } from './project-ai'
import { addElement, addElements, removeElement, renameFolder } from './project-contents'
import type { ProjectServiceDeps } from './project-deps'
import { createProjectDialogs } from './project-dialogs'
import { deleteProject, openProjectFile, setActive } from './project-lifecycle'
import { listProjectModels } from './project-models'
import { isProjectFile } from './project-paths'
import { setProperties } from './project-properties'
import {
  type ActiveProjectFile,
  getActiveProjectContext,
  getActiveProjectFile,
  getState,
} from './project-state'
import { getUiState, setUiState } from './project-ui-state'

type Dependencies = Pick<AotService, 'getAotRoot' | 'aotIndexRequest'> &
  Pick<WorkspaceService, 'getCurrentWorkspace' | 'setWorkspaceFolder'> &
  Pick<ProjectServiceDeps, 'reportFileChanges'>

/**
 * What the rest of the host can call directly. Windows use the router channels instead, and both
 * ways lead to the same operations.
 */
export interface ProjectService {
  /** Null if no project is active or its file can't be read. */
  getActiveProjectContext(): Promise<ActiveProjectContext | null>
  /** Null if no project is active or its file doesn't exist. */
  getActiveProjectFile(): ActiveProjectFile | null
  addElement(request: ElementAddRequest): Promise<ElementAddResult>
  findOtherModelCopy: FindOtherModelCopy
  /** Notifies every window if the changes may concern a project file. */
  followFiles(changes?: FileChanges): void
  /** Called after every "projects:changed" push. Returns an unsubscribe function. */
  onChanged(listener: () => void): () => void
}

/** Serves the projects of the workspace folder. Every response is computed from the disk and the index. */
export function startProjectService(
  host: Pick<
    HostContext,
    'shell' | 'router' | 'settings' | 'openContext' | 'changeFiles' | 'selfTest' | 'runTextTask'
  >,
  { getAotRoot, aotIndexRequest, getCurrentWorkspace, setWorkspaceFolder, reportFileChanges }: Dependencies,
): ProjectService {
  const { shell, router, settings, openContext } = host
  // A function and not a value, because the folder can be switched while the service runs.
  const workspaceRoot = () => getCurrentWorkspace().root
  const dialogs = createProjectDialogs(host, workspaceRoot)
  const changed = createEmitter<[]>()
  // The index service reports its own failures; projects stay usable without it.
  const modelGraph = () => aotIndexRequest('modelGraph').catch(() => ({ ready: false, models: [] }))
  // Passed to the operations, which reach settings, index, dialogs and notifications through it
  // and keep no reference to the host.
  const deps: ProjectServiceDeps = {
    workspaceRoot,
    aotRoot: getAotRoot,
    // A blank setting counts as no project. Any other value is returned untrimmed, as it was
    // stored.
    getActiveProjectSetting() {
      const relPath = textSetting(settings.load(), 'activeProject')
      return relPath?.trim() ? relPath : null
    },
    setActiveProjectSetting(workspace, relPath) {
      // A relative path means something only in the folder it was made for. If another folder was
      // opened during the operation, for example while a project was being created, the selection
      // there stays as it is.
      if (openContext.follow(workspaceRoot) !== workspace) return
      // Must come before the update. The settings listener below then finds no difference and
      // doesn't announce the service's own change a second time.
      knownActive = relPath
      settings.update((all) => {
        // Without a project the key is removed, not set to null.
        if (relPath === null) delete all.activeProject
        else all.activeProject = relPath
      })
    },
    modelGraph,
    findOtherModelCopy: createModelCopyFinder({ workspaceRoot, aotRoot: getAotRoot, modelGraph }),
    // A failed lookup gives an empty list, so the caller sees no elements instead of an error.
    lookupElements: (queries) =>
      aotIndexRequest('lookup', { queries }).then(
        ({ elements }) => elements,
        () => [],
      ),
    changeFiles: host.changeFiles,
    runTextTask: host.runTextTask,
    // Tells the windows first, then the listeners inside the host. Only the windows learn the kind
    // of change.
    changed(kind) {
      router.broadcast('projects:changed', { kind })
      openContext.follow(changed.emit)
    },
    reportFileChanges,
    confirmDelete: dialogs.confirmDelete,
    confirmAdopt: dialogs.confirmAdopt,
    adoptWorkspace: setWorkspaceFolder,
    moveToRecycleBin: shell.moveToRecycleBin,
  }

  // The settings file can be edited by hand.
  let knownActive = deps.getActiveProjectSetting()
  // Runs for a change of any setting, so it compares the active project with the last known one
  // and stays silent if that is the same.
  settings.onChanged(() => {
    const active = deps.getActiveProjectSetting()
    if (active === knownActive) return
    knownActive = active
    deps.changed('file')
  })

  handleProjects(router, deps)
  handleContents(router, deps)
  // A closed dialog gives no path, which is reported as canceled and not as a refusal with a
  // reason.
  router.handle('projects:openFile', async (from) => {
    const path = await dialogs.chooseProjectFile(from)
    return path ? openProjectFile(deps, path) : { ok: false, canceled: true }
  })
  router.handle('projects:proposeLocation', () => proposeLocation(deps))
  router.handle('projects:chooseLocation', async (from) => {
    const path = await dialogs.chooseLocation(await proposeLocation(deps), from)
    return path ? { ok: true, path } : { ok: false, canceled: true }
  })
  router.handle('projects:revealElement', (_from, filePath) =>
    refuseOnError<IpcResult>(async () => {
      // Refuses two dots anywhere, even inside a name such as `a..b.xml`, which is stricter than
      // the check of the resolved path.
      if (typeof filePath !== 'string' || !filePath.trim() || filePath.includes('..'))
        return refuse('projects:revealElement needs an AOT-relative file path')
      const root = getAotRoot()
      // With an empty root, `resolve` would start from the working directory of the process.
      if (!root.trim()) return refuse('no AOT root is configured')
      const path = resolve(root, filePath)
      // An absolute path makes `resolve` drop the root, so the result has to be checked and not
      // the input.
      if (!isInside(root, path, true)) return refuse('path escapes the AOT root')
      await shell.reveal(path)
      return { ok: true }
    }),
  )

  return {
    onChanged: changed.on,
    followFiles: (changes) => mayAffectProjects(changes) && deps.changed('file'),
    getActiveProjectContext: () => getActiveProjectContext(deps),
    getActiveProjectFile: () => getActiveProjectFile(deps),
    addElement: (request) => addElement(deps, request),
    findOtherModelCopy: deps.findOtherModelCopy,
  }
}

/**
 * Prefers a needless notification to a missed one. Unknown changes count, and a rename counts by
 * its old and its new path. Removing `Zoo` notifies because it may have been a folder, while a
 * change of `Zoo/notes.txt` doesn't.
 */
function mayAffectProjects(changes: FileChanges | undefined): boolean {
  if (!changes) return true
  const { changed = [], removed = [], renamed } = changes
  const paths = [...changed, ...removed, ...(renamed ? [renamed.from, renamed.to] : [])]
  // A path without an extension can be a folder that contains projects.
  return paths.some((path) => isProjectFile(path) || extname(path) === '')
}

function handleProjects(router: Router, deps: ProjectServiceDeps) {
  // Every window asks again after each change. With hundreds of projects, unshared reads would fill the memory.
  const readState = shareNextRun(() => getState(deps))
  router.handle('projects:state', () => readState())
  // If the index fails, the graph is empty and marked as not ready, and the models are then listed
  // from the descriptors under the AOT root.
  router.handle('projects:listModels', async () => listProjectModels(await deps.modelGraph(), deps.aotRoot()))
  router.handle('projects:create', (_from, request) => {
    const { name, model } = fieldsOf(request)
    return createProject(deps, { name: text(name), model: text(model) })
  })
  // Only an explicit false leaves out the AI folder; a missing or odd value counts as yes.
  router.handle('projects:createAt', (_from, request) => {
    const { name, model, location, seedAi } = fieldsOf(request)
    return createProjectAt(deps, {
      name: text(name),
      model: text(model),
      location: text(location),
      seedAi: seedAi !== false,
    })
  })
  // An empty path clears the selection, so a value that isn't a string does the same here.
  // Deleting insists on a string instead.
  router.handle('projects:setActive', (_from, relPath) => setActive(deps, text(relPath)))
  router.handle('projects:delete', (_from, relPath) =>
    typeof relPath === 'string'
      ? deleteProject(deps, relPath)
      : refuse('projects:delete needs a project relPath'),
  )
}

/**
 * Arguments arrive from the windows as unknown values. They are checked or converted here, so the
 * operations can rely on their types.
 */
function handleContents(router: Router, deps: ProjectServiceDeps) {
  router.handle('projects:setProperties', (_from, relPath, patch) =>
    typeof relPath === 'string'
      ? setProperties(deps, relPath, projectProperties(patch))
      : refuse('projects:setProperties needs a project relPath'),
  )
  // Without a relPath, the element goes to the active project.
  router.handle('projects:addElement', (_from, request) =>
    addElement(deps, { relPath: optionalString(fieldsOf(request).relPath), ...elementToAdd(request) }),
  )
  // Anything but an array counts as an empty batch. Each entry is converted by itself, so a
  // malformed one becomes an element with an empty name and doesn't spoil the others.
  router.handle('projects:addElements', (_from, request) => {
    const { relPath, elements } = fieldsOf(request)
    return addElements(deps, {
      relPath: optionalString(relPath),
      elements: Array.isArray(elements) ? elements.map(elementToAdd) : [],
    })
  })
  router.handle('projects:removeElement', (_from, relPath, name, axType) =>
    typeof relPath === 'string' && typeof name === 'string' && typeof axType === 'string'
      ? removeElement(deps, relPath, name, axType)
      : refuse('projects:removeElement needs (relPath, name, axType)'),
  )
  router.handle('projects:renameFolder', (_from, relPath, from, to) =>
    typeof relPath === 'string' && typeof from === 'string' && typeof to === 'string'
      ? renameFolder(deps, relPath, from, to)
      : refuse('projects:renameFolder needs (relPath, from, to)'),
  )
  // One channel for reading and writing: a request without `set` only reads. Without a relPath it
  // concerns the active project.
  router.handle('projects:uiState', (_from, request) => {
    const { relPath, set } = fieldsOf(request)
    const project = optionalString(relPath)
    return set === undefined ? getUiState(deps, project) : setUiState(deps, project, fieldsOf(set))
  })
  // The handlers know nothing of the service. They get the project anew for each use, a clock, and
  // a broadcast whose channel is dropped, since `changed` has its own and also reaches the
  // listeners in the host.
  const { writeArtifact, listArtifacts } = createProjectAiHandlers({
    getProject: () => getActiveProjectFile(deps),
    broadcast: (_channel, { kind }) => deps.changed(kind),
    now: () => new Date(),
  })
  router.handle('projects:writeArtifact', (_from, request) => {
    const { name, content } = fieldsOf(request)
    return deps.changeFiles(() =>
      writeArtifact({ name: optionalString(name), content: optionalString(content) }),
    )
  })
  router.handle('projects:listArtifacts', listArtifacts)
}

/** A missing field counts as empty, so that the operation gives its own, more helpful refusal. */
function text(value: unknown): string {
  return optionalString(value) ?? ''
}

/**
 * A missing type stays undefined and doesn't become empty, so that the type can be found from the
 * name. For `Foo` alone, that is the table.
 */
function elementToAdd(value: unknown): ElementToAdd {
  const { name, axType, folder } = fieldsOf(value)
  return { name: text(name), axType: optionalString(axType), folder: optionalString(folder) }
}

function projectProperties(value: unknown): ProjectPropertiesPatch {
  const { startupObjectType, startupObject, company, partition, syncDbOnBuild } = fieldsOf(value)
  // The two startup fields travel as a pair. If only `startupObject: 'Foo'` is given, the type
  // becomes empty and the operation can refuse the half-filled pair. If neither is given, both
  // keys are absent from the patch.
  const setsStartup = startupObjectType !== undefined || startupObject !== undefined
  return {
    ...(setsStartup && { startupObjectType: text(startupObjectType), startupObject: text(startupObject) }),
    company: optionalString(company),
    partition: optionalString(partition),
    syncDbOnBuild: typeof syncDbOnBuild === 'boolean' ? syncDbOnBuild : undefined,
  }
}
