/*
 * Carries out edit commands on a form session, and undoes and redoes them. One function handles
 * all three: `createHistory` calls it with a single command and a mode. The checks on names,
 * numbers and placement run only in `edit` mode, while the read-only checks on nodes don't depend
 * on the mode. Each handler makes its checks before it touches the document, so a refused command
 * leaves the nodes and their order as they were.
 */
import { refuse } from '@tarn-forge/common/ipc-result'
import type {
  AddNodeCommand,
  ReparentNodeCommand,
  SetPropertyCommand,
  SetRawCommand,
  SingleCommand,
} from '../commands'
import type { CanvasDocument, CanvasNode } from '../document'
import { checkNumber } from '../inspector'
import { checkName } from '../names'
import { APPLIED, type DesignerResult, refuseUnknownNode } from '../result'
import { type ApplyMode, clampIndex, createHistory } from '../session'
import { STRUCTURED_ROOT_NODE_ID } from '../structured/documents'
import type { FormDesignerSession } from './form-designer-session'
import {
  checkEditable,
  checkFormDrop,
  checkReparent,
  DESIGN_NOT_REMOVABLE,
  nameForNewNode,
  takenNames,
} from './form-edit-rules'
import { childIdsOf, FORM_DESIGN_NODE_ID, findNode } from './form-nodes'
import { descriptorsByKey } from './form-widgets'

export const {
  apply: applyFormDesignerCommand,
  undo: undoFormDesignerCommand,
  redo: redoFormDesignerCommand,
} = createHistory(applyCommand)

function applyCommand(session: FormDesignerSession, command: SingleCommand, mode: ApplyMode): DesignerResult {
  // Cleared before anything else, so no path can leave a structure from before the edit.
  session.cachedStructure = undefined
  if (command.type === 'add-node') return addNode(session, command, mode)
  // Handled before the node lookup because the root isn't a canvas node. Saving starts from this
  // root.
  if (command.type === 'set-raw' && command.nodeId === STRUCTURED_ROOT_NODE_ID) {
    session.root = command.raw
    return APPLIED
  }
  // A `remove-node` command carries a whole node, the others just an id. Either way the session's
  // own node is looked up and changed, never the command's.
  const nodeId = command.type === 'remove-node' ? command.node.id : command.nodeId
  const node = findNode(session.document, nodeId)
  if (!node) return refuseUnknownNode(nodeId)
  const editable = checkEditable(session, node)
  if (!editable.ok) return editable
  switch (command.type) {
    case 'set-property':
      return setProperty(session, node, command, mode)
    case 'set-raw':
      return setRaw(node, command)
    case 'remove-node':
      return removeNode(session.document, node)
    case 'reparent-node':
      return reparentNode(session, node, command, mode)
    case 'move-node':
      node.geometry = command.geometry
      return APPLIED
  }
}

/**
 * Needs a descriptor for the key in every mode, but checks numbers and names only for a new edit.
 */
function setProperty(
  session: FormDesignerSession,
  node: CanvasNode,
  { key, value }: SetPropertyCommand,
  mode: ApplyMode,
): DesignerResult {
  const widget = session.registry.get(node.type)
  if (!widget) return refuse('opaque controls have no typed properties (edit them as XML)')
  const descriptor = descriptorsByKey(widget).get(key)
  if (!descriptor) return refuse(`property "${key}" has no descriptor for a "${node.type}" node`)
  const checked = mode === 'edit' ? checkNumber(descriptor, value) : APPLIED
  if (!checked.ok) return checked
  if (key === 'Name' && mode === 'edit') {
    // The node itself is left out of the taken names, so it can keep its name or change only the
    // case.
    const name = checkName(value, takenNames(session, node.type, node.id))
    if (!name.ok) return name
  }
  // Undefined means unset, so the key is removed and `properties` holds no undefined entry for it.
  if (value === undefined) delete node.properties[key]
  else node.properties[key] = value
  return APPLIED
}

function setRaw(node: CanvasNode, { raw }: SetRawCommand): DesignerResult {
  // Builds a new `opaque` object, so whatever still holds the old one keeps the previous XML.
  if (node.opaque) node.opaque = { ...node.opaque, raw }
  return APPLIED
}

function addNode(session: FormDesignerSession, command: AddNodeCommand, mode: ApplyMode): DesignerResult {
  const { document } = session
  // The copy keeps later edits from changing the command. Children are added by commands of their own.
  const node = { ...command.node, children: [], properties: { ...command.node.properties } }
  const editable = checkEditable(session)
  if (!editable.ok) return editable
  // Storing a second node under the same id would replace the first, while its id stayed in a
  // child list.
  if (findNode(document, node.id)) return refuse(`duplicate node id "${node.id}"`)
  if (mode === 'edit') {
    const drop = checkFormDrop(session, node, node.parentId)
    if (!drop.ok) return drop
    // An empty name becomes undefined because `nameForNewNode` only picks a free name for a
    // missing one. A control of type "Grid" without a name would start from "NewGrid".
    const name = nameForNewNode(session, node.type, node.properties.Name || undefined)
    if (!name.ok) return name
    // A redo doesn't choose a name, so the command has to carry it.
    node.properties.Name = command.node.properties.Name = name.value
  }
  // Also looked up on undo and redo, where the placement check is skipped, and before the node is
  // stored.
  const siblings = childIdsOf(document, node.parentId)
  if (!siblings) return refuse(`unknown parent "${node.parentId}"`)
  document.nodes[node.id] = node
  siblings.splice(clampIndex(command.index, siblings.length), 0, node.id)
  return APPLIED
}

/**
 * Removes a single node without children, because deleting a parent alone would leave its
 * descendants in `nodes` with no list that leads to them.
 */
function removeNode(document: CanvasDocument, node: CanvasNode): DesignerResult {
  if (node.id === FORM_DESIGN_NODE_ID) return refuse(DESIGN_NOT_REMOVABLE)
  if (node.children.length > 0)
    return refuse('subtree deletes are composites — use makeFormRemoveNodeCommand')
  detach(document, node)
  delete document.nodes[node.id]
  return APPLIED
}

function reparentNode(
  session: FormDesignerSession,
  node: CanvasNode,
  { parentId, index }: ReparentNodeCommand,
  mode: ApplyMode,
): DesignerResult {
  const allowed = mode === 'edit' ? checkReparent(session, node, parentId) : APPLIED
  if (!allowed.ok) return allowed
  // Found before the node is detached, so that an unknown parent can't leave the node without a
  // place.
  const siblings = childIdsOf(session.document, parentId)
  if (!siblings) return refuse('unknown parent in reparent')
  detach(session.document, node)
  // The index counts the siblings without the node itself. In the list A, B, C, moving A to index
  // 2 first leaves B, C and then gives B, C, A.
  siblings.splice(clampIndex(index, siblings.length), 0, node.id)
  // Set last, since `detach` finds the old list through the previous `parentId`.
  node.parentId = parentId
  return APPLIED
}

/**
 * The node must be in its parent's list, because `splice` would take an index of -1 as the last
 * entry. It stays in `document.nodes`, and the caller either deletes it or places it again.
 */
function detach(document: CanvasDocument, node: CanvasNode) {
  const siblings = childIdsOf(document, node.parentId)!
  siblings.splice(siblings.lastIndexOf(node.id), 1)
}
