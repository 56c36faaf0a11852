// Builds the commands of a form session, each with what its undo needs. Only a new node's id changes the session.
import { refuse } from '@tarn-forge/common/ipc-result'
import type {
  AddNodeCommand,
  DesignerCommand,
  MoveNodeCommand,
  RemoveNodeCommand,
  ReparentNodeCommand,
  SetPropertyCommand,
} from '../commands'
import type { CanvasDocument, CanvasNode, NodeGeometry, PropertyBag, PropertyValue } from '../document'
import { accept, type DesignerResult, refuseUnknownNode } from '../result'
import { clampIndex, takeNodeId } from '../session'
import { geometryFromBag } from './canvas-node-builder'
import { createRawRecord } from './control-types'
import type { FormDesignerSession } from './form-designer-session'
import {
  checkEditable,
  checkFormDrop,
  checkReparent,
  DESIGN_NOT_REMOVABLE,
  nameForNewNode,
} from './form-edit-rules'
import { childIdsOf, DESIGN_TYPE, FORM_DESIGN_NODE_ID, findNode, nodesWithIds } from './form-nodes'

export interface FormAddNodeOptions {
  /** Defaults to the end of the parent's children. */
  index?: number
  name?: string
  properties?: PropertyBag
  /** Places the control absolutely, at the widget's default size. */
  position?: { x: number; y: number }
}

/** Without a value, the command clears the property. */
export function makeFormSetPropertyCommand(
  session: FormDesignerSession,
  nodeId: string,
  key: string,
  value?: PropertyValue,
): DesignerResult<SetPropertyCommand> {
  const node = findNode(session.document, nodeId)
  if (!node) return refuseUnknownNode(nodeId)
  return accept({ type: 'set-property', nodeId, key, value, previousValue: node.properties[key] })
}

export function makeFormMoveCommand(
  session: FormDesignerSession,
  nodeId: string,
  geometry: NodeGeometry,
): DesignerResult<MoveNodeCommand> {
  const node = findNode(session.document, nodeId)
  if (!node) return refuseUnknownNode(nodeId)
  return accept({ type: 'move-node', nodeId, geometry, previousGeometry: node.geometry })
}

export function makeFormAddNodeCommand(
  session: FormDesignerSession,
  widgetType: string,
  parentId: string | null,
  options: FormAddNodeOptions = {},
): DesignerResult<AddNodeCommand> {
  const widget = session.registry.get(widgetType)
  if (!widget) return refuse(`no widget registered for type "${widgetType}"`)
  const editable = checkEditable(session)
  if (!editable.ok) return editable
  if (widgetType === DESIGN_TYPE) return refuse('the form design node already exists')
  const name = nameForNewNode(session, widgetType, options.name)
  if (!name.ok) return name

  const { position } = options
  const { width, height } = widget.defaultSize
  const bounds: PropertyBag = position
    ? { Left: position.x, Top: position.y, Width: width, Height: height }
    : {}
  const node: CanvasNode = {
    id: takeNodeId(session),
    type: widgetType,
    parentId,
    children: [],
    geometry: geometryFromBag(bounds, widget),
    zIndex: 0,
    properties: { Name: name.value, ...options.properties, ...bounds },
    opaque: createRawRecord(widgetType),
  }
  const drop = checkFormDrop(session, node, parentId)
  if (!drop.ok) return drop
  const { length } = childIdsOf(session.document, parentId)!
  return accept({ type: 'add-node', node, index: clampIndex(options.index ?? length, length) })
}

/** A subtree becomes a composite that removes the leaves first, so its undo restores the nodes in document order. */
export function makeFormRemoveNodeCommand(
  { document }: FormDesignerSession,
  nodeId: string,
): DesignerResult<DesignerCommand> {
  const root = findNode(document, nodeId)
  if (!root) return refuseUnknownNode(nodeId)
  if (nodeId === FORM_DESIGN_NODE_ID) return refuse(DESIGN_NOT_REMOVABLE)
  const commands: RemoveNodeCommand[] = []
  function visit(node: CanvasNode, index: number) {
    const snapshot = { ...node, children: [], properties: { ...node.properties } }
    commands.push({ type: 'remove-node', node: snapshot, parentId: node.parentId, index })
    for (const [position, child] of nodesWithIds(document, node.children).entries()) visit(child, position)
  }
  visit(root, positionOf(document, root))
  return accept(commands.length === 1 ? commands[0]! : { type: 'composite', commands: commands.reverse() })
}

/** `index` is the node's position after the move. To reorder a node, pass its current parent. */
export function makeFormReparentCommand(
  session: FormDesignerSession,
  nodeId: string,
  parentId: string | null,
  index: number,
): DesignerResult<ReparentNodeCommand> {
  const node = findNode(session.document, nodeId)
  if (!node) return refuseUnknownNode(nodeId)
  const allowed = checkReparent(session, node, parentId)
  if (!allowed.ok) return allowed
  const previousIndex = positionOf(session.document, node)
  return accept({
    type: 'reparent-node',
    nodeId,
    parentId,
    index,
    previousParentId: node.parentId,
    previousIndex,
  })
}

function positionOf(document: CanvasDocument, node: CanvasNode): number {
  return childIdsOf(document, node.parentId)!.indexOf(node.id)
}
