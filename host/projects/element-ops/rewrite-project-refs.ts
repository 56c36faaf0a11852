import { basename } from 'node:path'
import { messageOf } from '@tarn-forge/common/ipc-result'
import { sameName } from '@tarn-forge/common/model-rules'
import type { FileUpdate } from '../../disk/file-operation'
import { readTextFileVerbatim } from '../../disk/text-file'
import type { RunTextTask } from '../../text-tasks/text-tasks'
import type { EnqueueEdit } from '../edit-queue'
import { scanProjectFiles } from '../project-paths'
import type { RewrittenElement } from '../rnrproj'

export interface RewriteDependencies {
  workspaceRoot(): string | null
  /** It can be in a deeper folder than the scan for projects covers. */
  activeProjectPath(): string | null
  /** The project service's queue, so that a rewrite doesn't overlap one of its edits. */
  enqueueEdit: EnqueueEdit
  runTextTask: RunTextTask
  log(line: string): void
}

export interface ProjectRewrite extends FileUpdate {
  /** How many references to the element the project has. */
  references: number
}

/**
 * Plans the rename of an element's references in every project of the workspace, or their removal if `newName` is
 * null, and calls `apply` with exclusive access to all projects. A project that can't be read or merged is skipped.
 * `apply` also receives the names of the files in which Visual Studio's own reference to the element remains.
 */
export async function withProjectRewrites<T>(
  deps: RewriteDependencies,
  element: RewrittenElement,
  newName: string | null,
  apply: (rewrites: ProjectRewrite[], unchangedIn: string[]) => Promise<T>,
): Promise<T> {
  const root = deps.workspaceRoot()
  const paths = root ? await scanProjectFiles(root) : []
  const active = deps.activeProjectPath()
  if (active && !paths.some((path) => sameName(path, active))) paths.push(active)

  async function planAndApply() {
    const rewrites: ProjectRewrite[] = []
    const unchangedIn: string[] = []
    for (const path of paths) {
      try {
        const oldText = await readTextFileVerbatim(path)
        const rewrite = await deps.runTextTask('rewriteElementRefs', oldText, element, newName)
        const { newText, references, hasContentReference } = rewrite
        if (hasContentReference) unchangedIn.push(basename(path))
        if (newText === null) throw new Error('the file is not a mergeable project')
        if (newText !== oldText) rewrites.push({ path, oldText, newText, references })
      } catch (error) {
        logSkippedProject(deps, element.name, path, error)
      }
    }
    return apply(rewrites, unchangedIn)
  }
  // No other edit holds more than one project, so this can't deadlock.
  const lockAll = paths.reduceRight((next, path) => () => deps.enqueueEdit(path, next), planAndApply)
  return lockAll()
}

export function logSkippedProject(
  { log }: Pick<RewriteDependencies, 'log'>,
  name: string,
  path: string,
  error: unknown,
): void {
  log(`references to ${name} in ${path} were not updated: ${messageOf(error)}`)
}
