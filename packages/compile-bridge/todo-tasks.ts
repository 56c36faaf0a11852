import { TASK_ITEM } from './log-item'
import { parseLogLines } from './text-log'
import type { ToolDiagnostic, ToolTask } from './types'

type Finding = Omit<ToolDiagnostic, 'severity' | 'scope'>

const TASK_LINE = new RegExp(`^${TASK_ITEM} .*`, 'gm')

/** Returns the TODO comments among a compile's diagnostics, followed by those that only its console output has. */
export function extractTodoTasks(diagnostics: readonly Finding[], output: string): ToolTask[] {
  const tasks = new Map<string, ToolTask>()
  function collect(findings: readonly Finding[], source: string) {
    for (const { code, file, line, column, message } of findings) {
      if (code !== TASK_ITEM) continue
      // The column isn't part of the key, so equal messages on one line become one task.
      const key = `${file}#${line}#${message}`
      if (!tasks.has(key)) tasks.set(key, { file, line, column, message, source })
    }
  }
  collect(diagnostics, 'diagnostics')
  // Only task lines reach `parseLogLines`, which expects a short text.
  collect(parseLogLines(output.match(TASK_LINE)?.join('\n') ?? ''), 'output')
  return [...tasks.values()]
}
