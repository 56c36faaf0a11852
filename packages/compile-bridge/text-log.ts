import { type LogItem, toDiagnostic } from './log-item'
import type { ToolDiagnostic } from './types'

// A line is "<type> <severity>: [<element type> ]<path>: [[(line,column),(line,column)]: ]<message>".
const ITEM = /^(\w+) (Fatal Error|Error|Warning|Information(?:al)?): (.*)/gm
// A path has a scheme, starts with a metadata folder, or is followed by a position.
const LOCATION = /^((?:[A-Z]\w* )*?)((?:dynamics:\/\/|Ax\w+\/).*?|\S+(?=: \[\()): /
const POSITION = /^\[\((\d+),(\d+)\),\(\d+,\d+\)\]: /

/** Parses a text log, or console output in the same format. Lines that aren't diagnostics are ignored. */
export function parseTextLog(text: string): ToolDiagnostic[] {
  const diagnostics: ToolDiagnostic[] = []
  for (const [, type = '', severity = '', detail = ''] of text.replace(/^\uFEFF/, '').matchAll(ITEM)) {
    const diagnostic = toDiagnostic({ type, severity, moniker: '', ...parseDetail(detail) })
    if (diagnostic) diagnostics.push(diagnostic)
  }
  return diagnostics
}

function parseDetail(detail: string): Omit<LogItem, 'type' | 'severity' | 'moniker'> {
  const [location = '', elementType = '', path = ''] = LOCATION.exec(detail) ?? []
  const afterLocation = detail.slice(location.length)
  const [position = '', line = '', column = ''] = POSITION.exec(afterLocation) ?? []
  return {
    elementType: elementType.trim(),
    path,
    line,
    column,
    message: afterLocation.slice(position.length),
  }
}
