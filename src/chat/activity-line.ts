/*
 * Records what happens during one reply and shows it, first as a live label and then as a summary
 * with rows that can be expanded. The returned methods all write to one shared trace; responding
 * and tool events also refresh the label, whereas a notice appears only in the rows. `finish` has
 * to come last, because it replaces the spinner and the label.
 */
import { classNames } from '../dom/class-names'
import { h } from '../dom/h'
import {
  activityLabel,
  applyToolEvent,
  finishTrace,
  markResponding,
  newTurnTrace,
  type ToolEvent,
  traceRows,
  traceSummary,
} from './turn-trace'

export type ActivityLine = ReturnType<typeof startActivity>

/** The live status line under a streaming reply. `finish` turns it into the summary of the turn. */
export function startActivity() {
  const trace = newTurnTrace(Date.now())
  const label = h('span', { className: 'chat-activity-label' }, activityLabel(trace))
  const element = h(
    'div',
    { className: 'chat-activity', role: 'status', ariaLive: 'polite' },
    h('span', { className: 'chat-activity-spinner', ariaHidden: 'true' }),
    label,
  )

  return {
    element,
    markResponding() {
      // Calls the imported function, not this method: a method's own name isn't in scope in its
      // body.
      markResponding(trace)
      updateLabel()
    },
    recordToolEvent(event: Omit<ToolEvent, 'at'>) {
      applyToolEvent(trace, { ...event, at: Date.now() })
      updateLabel()
    },
    addNotice(text: string) {
      trace.entries.push({ kind: 'notice', text, at: Date.now() })
    },
    finish(failed: boolean, finishReason?: string | null) {
      // One time for both calls below, so the trace ends at the moment for which its summary is
      // made.
      const now = Date.now()
      finishTrace(trace, now, failed, finishReason)
      element.className = 'chat-trace-block'
      // The element stops being a live region before the summary is put into it.
      element.role = element.ariaLive = null
      element.replaceChildren(...renderTrace(traceSummary(trace, now), traceRows(trace)))
    },
  }

  function updateLabel() {
    const text = activityLabel(trace)
    // Writing the same text would make a screen reader announce it again for every token.
    if (label.textContent !== text) label.textContent = text
  }
}

function renderTrace({ failed, text }: ReturnType<typeof traceSummary>, rows: ReturnType<typeof traceRows>) {
  const content = [
    h('span', { className: failed ? 'text-error' : 'text-ok' }, failed ? '✗' : '✓'),
    ` ${text}`,
  ]
  // Without rows there is nothing to expand, so the summary isn't a button.
  if (rows.length === 0) return [h('div', { className: 'chat-trace-summary-plain' }, ...content)]

  const list = h(
    'div',
    { className: 'chat-trace', hidden: true },
    ...rows.map(({ icon, text }) =>
      h(
        'div',
        { className: classNames('chat-trace-row', icon === '✗' && 'chat-trace-row-error') },
        h('span', { className: 'chat-trace-icon' }, icon),
        text,
      ),
    ),
  )
  // A text node of its own, so a click can change the arrow without touching the summary.
  const arrow = new Text(' ▸')
  const button = h('button', { className: 'chat-trace-summary', ariaExpanded: 'false' }, ...content, arrow)
  button.onclick = () => {
    list.hidden = !list.hidden
    arrow.data = list.hidden ? ' ▸' : ' ▾'
    button.ariaExpanded = String(!list.hidden)
    list.scrollIntoView({ block: 'nearest' })
  }
  return [button, list]
}
