// Builds the commands of a form session, each with what its undo needs. Only a new node's id changes the session.
import { refuse } from '@tarn-forge/common/ipc-result'
import { isNode } from '../../object-tree'
import {
  type AddNodeCommand,
  type CompositeCommand,
  composeCommands,
  type DesignerCommand,
  type MoveNodeCommand,
  type RemoveNodeCommand,
  type ReparentNodeCommand,
  type SetPropertyCommand,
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
import {
  childIdsOf,
  collectSubtrees,
  DESIGN_TYPE,
  designNodeOf,
  FORM_DESIGN_NODE_ID,
  findNode,
  nodeName,
  nodesWithIds,
} from './form-nodes'
import { clearReferences, renameReferences } from './form-references'
import { CUSTOM_PATTERN, patternIdentity } from './pattern-identities'
import { nearestGrid, QUICK_FILTER_TYPE } from './quick-filters'

export interface FormAddNodeOptions {
  /** Defaults to the end of the parent's children. */
  index?: number
  name?: string
  properties?: PropertyBag
  /** Places the control absolutely, at the widget's default size. */
  position?: { x: number; y: number }
  /** The selected node. A new quick filter belongs to the grid there. */
  anchorId?: string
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

/**
 * Returns the value to set for one that the user entered. An empty text clears the property. Without a value it is
 * reset, which restores an element that the bag doesn't hold, so there the empty text has to stay.
 */
export function valueToSet(node: CanvasNode | undefined, key: string, value?: PropertyValue) {
  return value === '' && !isNode(node?.opaque?.raw[key]) ? undefined : value
}

/** Renames a data source or a control together with everything in the form that refers to it. */
export function makeFormRenameCommand(
  session: FormDesignerSession,
  node: CanvasNode,
  value: PropertyValue | undefined,
): DesignerCommand {
  const rename: SetPropertyCommand = {
    type: 'set-property',
    nodeId: node.id,
    key: 'Name',
    value,
    previousValue: node.properties.Name,
  }
  const references = value === undefined ? [] : renameReferences(session, node, value)
  return composeCommands(rename, ...references)
}

/** Sets the design's pattern together with the version and the style that the platform expects with it. */
export function makeFormPatternCommand(
  { document }: FormDesignerSession,
  value: PropertyValue | undefined,
): CompositeCommand {
  const design = designNodeOf(document)
  const commands = Object.entries(patternProperties(value)).map(
    ([key, entered]): SetPropertyCommand => ({
      type: 'set-property',
      nodeId: design.id,
      key,
      value: valueToSet(design, key, entered),
      previousValue: design.properties[key],
    }),
  )
  return { type: 'composite', commands }
}

function patternProperties(value: PropertyValue | undefined): Record<string, PropertyValue | undefined> {
  if (value === undefined) return { Pattern: undefined, PatternVersion: undefined, Style: undefined }
  const pattern = patternIdentity(String(value))
  // The version and the style of an unknown pattern are up to the user, as is the style without a pattern.
  if (!pattern) return value === '' ? { Pattern: '', PatternVersion: '' } : { Pattern: value }
  const { id, version = '', style = '' } = pattern
  return { Pattern: id, PatternVersion: version, ...(id !== CUSTOM_PATTERN && { Style: style }) }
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
  const { length = 0 } = childIdsOf(session.document, parentId) ?? []
  const index = clampIndex(options.index ?? length, length)
  const grid =
    widgetType === QUICK_FILTER_TYPE && nearestGrid(session.document, parentId, index, options.anchorId)
  const target: PropertyBag = grid ? { TargetControl: nodeName(grid) } : {}
  const node: CanvasNode = {
    id: takeNodeId(session),
    type: widgetType,
    parentId,
    children: [],
    geometry: geometryFromBag(bounds, widget),
    zIndex: 0,
    properties: { Name: name.value, ...target, ...options.properties, ...bounds },
    opaque: createRawRecord(widgetType),
  }
  const drop = checkFormDrop(session, node, parentId)
  if (!drop.ok) return drop
  return accept({ type: 'add-node', node, index })
}

/**
 * The optional references to the node go with it. A subtree is removed with the leaves first, so that an undo
 * restores the nodes in document order.
 */
export function makeFormRemoveNodeCommand(
  session: FormDesignerSession,
  nodeId: string,
): DesignerResult<DesignerCommand> {
  const { document } = session
  const root = findNode(document, nodeId)
  if (!root) return refuseUnknownNode(nodeId)
  if (nodeId === FORM_DESIGN_NODE_ID) return refuse(DESIGN_NOT_REMOVABLE)
  const removals: RemoveNodeCommand[] = []
  function visit(node: CanvasNode, index: number) {
    const snapshot = { ...node, children: [], properties: { ...node.properties } }
    removals.push({ type: 'remove-node', node: snapshot, parentId: node.parentId, index })
    for (const [position, child] of nodesWithIds(document, node.children).entries()) visit(child, position)
  }
  visit(root, positionOf(document, root))
  const references = clearReferences(session, collectSubtrees(document, [nodeId]))
  return accept(composeCommands(...references, ...removals.reverse()))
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
