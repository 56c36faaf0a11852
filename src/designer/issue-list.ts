/*
 * Renders messages as a group of rows. `show` compares the new messages with the last ones and
 * replaces the rows only if something differs. A row whose message has a `nodeId` is a button that
 * hands the node and property to `select`; any other row is a plain div.
 */
import type { DesignerIssue } from '@tarn-forge/xml-metadata/designer/issues'
import { h } from '../dom/h'
import { createIcon } from '../widgets/icon'
import { addRowKeys, keepRowFocus } from '../widgets/row-keys'

type Message = Pick<DesignerIssue, 'severity' | 'message' | 'nodeId' | 'propertyKey'>

export const SEVERITY_ICONS = {
  error: { glyph: '×', className: 'text-error' },
  warning: { glyph: '⚠', className: 'text-warning' },
  info: { glyph: 'ℹ', className: 'text-dim' },
}

/** Lists issues, and is hidden while it is empty. Clicking a message selects its node, if it has one. */
export function createIssueList(label: string, select: (nodeId: string, propertyKey?: string) => void) {
  const element = h('div', { className: 'designer-messages', role: 'group', ariaLabel: label })
  let shownJson = ''
  addRowKeys(element)

  function show(messages: Message[]) {
    // Compares by content, since callers build a new array for each draw. An unchanged list keeps
    // its row elements.
    const json = JSON.stringify(messages)
    if (json === shownJson) return
    shownJson = json
    element.hidden = messages.length === 0
    keepRowFocus(element, () => element.replaceChildren(...messages.map(createRow)))
  }

  function createRow({ severity, message, nodeId, propertyKey }: Message) {
    const row =
      nodeId === undefined
        ? h('div')
        : h('button', { type: 'button', onclick: () => select(nodeId, propertyKey) })
    row.className = 'row'
    // Takes the row, even a button, out of the Tab order.
    row.tabIndex = -1
    row.append(createIcon(SEVERITY_ICONS[severity]), ` ${message}`)
    return row
  }

  return { element, show }
}
