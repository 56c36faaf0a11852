// Builds and applies the edits of a table, enum or EDT session.
import { refuse } from '@tarn-forge/common/ipc-result'
import { sameName } from '@tarn-forge/common/model-rules'
import { findFieldNameProblem } from '@tarn-forge/common/xpp-names'
import { EDT_BASE_TYPES } from '../../metadata-record'
import {
  type AddNodeCommand,
  composeCommands,
  type DesignerCommand,
  type ReparentNodeCommand,
  type SetPropertyCommand,
  type SetRawCommand,
  type SingleCommand,
} from '../commands'
import {
  type CanvasNode,
  NEUTRAL_GEOMETRY,
  type PropertyBag,
  type PropertyChanges,
  type PropertyValue,
} from '../document'
import { checkNumber } from '../inspector'
import { checkName, type IsNameTaken, uniqueName } from '../names'
import { APPLIED, accept, type DesignerResult, refuseUnknownNode } from '../result'
import { type ApplyMode, clampIndex, createHistory, takeNodeId } from '../session'
import {
  ENUM_ELEMENT_NODE_TYPE,
  type ListedNode,
  STRUCTURED_ROOT_NODE_ID,
  TABLE_FIELD_NODE_TYPE,
} from './documents'
import { changedWithEdt, findContradiction } from './edt-document'
import { newElementProperties } from './enum-document'
import { followField } from './field-references'
import { deriveFieldType } from './field-type'
import {
  listedNodes,
  locateNode,
  propertyValue,
  type StructuredDesignerSession as Session,
} from './structured-session'
import type { LoadedTable } from './table-document'

/**
 * One applier serves edits, undo and redo. It receives single commands with a mode and answers
 * each with a result, so the functions below differ between an edit and a replay only where they
 * test for 'edit'.
 */
export const {
  apply: applyDesignerCommand,
  undo: undoDesignerCommand,
  redo: redoDesignerCommand,
} = createHistory(applyOne)

/**
 * Shared by building and applying, so an EDT gives the same refusal whether the add command was
 * made here or handed in.
 */
const NO_LIST = refuse('the EDT designer has a fixed single node')

/** The table's references to a field follow its new name. */
export function makeSetPropertyCommand(
  session: Session,
  nodeId: string,
  key: string,
  value?: PropertyValue,
): DesignerResult<DesignerCommand> {
  const node = locateNode(session, nodeId)
  if (!node) return refuseUnknownNode(nodeId)
  // The previous value is read while the command is built, not when it is applied. A command kept
  // back while the same property is edited would carry a stale one.
  const set = (key: string, value: PropertyValue | undefined): SetPropertyCommand => {
    return { type: 'set-property', nodeId, key, value, previousValue: propertyValue(session, node, key) }
  }
  if (session.kind !== 'table') {
    const contradiction = session.kind === 'edt' && findContradiction(session, key, value)
    if (contradiction) return refuse(contradiction)
    const isExtensible = session.kind === 'enum' && key === 'IsExtensible' && value === true
    // Making an enum extensible also turns UseEnumValue off, as validation rejects the two
    // together. Turning IsExtensible off again leaves UseEnumValue as it is.
    const changes =
      session.kind === 'edt'
        ? changedWithEdt(session, key, value)
        : isExtensible
          ? { UseEnumValue: false }
          : {}
    const others = Object.entries(changes).map(([other, value]) => set(other, value))
    // Changes that would set the value already there are dropped. An enum without UseEnumValue
    // still gets an explicit false, because undefined differs from false.
    return accept(
      composeCommands(set(key, value), ...others.filter((other) => other.value !== other.previousValue)),
    )
  }
  // Nothing has been applied yet, so followField still sees the old name on the node and gets the
  // new one as an argument.
  if (key === 'Name' && node.listed && value !== undefined)
    return accept(composeCommands(set(key, value), ...followField(session, node.listed, `${value}`)))
  // A follower replaces or clears a value that the field has, and it is dropped when that value is
  // missing or already right. A field without EnumType therefore gets none here, even if its new
  // EDT names an enum.
  const followers = Object.entries(changedWithType(session, node.properties, key, value))
    .filter(([follower, value]) => ![undefined, value].includes(node.properties[follower]))
    .map(([follower, value]) => set(follower, value))
  return accept(composeCommands(set(key, value), ...followers))
}

/**
 * Returns the values that other properties must have, if any, when a field gets an EDT or an enum: `EnumType` takes
 * precedence over the EDT, and the field would otherwise contradict itself. Only the session's known EDTs count.
 */
