// Turns the page's intents into the commands of a form session.
import { refuse } from '@tarn-forge/common/ipc-result'
import { fieldsOf, isNonEmptyString, optionalString } from '@tarn-forge/common/type-guards'
import type { DesignerCommand } from '@tarn-forge/xml-metadata/designer/commands'
import {
  BOUNDS_KEYS,
  type CanvasNode,
  type NodeGeometry,
  type PropertyBag,
  type PropertyValue,
} from '@tarn-forge/xml-metadata/designer/document'
import { geometryFromBag } from '@tarn-forge/xml-metadata/designer/form/canvas-node-builder'
import {
  DATA_SOURCE_TYPE,
  FORM_DESIGN_NODE_ID,
  findNode,
} from '@tarn-forge/xml-metadata/designer/form/form-nodes'
import {
  type FormAddNodeOptions,
  type FormDesignerSession,
  makeFormAddNodeCommand,
  makeFormMoveCommand,
  makeFormPatternCommand,
  makeFormRemoveNodeCommand,
  makeFormRenameCommand,
  makeFormReparentCommand,
  makeFormSetPropertyCommand,
  valueToSet,
} from '@tarn-forge/xml-metadata/designer/form/index'
import {
  makeTargetCommand,
  QUICK_FILTER_TYPE,
  withFiltersOfNewGrid,
} from '@tarn-forge/xml-metadata/designer/form/quick-filters'
import { containerAccepts } from '@tarn-forge/xml-metadata/designer/form/widget-registry'
import { accept, type DesignerResult, refuseUnknownNode } from '@tarn-forge/xml-metadata/designer/result'
import {
  optionalIndex,
  optionalValue,
  refuseIntentKind,
  requireIndex,
  type UncheckedIntent,
} from './intent-fields'

type Translation = DesignerResult<DesignerCommand>

/**
 * Only builds a command and leaves the session's document as it is; the caller applies the result.
 */
export function translateFormIntent(session: FormDesignerSession, intent: UncheckedIntent): Translation {
  const nodeId = String(intent.nodeId)
  switch (intent.kind) {
    case 'set-property':
      return setProperty(session, nodeId, String(intent.key), optionalValue(intent.value))
    case 'add-node': {
      const added = addNode(session, intent)
      // Adding a grid can bring changes to quick filters with it, which then belong to the same
      // command and are undone together.
      return added.ok ? accept(withFiltersOfNewGrid(session, added.value)) : added
    }
    case 'remove-node':
      return makeFormRemoveNodeCommand(session, nodeId)
    case 'reorder': {
      const node = findNode(session.document, nodeId)
      if (!node) return refuseUnknownNode(nodeId)
      // A reorder is a move to another index under the same parent, so the node must be found
      // first to learn its parent.
      return makeFormReparentCommand(session, nodeId, node.parentId, requireIndex(intent.index))
    }
    case 'reparent':
      return makeFormReparentCommand(session, nodeId, parentIdOf(intent), requireIndex(intent.index))
    default:
      return refuseIntentKind(intent)
  }
}

/** The geometry decides the position and size that are saved, so an edit of those properties also moves the node. */
function setProperty(
  session: FormDesignerSession,
  nodeId: string,
  key: string,
  given: PropertyValue | undefined,
): Translation {
  // The node can be missing here. The special cases below then don't apply, and the general
  // property command decides the result.
  const node = findNode(session.document, nodeId)
  const value = valueToSet(node, key, given)
  if (nodeId === FORM_DESIGN_NODE_ID && key === 'Pattern')
    return accept(makeFormPatternCommand(session, value))
  // A name goes through the rename command instead of the plain property command.
  if (node && key === 'Name') return accept(makeFormRenameCommand(session, node, value))
  if (node?.type === QUICK_FILTER_TYPE && key === 'TargetControl')
    return accept(makeTargetCommand(session, node, value))
  const set = makeFormSetPropertyCommand(session, nodeId, key, value)
  const widget = node && session.registry.get(node.type)
  if (!set.ok || !widget) return set
  const { geometry, properties } = node
  // Outside absolute mode there are no bounds to keep in step, so setting the property is enough.
  if (geometry.mode !== 'absolute' || !isBoundsKey(key)) return set
  // Leaves the edited key out, so that the old value can't find its way back into the geometry
  // when the property is cleared.
  const { [key]: _cleared, ...others } = properties
  // A number replaces just its own bound: with a width of 200 and a height of 80, setting the
  // width to 120 keeps the height at 80. Any other value, such as a cleared one, has the geometry
  // worked out again from the remaining properties.
  const to: NodeGeometry =
    typeof value === 'number'
      ? { mode: 'absolute', bounds: { ...geometry.bounds, [BOUNDS_KEYS[key]]: value } }
      : geometryFromBag(others, widget)
  const move = makeFormMoveCommand(session, nodeId, to)
  // Both changes form one undo step. If the move is refused, the property isn't set either, as the
  // two would no longer agree.
  return move.ok ? accept({ type: 'composite', commands: [move.value, set.value] }) : move
}

