import type { BuildTask, ToolDiagnostic } from '@tarn-forge/compile-bridge/types'
import type { BuildDiagnostic } from './channels'

export type Findings = ReturnType<typeof createFindings>

/** Collects the diagnostics and TODO tasks of all packages of a run. */
export function createFindings() {
  const diagnostics: BuildDiagnostic[] = []
  const tasks = new Map<string, BuildTask>()
  return {
    diagnostics: () => [...diagnostics],
    tasks: () => [...tasks.values()],
    collectDiagnostics(reported: BuildDiagnostic[]) {
      for (const diagnostic of reported) diagnostics.push(diagnostic)
    },
    /** Keeps the first of the tasks that have the same file, line and message. */
    collectTasks(reported: BuildTask[]) {
      for (const task of reported) {
        const key = `${task.file ?? ''}#${task.line ?? 0}#${task.message}`.toLowerCase()
        if (!tasks.has(key)) tasks.set(key, task)
      }
    },
  }
}

/** Diagnostics about referenced modules count as neither errors nor warnings. */
export function countDiagnostics(diagnostics: ToolDiagnostic[]) {
  const counts = { errors: 0, warnings: 0, envCount: 0 }
  for (const { scope, severity } of diagnostics) {
    if (scope === 'environment') counts.envCount++
    else if (severity === 'error') counts.errors++
    else if (severity === 'warning') counts.warnings++
  }
  return counts
}