function changedWithType(
  { edts }: LoadedTable,
  { ExtendedDataType }: PropertyBag,
  key: string,
  value: PropertyValue | undefined,
): PropertyChanges {
  // The map is searched with a lower-case name, so its keys must be lower case. A missing name is
  // looked up as an empty string.
  const edtOf = (name: PropertyValue | undefined) => edts.get(`${name ?? ''}`.toLowerCase())
  if (key === 'EnumType' && value) {
    // With Status known as an EDT of the enum State, choosing State keeps the EDT and choosing
    // NoYes clears it. An unknown EDT has no enum to compare, so it is cleared too.
    const isSame = sameName(edtOf(ExtendedDataType)?.enumType ?? '', `${value}`)
    return { StringSize: undefined, ExtendedDataType: isSame ? ExtendedDataType : undefined }
  }
  const edt = key === 'ExtendedDataType' ? edtOf(value) : undefined
  if (!edt) return {}
  // For an EDT that names no enum, enumType is undefined and so clears the field's EnumType.
  // StringSize survives only with a string EDT.
  return { EnumType: edt.enumType, ...(edt.baseType !== 'string' && { StringSize: undefined }) }
}

/**
 * An empty name is treated like a missing one and replaced by a free name. A given name is not
 * checked until addNode applies the command. Without an index the node goes to the end.
 */
export function makeAddNodeCommand(
  session: Session,
  index?: number,
  name?: string,
): DesignerResult<AddNodeCommand> {
  if (session.kind === 'edt') return NO_LIST
  const node = snapshotOf(session, {
    id: takeNodeId(session),
    name: name || uniqueName(session.kind === 'table' ? 'NewField' : 'NewElement', takenNames(session)),
    properties: session.kind === 'enum' ? newElementProperties(session.document) : {},
  })
  return accept({ type: 'add-node', node, index: index ?? listedNodes(session).length })
}

/** The table's references to a removed field go with it. */
export function makeRemoveNodeCommand(session: Session, nodeId: string): DesignerResult<DesignerCommand> {
  // An unknown id gives -1, and reading the list at -1 gives undefined, which the next check
  // refuses. An EDT has an empty list, so it ends there as well.
  const index = positionOf(session, nodeId)
  const node = listedNodes(session)[index]
  if (!node) return refuseUnknownNode(nodeId)
  const references = session.kind === 'table' ? followField(session, node) : []
  const remove = { type: 'remove-node', node: snapshotOf(session, node), parentId: null, index } as const
  return accept(composeCommands(...references, remove))
}

/**
 * The index is the wanted position in the finished list. Its range is checked in reorder, so
 * building succeeds even for an index that applying will refuse.
 */
export function makeReorderCommand(
  session: Session,
  nodeId: string,
  index: number,
): DesignerResult<ReparentNodeCommand> {
  const previousIndex = positionOf(session, nodeId)
  if (previousIndex < 0) return refuseUnknownNode(nodeId)
  return accept({
    type: 'reparent-node',
    nodeId,
    parentId: null,
    index,
    previousParentId: null,
    previousIndex,
  })
}

function applyOne(session: Session, command: SingleCommand, mode: ApplyMode): DesignerResult {
  switch (command.type) {
    case 'set-property':
      return setProperty(session, command, mode)
    case 'set-raw':
      return setRaw(session, command)
    case 'add-node':
      return addNode(session, command, mode)
    case 'remove-node':
      return removeNode(session, command.node.id)
    case 'reparent-node':
      return reorder(session, command)
    case 'move-node':
      return refuse('structured designers have no canvas geometry')
  }
}

function setProperty(
  session: Session,
  { nodeId, key, value }: SetPropertyCommand,
  mode: ApplyMode,
): DesignerResult {
  const node = locateNode(session, nodeId)
  if (!node) return refuseUnknownNode(nodeId)
  // Name and BaseType are stored beside the property bag, so they must branch off before the
  // descriptor lookup and the write to the bag.
  if (key === 'Name') return rename(session, node.listed, value, mode)
  if (key === 'BaseType') return setBaseType(session, String(value ?? ''), mode)
  const descriptor = node.descriptors.find((candidate) => candidate.key === key)
  if (!descriptor) return refuse(`property "${key}" has no descriptor for this node`)
  // Numbers are checked for edits only. Undo and redo must be able to put back whatever the file
  // contained, even a value that an edit could not enter.
  const checked = mode === 'edit' ? checkNumber(descriptor, value) : APPLIED
  if (!checked.ok) return checked
  // Clearing removes the key instead of storing undefined, so the bag holds no entry for an unset
  // property.
  if (value === undefined) delete node.properties[key]
  else node.properties[key] = value
  if (session.kind === 'table') {
    // The type is stored on the field but derived from its properties and raw node, so it has to
    // be renewed after a change. The inspector reads it to decide whether to offer StringSize.
    const field = session.document.fields.find(({ id }) => id === nodeId)
    if (field) field.type = deriveFieldType(field.properties, session.nodeRaw.get(nodeId))
  }
  return APPLIED
}

/**
 * Validation and merging read a table's root from the session, so replacing it there is enough for
 * both to see the change.
 */
function setRaw(session: Session, { nodeId, raw }: SetRawCommand): DesignerResult {
  if (nodeId === STRUCTURED_ROOT_NODE_ID) session.root = raw
  else if (session.kind === 'table') session.nodeRaw.set(nodeId, raw)
  return APPLIED
}

