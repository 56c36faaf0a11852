import { setImmediate } from 'node:timers/promises'
import { type LogItem, toDiagnostic } from './log-item'
import type { ToolDiagnostic } from './types'

// A line is "<type> <severity>: [<element type> ]<path>: [[(line,column),(line,column)]: ]<message>".
const ITEM = /^(\w+) (Fatal Error|Error|Warning|Information(?:al)?): (.*)/gm
// A path has a scheme, starts with a metadata folder, or is followed by a position.
const LOCATION = /^((?:[A-Z]\w* )*?)((?:dynamics:\/\/|Ax\w+\/).*?|\S+(?=: \[\()): /
const POSITION = /^\[\((\d+),(\d+)\),\(\d+,\d+\)\]: /

/** Far above any real location. The search for it takes long in a damaged line of megabytes. */
const MAX_LOCATION_LENGTH = 2000

/** The thread does other work after this many characters. */
const SLICE_LENGTH = 100_000

/** Parses a text log, or console output in the same format. Lines that aren't diagnostics are ignored. */
export async function parseTextLog(text: string): Promise<ToolDiagnostic[]> {
  const slices: ToolDiagnostic[][] = []
  for (let start = 0; start < text.length; ) {
    const end = text.indexOf('\n', start + SLICE_LENGTH) + 1 || text.length
    slices.push(parseLogLines(text.slice(start, end)))
    start = end
    if (start < text.length) await setImmediate()
  }
  return slices.flat()
}

/** Like `parseTextLog`, for a text that is known to be short. */
export function parseLogLines(text: string): ToolDiagnostic[] {
  const diagnostics: ToolDiagnostic[] = []
  for (const [, type = '', severity = '', detail = ''] of text.replace(/^\uFEFF/, '').matchAll(ITEM)) {
    const diagnostic = toDiagnostic({ type, severity, moniker: '', ...parseDetail(detail) })
    if (diagnostic) diagnostics.push(diagnostic)
  }
  return diagnostics
}

function parseDetail(detail: string): Omit<LogItem, 'type' | 'severity' | 'moniker'> {
  const [location = '', elementType = '', path = ''] =
    LOCATION.exec(detail.slice(0, MAX_LOCATION_LENGTH)) ?? []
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
