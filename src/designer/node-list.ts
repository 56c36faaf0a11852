import type { DesignerIntent } from '../../host/designer/channels'
import { closeIcon } from '../widgets/icon'
import {
  actionAt,
  hasSameContent,
  type RowAction,
  type RowContent,
  replaceRowContent,
} from '../widgets/tree-row-content'
import { createVirtualList, ROW_HEIGHT } from '../widgets/virtual-list'

export interface NodeRow {
  /** The node's id. Rows that aren't nodes have a key with a space, which no id has. */
  key: string
  kind: 'node' | 'heading' | 'message'
  level: number
  /** Called only for the rows on screen. */
  content(): RowContent
}

/** The rows of a table, an enum, an EDT or a form's control tree. */
export function createNodeList(label: string, select: (nodeId: string) => void) {
  const shownContent = new WeakMap<HTMLElement, RowContent>()
  const list = createVirtualList<ReturnType<typeof toItem>>({
    label,
    render(element, { row }) {
      const content = row.content()
      const previous = shownContent.get(element)
      if (!previous || !hasSameContent(previous, content)) replaceRowContent(element, content)
      shownContent.set(element, content)
      element.className = ROW_CLASSES[row.kind]
      element.title = content.detail ? `${content.label} — ${content.detail}` : content.label
      element.dataset.key = row.key
      if (row.kind === 'node') element.ariaLevel = `${row.level + 1}`
      element.style.setProperty('--depth', `${row.level}`)
    },
    activate: ({ key }) => select(key),
    onClick({ key, selectable }, target, element) {
      const action = actionAt(target, element, shownContent.get(element)!)
      if (action && !action.disabled) action.run()
      else if (!action && selectable) select(key)
    },
  })
  list.element.classList.add('designer-nodes')

  return {
    ...list,
    show: (rows: NodeRow[], selectedNodeId: string | undefined) =>
      list.show(rows.map(toItem), rows.length * ROW_HEIGHT, selectedNodeId),
  }
}

const ROW_CLASSES = { node: 'row', heading: 'row section-heading', message: 'row text-dim' }

function toItem(row: NodeRow, index: number) {
  const { key, kind } = row
  return {
    key,
    row,
    top: index * ROW_HEIGHT,
    height: ROW_HEIGHT,
    selectable: kind === 'node',
    pinned: kind === 'heading',
  }
}

/** The buttons that move a node among its siblings and delete it. */
export function nodeActions(
  nodeId: string,
  siblingIds: string[],
  deleteTooltip: string,
  send: (intent: DesignerIntent) => void,
): RowAction[] {
  const position = siblingIds.indexOf(nodeId)
  const move = (glyph: string, tooltip: string, index: number) => ({
    icon: { glyph },
    tooltip,
    disabled: index < 0 || index >= siblingIds.length,
    run: () => send({ kind: 'reorder', nodeId, index }),
  })
  return [
    move('↑', 'Move up', position - 1),
    move('↓', 'Move down', position + 1),
    { icon: closeIcon, tooltip: deleteTooltip, run: () => send({ kind: 'remove-node', nodeId }) },
  ]
}