function rename(
  session: Session,
  node: ListedNode | undefined,
  value: unknown,
  mode: ApplyMode,
): DesignerResult {
  if (!node) return refuse('the element itself cannot be renamed from the designer')
  const name = nameToApply(session, node.id, value, mode)
  if (!name.ok) return name
  node.name = name.value
  return APPLIED
}

/**
 * An edit must give one of the listed base types in exactly that spelling. A replay skips the
 * check, so an undo can return to an unrecognized type that the file came with.
 */
function setBaseType(session: Session, baseType: string, mode: ApplyMode): DesignerResult {
  if (session.kind !== 'edt') return refuse('BaseType is only editable on an EDT designer')
  if (mode === 'edit' && !EDT_BASE_TYPES.includes(baseType)) {
    return refuse(`"${baseType}" is not a recognized X++ base type`)
  }
  session.document.baseType = baseType
  return APPLIED
}

function addNode(
  session: Session,
  { node: snapshot, index }: AddNodeCommand,
  mode: ApplyMode,
): DesignerResult {
  const { id, type } = snapshot
  // locateNode also knows the root id of an enum or EDT, so a snapshot cannot take that id either.
  if (locateNode(session, id)) return refuse(`duplicate node id "${id}"`)
  if (session.kind === 'edt') return NO_LIST
  if (type !== nodeTypeOf(session)) return refuse(`node type "${type}" is not a "${nodeTypeOf(session)}"`)
  // snapshotOf puts the name among the properties. It is taken out again here because a listed
  // node keeps it in its own field.
  const { Name, ...properties } = snapshot.properties
  const name = nameToApply(session, id, Name, mode)
  if (!name.ok) return name

  const node = { id, name: name.value, properties }
  const position = clampIndex(index, listedNodes(session).length)
  if (session.kind === 'enum') session.document.elements.splice(position, 0, node)
  else
    session.document.fields.splice(position, 0, {
      ...node,
      type: deriveFieldType(properties, session.nodeRaw.get(id)),
    })
  return APPLIED
}

function removeNode(session: Session, nodeId: string): DesignerResult {
  const position = positionOf(session, nodeId)
  if (position < 0) return refuseUnknownNode(nodeId)
  // Only the list entry goes. The raw node of a table field stays in nodeRaw, where addNode finds
  // it by id when an undo brings the field back.
  listedNodes(session).splice(position, 1)
  return APPLIED
}

function reorder(
  session: Session,
  { nodeId, index, parentId, previousParentId }: ReparentNodeCommand,
): DesignerResult {
  if (parentId !== null || previousParentId !== null)
    return refuse('structured designers only support root-level reorder')
  const nodes = listedNodes(session)
  const position = positionOf(session, nodeId)
  if (position < 0) return refuseUnknownNode(nodeId)
  // This refuses a negative, fractional or too large index. With two nodes, 2 is already out of
  // range, whereas addNode would accept it as the end.
  if (!nodes[index]) return refuse(`reorder index ${index} is out of range`)
  // The inner splice runs first, so the index applies to the list without the moved node: taking A
  // from A, B, C to index 2 leaves B, C and then gives B, C, A.
  nodes.splice(index, 0, ...nodes.splice(position, 1))
  return APPLIED
}

function nameToApply(
  session: Session,
  nodeId: string,
  value: unknown,
  mode: ApplyMode,
): DesignerResult<string> {
  // A replay takes the name unchecked, since a file may hold duplicate or invalid names that an
  // undo has to restore.
  if (mode !== 'edit') return accept(String(value))
  const problem = session.kind === 'table' ? findFieldNameProblem(String(value)) : undefined
  return problem ? refuse(problem) : checkName(value, takenNames(session, nodeId))
}

/**
 * Only the listed name is lower-cased, so the callback expects its argument in lower case. Leaving
 * out the node's own id lets A be renamed to a.
 */
function takenNames(session: Session, exceptId?: string): IsNameTaken {
  return (name) =>
    listedNodes(session).some((node) => node.id !== exceptId && node.name.toLowerCase() === name)
}

function positionOf(session: Session, nodeId: string): number {
  return listedNodes(session).findIndex(({ id }) => id === nodeId)
}

/**
 * Any kind but a table counts as an enum here, so callers have to turn an EDT away first.
 */
function nodeTypeOf({ kind }: Session): string {
  return kind === 'table' ? TABLE_FIELD_NODE_TYPE : ENUM_ELEMENT_NODE_TYPE
}

/**
 * The properties are copied into a new object, so later edits of the node do not alter the command
 * that holds this snapshot.
 */
function snapshotOf(session: Session, { id, name, properties }: ListedNode): CanvasNode {
  return {
    id,
    type: nodeTypeOf(session),
    parentId: null,
    children: [],
    geometry: NEUTRAL_GEOMETRY,
    zIndex: 0,
    properties: { Name: name, ...properties },
  }
}
