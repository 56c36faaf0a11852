/*
 * Records what happens in one chat turn and turns the record into display text. `newTurnTrace`
 * creates a plain object that `applyToolEvent`, `markResponding` and `finishTrace` change in
 * place. The label, summary and rows are computed from it on request and change nothing. Callers
 * pass in the times, so no function here reads the clock.
 */
import type { ChatToolEvent } from '../../host/chat/channels'

interface CallEntry {
  kind: 'call'
  name: string
  status: 'running' | 'ok' | 'error'
  startedAt: number
  endedAt?: number
  id?: string
  /** Replaces the tool's label, when Auto mode has named what it approved. */
  text?: string
  note?: string
  change?: ChatToolEvent['change']
}

/** What happens during one turn. Times are milliseconds since the epoch. */
export interface ChatTurnTrace {
  phase: 'thinking' | 'tool' | 'responding' | 'done' | 'error'
  startedAt: number
  endedAt?: number
  /** Why the reply is incomplete, although the turn has ended without an error. */
  unfinished?: string
  entries: (CallEntry | { kind: 'notice'; text: string; at: number })[]
  lastStartName?: string
}

/**
 * `at` must come from the same clock as the `now` passed to the other functions, since durations
 * are differences between them.
 */
export type ToolEvent = Omit<ChatToolEvent, 'type'> & { at: number }

/** What a tool does, while it runs and afterwards. */
const TOOL_LABELS = new Map([
  ['metadata_read', ['Reading metadata', 'Read metadata']],
  ['metadata_search_source', ['Searching metadata', 'Searched metadata']],
  ['metadata_find_elements', ['Finding elements', 'Found elements']],
  ['metadata_find_methods', ['Finding methods', 'Found methods']],
  ['metadata_list_elements', ['Listing elements', 'Listed elements']],
  ['metadata_write', ['Writing file', 'Wrote file']],
  ['scaffold_generate', ['Drafting scaffold', 'Drafted scaffold']],
  ['compile_model', ['Compiling model', 'Compiled model']],
])

export function newTurnTrace(now: number): ChatTurnTrace {
  return { phase: 'thinking', startedAt: now, entries: [] }
}

/**
 * A trace that is done or failed keeps its phase, so late text can't make it look active again.
 */
export function markResponding(trace: ChatTurnTrace): void {
  if (trace.phase === 'thinking' || trace.phase === 'tool') trace.phase = 'responding'
}

export function applyToolEvent(trace: ChatTurnTrace, event: ToolEvent): void {
  const { name, status, at, detail = '', toolCallId, autoApproved } = event
  const running = callsOf(trace).filter((call) => call.status === 'running')
  if (!name) {
    // Several calls of one tool can run at once; the approval goes to the one started last. An
    // event that names no running tool becomes a notice.
    const approved = running.findLast((call) => call.name === autoApproved)
    if (approved) approved.text = detail
    else trace.entries.push({ kind: 'notice', text: detail, at })
  } else if (status === 'start') {
    addCall(trace, event)
    trace.lastStartName = name
    // The phase stays "tool" after the call ends, until the reply starts or the turn finishes.
    trace.phase = 'tool'
  } else {
    // Matches by id first, then takes the oldest running call of the same name. An end without a
    // start gets an entry of its own, which lasts 0 ms. Without the check of `toolCallId`, an
    // event lacking an id would match any running call that lacks one, whatever its name.
    const call =
      running.find(({ id }) => toolCallId && id === toolCallId) ??
      running.find((call) => call.name === name) ??
      addCall(trace, event)
    call.status = status
    call.endedAt = at
    call.change = event.change
    if (status === 'error' && detail) call.note = detail
  }
}

/** The finish reasons of an incomplete reply. With "tool_calls", the turn has reached its limit of tool rounds. */
const UNFINISHED = new Map([
  ['length', 'Cut off: the reply reached the length limit'],
  ['content_filter', "Cut off by the service's content filter"],
  ['tool_calls', 'Stopped at the limit of tool rounds — ask the model to continue'],
])

export function finishTrace(
  trace: ChatTurnTrace,
  now: number,
  failed: boolean,
  finishReason?: string | null,
): void {
  trace.phase = failed ? 'error' : 'done'
  trace.endedAt = now
  // Stays undefined for a missing reason and for one that isn't in the map.
  trace.unfinished = UNFINISHED.get(finishReason ?? '')
  // Calls that never reported an end take the outcome of the turn, so that no row goes on reading
  // "running".
  for (const call of callsOf(trace)) {
    if (call.status !== 'running') continue
    call.status = failed ? 'error' : 'ok'
    call.endedAt = now
  }
}

