import { closeIcon } from '../widgets/icon'
import {
  actionAt,
  hasSameContent,
  type RowAction,
  type RowContent,
  replaceRowContent,
} from '../widgets/tree-row-content'
import { createVirtualList, ROW_HEIGHT } from '../widgets/virtual-list'
import type { DesignerPanelSession } from './panel-session'

export interface NodeRow {
  /** The node's id. Rows that aren't nodes have a key with a space, which no id has. */
  key: string
  kind: 'node' | 'heading' | 'message'
  level: number
  /** Called only for the rows on screen. */
  content(): RowContent
}

/** Moves a node among its siblings. */
interface MoveAction extends RowAction {
  isMove: true
}

const isMove = (action: RowAction): action is MoveAction => 'isMove' in action

/** The rows of a table, an enum, an EDT or a form's control tree. */
export function createNodeList(label: string, select: (nodeId: string) => void) {
  const shownContent = new WeakMap<HTMLElement, RowContent>()
  let shownRows: NodeRow[] = []
  /**
   * The last move by mouse, and where its button was. Another row is there afterwards, but until the pointer leaves the
   * place, further clicks move the same node.
   */
  let lastMove: { key: string; tooltip: string; place: DOMRect } | undefined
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
      if (action && !action.disabled) {
        if (isMove(action)) {
          setLastMove({
            key,
            tooltip: action.tooltip,
            place: target.closest('button')!.getBoundingClientRect(),
          })
          select(key)
        }
        action.run()
      } else if (!action && selectable) select(key)
    },
  })
  const { element } = list
  element.classList.add('designer-nodes')
  element.addEventListener('pointermove', (event) => {
    if (!isAtLastMove(event)) setLastMove(undefined)
  })
  for (const type of ['pointerleave', 'wheel', 'keydown'])
    element.addEventListener(type, () => setLastMove(undefined), { passive: true })
  // The focus stays with the node that moves.
  element.addEventListener('mousedown', (event) => isAtLastMove(event) && event.preventDefault(), true)
  element.addEventListener('click', repeatMove, true)

  return {
    ...list,
    show(rows: NodeRow[], selectedNodeId: string | undefined) {
      shownRows = rows
      list.show(rows.map(toItem), rows.length * ROW_HEIGHT, selectedNodeId)
    },
  }

  function setLastMove(move: typeof lastMove) {
    lastMove = move
    element.toggleAttribute('data-quick-press', move !== undefined)
  }

  function isAtLastMove({ clientX, clientY }: MouseEvent): boolean {
    if (!lastMove) return false
    const { left, right, top, bottom } = lastMove.place
    return clientX >= left && clientX <= right && clientY >= top && clientY <= bottom
  }

  function repeatMove(event: MouseEvent) {
    if (!isAtLastMove(event)) return
    event.stopPropagation()
    const row = shownRows.find(({ key }) => key === lastMove?.key)
    const action = row?.content().actions?.find(({ tooltip }) => tooltip === lastMove?.tooltip)
    if (action && !action.disabled) action.run()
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
  { move, send }: Pick<DesignerPanelSession, 'move' | 'send'>,
): RowAction[] {
  const position = siblingIds.indexOf(nodeId)
  const moveAction = (glyph: string, tooltip: string, by: number): MoveAction => ({
    icon: { glyph },
    tooltip,
    disabled: siblingIds[position + by] === undefined,
    run: () => move(nodeId, by),
    isMove: true,
  })
  return [
    moveAction('↑', 'Move up', -1),
    moveAction('↓', 'Move down', 1),
    { icon: closeIcon, tooltip: deleteTooltip, run: () => send({ kind: 'remove-node', nodeId }) },
  ]
}
