// Keeps each quick filter connected to a grid.
import { composeCommands, type DesignerCommand, membersOf, type SetPropertyCommand } from '../commands'
import type { CanvasDocument, CanvasNode, PropertyValue } from '../document'
import type { FormDesignerSession } from './form-designer-session'
import { childIdsOf, collectSubtrees, controlsOf, findNode, nodeName } from './form-nodes'

export const QUICK_FILTER_TYPE = 'QuickFilter'
const GRID_TYPE = 'Grid'

const isGrid = ({ type }: CanvasNode) => type === GRID_TYPE

export function gridsOf(document: CanvasDocument): CanvasNode[] {
  return controlsOf(document).filter(isGrid)
}

/** Returns the controls inside the grid with this name. */
export function columnsOf(document: CanvasDocument, gridName: PropertyValue | undefined): CanvasNode[] {
  const name = `${gridName ?? ''}`.toLowerCase()
  const grid = gridsOf(document).find((node) => nodeName(node).toLowerCase() === name)
  return grid ? collectSubtrees(document, grid.children) : []
}

/**
 * Returns the grid for a new quick filter at this position: the one that is or contains the anchor, otherwise the next
 * one below the filter or else above it, in the innermost container that has one.
 */
export function nearestGrid(
  document: CanvasDocument,
  parentId: string | null,
  index: number,
  anchorId: string | null = parentId,
): CanvasNode | undefined {
  for (let node = findNode(document, anchorId); node; node = findNode(document, node.parentId))
    if (isGrid(node)) return node
  const siblings = childIdsOf(document, parentId) ?? []
  const below = collectSubtrees(document, siblings.slice(index)).find(isGrid)
  const nearest = below ?? collectSubtrees(document, siblings.slice(0, index)).findLast(isGrid)
  const parent = findNode(document, parentId)
  if (nearest || !parent) return nearest
  const position = childIdsOf(document, parent.parentId)!.indexOf(parent.id)
  return nearestGrid(document, parent.parentId, position)
}

/** Sets the grid of a quick filter. A default column that the grid lacks is cleared. */
export function makeTargetCommand(
  { document }: FormDesignerSession,
  { id: nodeId, properties }: CanvasNode,
  value: PropertyValue | undefined,
): DesignerCommand {
  const { TargetControl, DefaultColumn } = properties
  const set: SetPropertyCommand = {
    type: 'set-property',
    nodeId,
    key: 'TargetControl',
    value,
    previousValue: TargetControl,
  }
  const column = `${DefaultColumn ?? ''}`.toLowerCase()
  if (!column || columnsOf(document, value).some((node) => nodeName(node).toLowerCase() === column))
    return set
  return composeCommands(set, {
    type: 'set-property',
    nodeId,
    key: 'DefaultColumn',
    previousValue: DefaultColumn,
  })
}

/** Lets a command that adds a grid connect it to the quick filters that have none. */
export function withFiltersOfNewGrid(
  { document }: FormDesignerSession,
  command: DesignerCommand,
): DesignerCommand {
  const members = membersOf(command)
  const added = members.find((member) => member.type === 'add-node' && isGrid(member.node))
  if (added?.type !== 'add-node') return command
  const filters = controlsOf(document).filter(
    ({ type, origin, properties }) =>
      type === QUICK_FILTER_TYPE && origin !== 'extension' && !properties.TargetControl,
  )
  return composeCommands(
    ...members,
    ...filters.map(
      ({ id: nodeId, properties }): SetPropertyCommand => ({
        type: 'set-property',
        nodeId,
        key: 'TargetControl',
        value: nodeName(added.node),
        previousValue: properties.TargetControl,
      }),
    ),
  )
}