/**
 * Gives the text for the current phase, and an empty string once the turn is done or has failed.
 */
export function activityLabel({ phase, entries, lastStartName = '' }: ChatTurnTrace): string {
  if (phase === 'thinking') return 'Thinking…'
  if (phase === 'responding') return 'Responding…'
  if (phase !== 'tool') return ''
  // Counts the unbroken run of calls to the latest tool at the end of the list, finished ones
  // included. For read, write, write, `lastOther` is 0 and the count is 3 - 1 - 0 = 2.
  const lastOther = entries.findLastIndex((entry) => entry.kind !== 'call' || entry.name !== lastStartName)
  const count = entries.length - 1 - lastOther
  const label = callLabel(lastStartName, 'running')
  return count > 1 ? `${label} (${count})…` : `${label}…`
}

export function traceSummary(trace: ChatTurnTrace, now: number): { failed: boolean; text: string } {
  // While the turn runs, `now` stands in for its end, so the duration grows with each call.
  const duration = formatDuration((trace.endedAt ?? now) - trace.startedAt)
  if (trace.unfinished) return { failed: true, text: `${trace.unfinished} · ${duration}` }
  const calls = callsOf(trace)
  if (calls.length === 0) {
    const failed = trace.phase === 'error'
    return { failed, text: `${failed ? 'Failed' : 'Done'} · ${duration}` }
  }
  const made = calls.filter(({ change }) => change === 'made').length
  const declined = calls.filter(({ change }) => change === 'declined').length
  // A declined call is expected to have the status "error" too, so it is subtracted here to avoid
  // counting it twice. With one made and one declined, this gives 1 - 1 = 0 failures.
  const failures = calls.filter(({ status }) => status === 'error').length - declined
  if (declined + failures === 0)
    return { failed: false, text: `Used ${countNoun(calls.length, 'tool')} · ${duration}` }
  const parts = [
    made > 0 && `${countNoun(made, 'change')} made`,
    declined > 0 && `${declined} declined`,
    failures > 0 && `${countNoun(failures, 'tool')} failed`,
  ]
  // Declined changes alone count as a failure only if no change was made.
  return { failed: failures > 0 || made === 0, text: `${parts.filter(Boolean).join(', ')} · ${duration}` }
}

export function traceRows({ entries }: ChatTurnTrace): { icon: string; text: string }[] {
  return entries.map((entry) => {
    if (entry.kind === 'notice') {
      // A leading ✓ or ✗ followed by a space becomes the icon: "✗ Denied" gives "✗" and "Denied".
      // The `s` flag keeps the later lines of a longer notice.
      const [, icon = 'ℹ', text = ''] = /^(?:([✓✗]) )?(.*)$/s.exec(entry.text) ?? []
      return { icon, text }
    }
    const { name, status, startedAt, endedAt, text = callLabel(name, status), note } = entry
    const duration = endedAt === undefined ? 'running' : formatDuration(endedAt - startedAt)
    return { icon: status === 'error' ? '✗' : '✓', text: [text, duration, note].filter(Boolean).join(' — ') }
  })
}

export function formatDuration(milliseconds: number): string {
  // The clock can be set back during a turn, so a negative duration becomes 0.
  const rounded = Math.max(0, Math.round(milliseconds))
  if (rounded < 1000) return `${rounded} ms`
  const seconds = Math.round(rounded / 1000)
  // The seconds are rounded before they are split, which avoids "1m 60s": 119,600 ms become 120 s
  // and read "2m 0s".
  return seconds < 60 ? `${seconds}s` : `${Math.floor(seconds / 60)}m ${seconds % 60}s`
}

function callLabel(name: string, status: CallEntry['status']) {
  const [present, past] = TOOL_LABELS.get(name) ?? [`Using ${name}`, `Used ${name}`]
  // A failed call keeps the present form, since "Wrote file" would claim a success.
  return status === 'ok' ? past : present
}

function countNoun(count: number, noun: string) {
  return `${count} ${noun}${count === 1 ? '' : 's'}`
}

/**
 * The array is new but its entries are those of the trace, so changing a call here changes the
 * trace.
 */
function callsOf(trace: ChatTurnTrace) {
  return trace.entries.filter((entry) => entry.kind === 'call')
}

function addCall(trace: ChatTurnTrace, { name, at, toolCallId }: ToolEvent) {
  const call: CallEntry = { kind: 'call', name, status: 'running', startedAt: at, id: toolCallId }
  trace.entries.push(call)
  return call
}
