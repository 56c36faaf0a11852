import { messageOf } from '@tarn-forge/common/ipc-result'
import { axTypeForStartupType, elementRefKey } from '@tarn-forge/common/project-rules'
import { replaceFile } from '../../disk/replace-file'
import { readTextFileVerbatim } from '../../disk/text-file'
import type { EnqueueEdit } from '../edit-queue'
import { scanProjectFiles } from '../project-paths'
import { mergeProject, parseProject } from '../rnrproj'

export interface RewriteDependencies {
  workspaceRoot(): string | null
  /** The project service's queue, so that a rewrite doesn't overlap one of its edits. */
  enqueueEdit: EnqueueEdit
  log(line: string): void
}

/**
 * Renames an element's references in every project of the workspace, or removes them if `newName` is null, and
 * returns their number. A project that can't be read, merged or written is skipped.
 */
export async function rewriteProjectRefs(
  deps: RewriteDependencies,
  element: { axType: string; name: string },
  newName: string | null,
): Promise<number> {
  const root = deps.workspaceRoot()
  let total = 0
  for (const path of root ? await scanProjectFiles(root) : []) {
    try {
      total += await deps.enqueueEdit(path, () => rewriteProject(path, elementRefKey(element), newName))
    } catch (error) {
      deps.log(`references to ${element.name} in ${path} were not updated: ${messageOf(error)}`)
    }
  }
  return total
}

async function rewriteProject(path: string, key: string, newName: string | null): Promise<number> {
  const text = await readTextFileVerbatim(path)
  const data = parseProject(text)
  const matches = data.elements.filter((ref) => elementRefKey(ref) === key)
  const startup = { axType: axTypeForStartupType(data.startupObjectType) ?? '', name: data.startupObject }
  const renamesStartup = newName !== null && elementRefKey(startup) === key
  if (matches.length === 0 && !renamesStartup) return 0

  if (newName === null) data.elements = data.elements.filter((ref) => !matches.includes(ref))
  else for (const ref of matches) ref.name = newName
  if (renamesStartup) data.startupObject = newName
  const merged = mergeProject(text, data)
  if (merged === null) throw new Error('the file is not a mergeable project')
  await replaceFile(path, merged)
  return matches.length
}
