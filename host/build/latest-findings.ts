import { existsSync } from 'node:fs'
import { join, relative, resolve } from 'node:path'
import { fileURLToPath } from 'node:url'
import type { BuildDiagnostic, BuildTask } from './channels'
import { distinctTasks } from './findings'

/** What a tool has reported in one package. */
export interface ToolReport {
  /** The metadata root that was built, as an absolute path. */
  root: string
  module: string
  source: string
  /** When the tool began to read the sources, as a `Date.now()` value. */
  readAt: number
  diagnostics: BuildDiagnostic[]
  tasks?: BuildTask[]
  /** Whether an earlier finding of any tool in this package stays. Unless given, those of `source` go. */
  stays?(finding: EarlierFinding): boolean
}

export interface EarlierFinding {
  source: string
  isError: boolean
  /** The source file's path relative to the package, with "/"; undefined without one. */
  path: string | undefined
}

export type LatestFindings = ReturnType<typeof createLatestFindings>

/**
 * Knows the findings of the last build of each package, so that a build of another one, a cancelled or an incremental
 * one leaves the list on which the developer works.
 */
export function createLatestFindings() {
  let builtRoot = ''
  let diagnostics: BuildDiagnostic[] = []
  let tasks: (BuildTask & { module: string })[] = []

  return {
    /** Call this when a tool has run to its end. */
    replace({
      root,
      module,
      source,
      readAt,
      stays = (earlier) => earlier.source !== source,
      ...report
    }: ToolReport) {
      const isFirstOfRoot = root !== builtRoot
      builtRoot = root
      // A tool that reports something in a file has read it again.
      const readAgain = new Set([...report.diagnostics, ...(report.tasks ?? [])].map(({ file }) => file))
      function remains(finding: BuildTask & { module: string; severity?: string }, foundBy: string) {
        if (isFirstOfRoot) return false
        if (finding.module !== module) return true
        if (foundBy === source && readAgain.has(finding.file)) return false
        const path = pathInPackage(finding.file, join(root, module))
        return stays({ source: foundBy, isError: finding.severity === 'error', path })
      }
      diagnostics = [
        ...diagnostics.filter((diagnostic) => remains(diagnostic, diagnostic.source)),
        ...report.diagnostics.map((diagnostic) => ({ ...diagnostic, readAt })),
      ]
      tasks = [
        // Only the compiler reports tasks.
        ...tasks.filter((task) => remains(task, 'xppc')),
        ...(report.tasks ?? []).map((task) => ({ ...task, module, readAt })),
      ]
    },
    /** Returns what was found below the metadata root, except in files that have been deleted since. */
    in(root: string): { diagnostics: BuildDiagnostic[]; tasks: BuildTask[] } {
      if (resolve(root) !== builtRoot) return { diagnostics: [], tasks: [] }
      const exists = new Map<string, boolean>()
      function isThere({ file }: { file?: string }) {
        if (!file?.startsWith('file:')) return true
        if (!exists.has(file)) exists.set(file, existsSync(fileURLToPath(file)))
        return exists.get(file)!
      }
      return {
        diagnostics: diagnostics.filter(isThere),
        tasks: distinctTasks(tasks.filter(isThere)).map(({ module: _, ...task }) => task),
      }
    },
  }
}

function pathInPackage(file: string | undefined, packageFolder: string): string | undefined {
  if (!file?.startsWith('file:')) return undefined
  return relative(packageFolder, fileURLToPath(file)).replaceAll('\\', '/')
}
