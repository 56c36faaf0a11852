import { basename } from 'node:path'
import { messageOf } from '@tarn-forge/common/ipc-result'
import { sameName } from '@tarn-forge/common/model-rules'
import { readTextFileVerbatim } from '../../disk/text-file'
import type { FileUpdate } from '../../disk/update-file'
import { hasConflictMarkers } from '../../git/conflict-markers'
import type { RunTextTask } from '../../text-tasks/text-tasks'
import type { FindOtherModelCopy } from '../model-copies'
import { scanProjectFiles } from '../project-paths'
import type { RewrittenElement, RewrittenElementRefs } from '../rnrproj'

export interface RewriteDependencies {
  workspaceRoot(): string | null
  /** It can be in a deeper folder than the scan for projects covers. */
  activeProjectPath(): string | null
  findOtherModelCopy: FindOtherModelCopy
  runTextTask: RunTextTask
  log(line: string): void
}

export interface ProjectRewrite extends FileUpdate {
  /** How many references to the element the project has. */
  references: number
}

interface PreparedRewrite extends RewrittenElementRefs {
  oldText: string
}

export interface ProjectRewritePlan {
  rewrites: ProjectRewrite[]
  /** The names of the files in which Visual Studio's own reference to the element remains. */
  unchangedIn: string[]
  /** The names of the files with merge conflicts in which the reference remains. */
  unmerged: string[]
}

/**
 * Prepares the rename of an element's references in every project of the workspace, or their removal if `newName` is
 * null. The returned function plans it for the files as they are at that moment, and is fast: it parses only the
 * projects that have changed since. A project that can't be read or merged is skipped, and so is one that belongs to
 * another copy of the element's model, such as another customer's.
 */
export async function prepareProjectRewrites(
  deps: RewriteDependencies,
  element: RewrittenElement,
  newName: string | null,
): Promise<() => Promise<ProjectRewritePlan>> {
  const root = deps.workspaceRoot()
  const paths = root ? (await scanProjectFiles(root)).files : []
  const active = deps.activeProjectPath()
  if (active && !paths.some((path) => sameName(path, active))) paths.push(active)

  const prepared = new Map<string, PreparedRewrite>()
  async function readAndRewrite(path: string): Promise<PreparedRewrite> {
    const oldText = await readTextFileVerbatim(path)
    const known = prepared.get(path)
    if (known?.oldText === oldText) return known
    const rewrite = await deps.runTextTask('rewriteElementRefs', oldText, element, newName)
    const isAffected = rewrite.newText !== oldText || rewrite.hasContentReference
    return isAffected && (await deps.findOtherModelCopy(path, element.model))
      ? { oldText, newText: oldText, references: 0, hasContentReference: false }
      : { oldText, ...rewrite }
  }
  for (const path of paths) {
    // A failure is logged when the rewrites are planned.
    const rewrite = await readAndRewrite(path).catch(() => null)
    if (rewrite) prepared.set(path, rewrite)
  }

  return async () => {
    const rewrites: ProjectRewrite[] = []
    const unchangedIn: string[] = []
    const unmerged: string[] = []
    const results = await Promise.allSettled(paths.map(readAndRewrite))
    for (const [index, path] of paths.entries()) {
      try {
        const result = results[index]!
        if (result.status === 'rejected') throw result.reason
        const { oldText, newText, references, hasContentReference } = result.value
        if (hasContentReference) unchangedIn.push(basename(path))
        if (newText !== oldText && hasConflictMarkers(oldText)) {
          unmerged.push(basename(path))
          continue
        }
        if (newText === null) throw new Error('the file is not a mergeable project')
        if (newText !== oldText) rewrites.push({ path, oldText, newText, references })
      } catch (error) {
        logSkippedProject(deps, element.name, path, error)
      }
    }
    return { rewrites, unchangedIn, unmerged }
  }
}

export function logSkippedProject(
  { log }: Pick<RewriteDependencies, 'log'>,
  name: string,
  path: string,
  error: unknown,
): void {
  log(`references to ${name} in ${path} were not updated: ${messageOf(error)}`)
}