const BUTTON_GROUP = 'ButtonGroup'

/** Other containers and these controls belong beside a grid, although it accepts every control. */
const NO_GRID_COLUMNS = ['QuickFilter', 'Part', 'Progress']

/**
 * Without a parent, the control goes into the anchor or its nearest ancestor that accepts it, or to the top level. One
 * that is made for the control comes first: a new tab page belongs beside the selected one, although that accepts it.
 */
function addNode(session: FormDesignerSession, intent: UncheckedIntent): Translation {
  const { widgetType } = intent
  if (!isNonEmptyString(widgetType)) return refuse('form add-node intents require a palette widgetType')
  const options = addOptionsOf(intent)
  const addTo = (parentId: string | null) => makeFormAddNodeCommand(session, widgetType, parentId, options)
  // A data source goes below the design whatever parent the intent names.
  if (widgetType === DATA_SOURCE_TYPE) return addTo(FORM_DESIGN_NODE_ID)
  // An explicit null also counts as a parent here: it means the top level and skips the search
  // from the anchor.
  if (intent.parentId !== undefined) return addTo(parentIdOf(intent))

  // Decides whether the control may be placed in a grid. Groups are the only containers that may,
  // and a type that the registry doesn't know counts as a column.
  const isColumn =
    widgetType === 'Group' ||
    (session.registry.get(widgetType)?.category !== 'container' && !NO_GRID_COLUMNS.includes(widgetType))
  let candidates: CanvasNode[] = []
  let node = findNode(session.document, optionalString(intent.anchorNodeId) ?? null)
  // Walks from the anchor up to the design, nearest first. A grid that can't take the control
  // empties the list, which also drops everything inside the grid. With a text control in a grid
  // in a group as anchor, a quick filter gets only the group as candidate, whereas a new column
  // gets the control, the grid and the group.
  for (; node && node.id !== FORM_DESIGN_NODE_ID; node = findNode(session.document, node.parentId))
    candidates = node.type === 'Grid' && !isColumn ? [] : [...candidates, node]
  // Only a container that lists the type by name is made for it; one that accepts everything in
  // general has no such list.
  const isMadeForIt = ({ type }: CanvasNode) => {
    const accepts = session.registry.get(type)?.container.accepts
    return Array.isArray(accepts) && accepts.includes(widgetType)
  }
  // Candidates made for the control are tried twice if they refuse it, which is harmless because a
  // refused attempt changes nothing.
  for (const candidate of [...candidates.filter(isMadeForIt), ...candidates]) {
    const command = addTo(candidate.id)
    if (command.ok) return command
    const grouped = addToButtonGroup(candidate)
    if (grouped?.ok) return grouped
  }
  // Without an anchor, or if every candidate refuses, the top level is tried, and its refusal is
  // what the caller gets.
  return addTo(null)

  /** Action panes and their tabs hold buttons only in groups, so a button goes into the last one or a new one. */
  function addToButtonGroup({ id, type, children }: CanvasNode): Translation | undefined {
    const { document, registry } = session
    const holdsButtons = type === 'ActionPane' || type === 'ActionPaneTab'
    // Checks that a button group would take the control before one is created for it.
    if (!holdsButtons || !containerAccepts(registry, BUTTON_GROUP, widgetType as string)) return undefined
    const existing = children.findLast((childId) => findNode(document, childId)?.type === BUTTON_GROUP)
    if (existing !== undefined) return addTo(existing)
    const group = makeFormAddNodeCommand(session, BUTTON_GROUP, id)
    // The new group isn't in the document yet, so the button can't be built inside it. It is built
    // for the top level and then given the group's id as parent and index 0. The group must come
    // first in the composite, because the button's parent has to exist when it is added.
    const button = addTo(null)
    if (!group.ok || !button.ok) return undefined
    const node = { ...button.value.node, parentId: group.value.node.id }
    return accept({ type: 'composite', commands: [group.value, { ...button.value, node, index: 0 }] })
  }
}

/**
 * Values that can't be used are dropped instead of failing the whole intent. A position needs both
 * numbers: x alone gives none.
 */
function addOptionsOf(intent: UncheckedIntent): FormAddNodeOptions {
  const properties: PropertyBag = {}
  for (const [key, unchecked] of Object.entries(fieldsOf(intent.properties))) {
    const value = optionalValue(unchecked)
    if (value !== undefined) properties[key] = value
  }
  const { x, y } = fieldsOf(intent.position)
  const position = typeof x === 'number' && typeof y === 'number' ? { x, y } : undefined
  return {
    index: optionalIndex(intent.index),
    name: optionalString(intent.name),
    properties,
    position,
    anchorId: optionalString(intent.anchorNodeId),
  }
}

function parentIdOf({ parentId }: UncheckedIntent): string | null {
  return optionalString(parentId) ?? null
}

/**
 * An own-property check keeps inherited names such as "constructor" from passing as bounds.
 */
function isBoundsKey(key: string): key is keyof typeof BOUNDS_KEYS {
  return Object.hasOwn(BOUNDS_KEYS, key)
}
