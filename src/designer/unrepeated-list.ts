/*
 * Turns a list of waiting edits into rows, and the user's choice into a message. A button only
 * sends the edit's number through the session; nothing here removes the row. It goes when `show`
 * gets a list without that edit.
 */
import type { UnrepeatedEdit } from '../../host/designer/channels'
import { h } from '../dom/h'
import { toolButton } from '../widgets/buttons'
import { createIcon } from '../widgets/icon'
import { SEVERITY_ICONS } from './issue-list'
import type { DesignerPanelSession } from './panel-session'

/** Lists the edits that don't fit the changed file, until the user applies or discards them. */
export function createUnrepeatedList(session: DesignerPanelSession) {
  const element = h('div', {
    className: 'designer-messages designer-unrepeated',
    role: 'group',
    ariaLabel: 'Edits that wait for your decision',
  })
  let shownJson = ''

  function createRow({ number, message, canApply }: UnrepeatedEdit) {
    const decide = (label: string, title: string, apply: boolean) =>
      toolButton(label, { title, onclick: () => session.send({ kind: 'decide', edit: number, apply }) })
    return h(
      'div',
      { className: 'row' },
      h('span', { className: 'row-text' }, createIcon(SEVERITY_ICONS.warning), ` ${message}`),
      ...(canApply ? [decide('Apply', 'Make this edit in the changed file', true)] : []),
      decide('Discard', 'Keep what the changed file has', false),
    )
  }

  return {
    element,
    show(edits: UnrepeatedEdit[] = []) {
      // Compares by content, so that an equal list leaves the rows alone, along with the focus on
      // one of their buttons. A missing list counts as empty and clears the rows.
      const json = JSON.stringify(edits)
      if (json === shownJson) return
      shownJson = json
      element.replaceChildren(...edits.map(createRow))
    },
  }
}
