import { errorCode } from '@tarn-forge/common/error-code'
import { type IpcResult, refuse, refuseOnError } from '@tarn-forge/common/ipc-result'
import { changeInTurn } from '../disk/change-in-turn'
import { readTextFileVerbatim } from '../disk/text-file'
import { updateFile } from '../disk/update-file'
import { hasConflictMarkers, unmergedMessage } from '../git/conflict-markers'
import type { ProjectsChangedEvent } from './channels'
import type { ModelGraph, ProjectServiceDeps } from './project-deps'
import { resolvePublisherLayer } from './project-models'
import { isFile, NO_WORKSPACE, projectNameOfFile, resolveProjectPath } from './project-paths'
import { emptyProjectData, type ProjectData } from './rnrproj'

export interface ProjectEdit {
  name: string
  data: ProjectData
  graph: ModelGraph
  /** Merges the changed fields into the file and notifies every window. Call it at most once. */
  save(kind: ProjectsChangedEvent['kind'], changes: Partial<ProjectData>): Promise<void>
}

/**
 * Loads a project and runs `edit` as one change of the user's files, again if another program has the file open. A file
 * that can't be rewritten safely is refused, and so is anything that `edit` throws.
 */
export function editProject<T>(
  deps: ProjectServiceDeps,
  relPath: string,
  edit: (project: ProjectEdit) => Promise<IpcResult<T>>,
): Promise<IpcResult<T>> {
  return refuseOnError<IpcResult<T>>(async () => {
    const root = deps.workspaceRoot()
    if (root === null) return refuse(NO_WORKSPACE)
    const path = resolveProjectPath(root, relPath)
    if (path === null) return refuse(`invalid project path: ${relPath}`)

    const graph = await deps.modelGraph()
    return changeInTurn(path, deps.changeFiles, async () => {
      if (!isFile(path)) return refuse(`project file not found: ${relPath}`)
      const text = await readText(path)
      if (text !== null && hasConflictMarkers(text)) return refuse(unmergedMessage(relPath))
      const data = text === null ? null : await deps.runTextTask('parseMergeableProject', text)
      if (text === null || data === null)
        return refuse(
          `${relPath} is not a mergeable MSBuild project document — ` +
            'it was left untouched (fix it by hand, or delete and re-create the project)',
        )
      return edit({
        name: projectNameOfFile(path),
        data,
        graph,
        async save(kind, changes) {
          const resolved = await resolvePublisherLayer(data.model, graph, deps.aotRoot())
          const differs = resolved.publisher !== data.publisher || resolved.layer !== data.layer
          const { publisher, layer } =
            differs && (await deps.findOtherModelCopy(path, data.model)) ? data : resolved
          const merged = await deps.runTextTask('mergeProject', text, {
            ...data,
            ...changes,
            // A model that can't be found, or another one of this name, must not change what the file says about it.
            publisher: publisher ?? data.publisher,
            layer: layer ?? data.layer,
            guid: data.guid || emptyProjectData().guid,
          })
          if (merged === null) throw new Error('internal: document became unmergeable')
          if (merged !== text) await updateFile({ path, oldText: text, newText: merged })
          deps.changed(kind)
        },
      })
    })
  })
}

/** Returns the text with its byte-order mark, or null if the content isn't UTF-8 text. */
async function readText(path: string): Promise<string | null> {
  try {
    return await readTextFileVerbatim(path)
  } catch (error) {
    // Only errors of the file system have a code.
    if (errorCode(error)) throw error
    return null
  }
}
