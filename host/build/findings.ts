import type { ToolDiagnostic, ToolTask } from '@tarn-forge/compile-bridge/types'
import type { BuildDiagnostic } from './channels'

export type Findings = ReturnType<typeof createFindings>

/** Collects the diagnostics and TODO tasks of all packages of a run. */
export function createFindings() {
  const diagnostics: BuildDiagnostic[] = []
  let tasks: ToolTask[] = []
  return {
    diagnostics: () => [...diagnostics],
    tasks: () => [...tasks],
    collectDiagnostics(reported: BuildDiagnostic[]) {
      for (const diagnostic of reported) diagnostics.push(diagnostic)
    },
    collectTasks(reported: ToolTask[]) {
      tasks = distinctTasks([...tasks, ...reported])
    },
  }
}

/** Keeps the first of the tasks that have the same file, line and message. */
export function distinctTasks<Task extends ToolTask>(tasks: Task[]): Task[] {
  const distinct = new Map<string, Task>()
  for (const task of tasks) {
    const key = `${task.file ?? ''}#${task.line ?? 0}#${task.message}`.toLowerCase()
    if (!distinct.has(key)) distinct.set(key, task)
  }
  return [...distinct.values()]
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
