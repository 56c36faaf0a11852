import type { ToolDiagnostic } from './types'

/** The type of a TODO comment in the logs, and its code as a diagnostic. */
export const TASK_ITEM = 'TaskListItem'

/** One entry of the XML log or the text log, with its values as written. Absent values are empty. */
export interface LogItem {
  type: string
  severity: string
  /** For example "Class Method". */
  elementType: string
  path: string
  moniker: string
  line: string
  column: string
  message: string
}

/** Returns undefined for the status messages that every build logs. */
export function toDiagnostic(item: LogItem): ToolDiagnostic | undefined {
  const severity = severityOf(item.severity)
  if (item.type === 'Generation' && severity === 'info') return undefined

  const diagnostic: ToolDiagnostic = { severity, message: item.message.trim() }
  const code = item.type === TASK_ITEM ? TASK_ITEM : item.moniker
  if (code) diagnostic.code = code
  if (item.path) diagnostic.file = locationOf(item)
  if (Number(item.line) > 0) diagnostic.line = Number(item.line)
  if (Number(item.column) > 0) diagnostic.column = Number(item.column)
  if (item.type === 'ExternalReference' && !/fatal/i.test(item.severity)) diagnostic.scope = 'environment'
  return diagnostic
}

/** Gives the tools' other ways of naming an element the "dynamics://" form, which is the one a click can open. */
function locationOf({ elementType, path }: LogItem): string {
  const [, kind] = /^(\w+) Method$/.exec(elementType) ?? []
  if (kind && /^\w+\/\w+$/.test(path)) return `dynamics://${kind}/${path.replace('/', '/Method/')}`
  return path.replace(/^Ax(?=[A-Z]\w*\/)/, 'dynamics://')
}

function severityOf(text: string): ToolDiagnostic['severity'] {
  if (/fatal|error/i.test(text)) return 'error'
  return /warning/i.test(text) ? 'warning' : 'info'
}
