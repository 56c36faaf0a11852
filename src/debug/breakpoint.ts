import type { StoredBreakpoint } from '../../host/debug/channels'
import { classNames } from '../dom/class-names'

let sequence = 0

export function newBreakpoint(line: number): StoredBreakpoint {
  return { id: `bp-${Date.now().toString(36)}-${++sequence}`, line, enabled: true }
}

export function glyphClassesOf({ enabled, condition, hitCondition, logMessage }: StoredBreakpoint): string {
  const flavor = logMessage ? 'xpp-bp-logpoint' : Boolean(condition || hitCondition) && 'xpp-bp-conditional'
  return classNames('xpp-bp-glyph', !enabled && 'xpp-bp-disabled', flavor)
}

/** Returns the glyph's hover as Markdown. */
export function hoverOf({ enabled, condition, hitCondition, logMessage }: StoredBreakpoint): string {
  const line = (label: string, text?: string) => text && `${label}: ${text.replace(/[\\`*_~[\]<&]/g, '\\$&')}`
  const lines = logMessage
    ? [line('Logpoint', logMessage)]
    : [line('Condition', condition), line('Hit condition', hitCondition)]
  return [...lines, !enabled && '(disabled)'].filter(Boolean).join('  \n') || 'Breakpoint'
}

/**
 * Merges one file's breakpoints: `local` are this window's, `stored` the host's, and `base` the host's as this
 * window last knew them. The changes of both sides are kept; of two new breakpoints on one line, the local one.
 */
export function mergeBreakpoints(
  base: readonly StoredBreakpoint[],
  local: readonly StoredBreakpoint[],
  stored: readonly StoredBreakpoint[],
): StoredBreakpoint[] {
  const [baseById, localById] = [byId(base), byId(local)]
  const added = local.filter(({ id }) => !baseById.has(id))
  const kept = stored.flatMap((theirs) => {
    const [before, ours] = [baseById.get(theirs.id), localById.get(theirs.id)]
    if (!before) return ours || added.some(({ line }) => line === theirs.line) ? [] : theirs
    if (!ours) return []
    const line = theirs.line === before.line ? ours.line : theirs.line
    return { ...(hasSameSettings(ours, before) ? theirs : ours), line }
  })
  return [...kept, ...added]
}

function byId(list: readonly StoredBreakpoint[]) {
  return new Map(list.map((breakpoint) => [breakpoint.id, breakpoint]))
}

function hasSameSettings(a: StoredBreakpoint, b: StoredBreakpoint) {
  return (['enabled', 'condition', 'hitCondition', 'logMessage'] as const).every((key) => a[key] === b[key])
}
