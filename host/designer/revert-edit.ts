// Takes back edits that an element's file contains, so that they can be undone in its designer.
import {
  composeCommands,
  type DesignerCommand,
  invertCommand,
  membersOf,
  type SingleCommand,
} from '@tarn-forge/xml-metadata/designer/commands'
import {
  type AnyDesignerSession,
  findBaseType,
  findPropertyValue,
  findShownValue,
  isNodeUsed,
} from '@tarn-forge/xml-metadata/designer/node-identity'
import type { RecordedEdit } from './edit-recorder'
import type { EngineDesigner } from './element-designer'
import { isEditedBy } from './intent-fields'
import { indexAt } from './node-place'

/**
 * Reverts a saved edit and returns the command that makes it again. Returns undefined if others have changed the same or
 * use what it has added, or if the type that it replaced is no longer known.
 */
export async function revertEdit(
  engine: EngineDesigner,
  edit: RecordedEdit,
): Promise<DesignerCommand | undefined> {
  const { undoStack, redoStack } = engine.session
  const depth = undoStack.length
  // The references follow the old name again.
  const rename = edit.members.find((member) => member.type === 'set-property' && member.key === 'Name')
  let isReverted = true
  for (const member of rename ? [rename] : edit.members.toReversed())
    isReverted &&= await revertMember(engine, member, edit)
  if (isReverted && !hasLostType(engine.session, edit))
    return invertCommand(composeCommands(...undoStack.splice(depth).flatMap(membersOf)))
  while (undoStack.length > depth) {
    engine.undo()
    redoStack.length = 0
  }
  return undefined
}

/** Whether a field that had neither EDT nor enum before the edit has another type now. */
function hasLostType(session: AnyDesignerSession, { intent, baseType }: RecordedEdit): boolean {
  const isTyped = intent.key === 'EnumType' || intent.key === 'ExtendedDataType'
  return isTyped && baseType !== undefined && findBaseType(session, String(intent.nodeId)) !== baseType
}

async function revertMember(
  engine: EngineDesigner,
  member: SingleCommand,
  { from, intent, replaced }: RecordedEdit,
): Promise<boolean> {
  const { session } = engine
  switch (member.type) {
    case 'set-property': {
      const { nodeId, key, value, previousValue } = member
      if (isEditedBy(intent, member) && replaced !== previousValue) {
        // The command doesn't know what the file had.
        if ((findShownValue(session, nodeId, key) ?? '') !== (value ?? '')) return false
        return (await engine.execute({ kind: 'set-property', nodeId, key, value: replaced ?? '' })).ok
      }
      if (findPropertyValue(session, nodeId, key) !== value) return false
      if (key !== 'Name') break
      // What the file has in place of an extension's values would keep the new name.
      if (session.kind === 'form' && Object.keys(session.extensionBaseValues).length > 0) return false
      return (await engine.execute({ kind: 'set-property', nodeId, key, value: previousValue })).ok
    }
    case 'add-node':
      if (isNodeUsed(session, member.node.id)) return false
      return (await engine.execute({ kind: 'remove-node', nodeId: member.node.id })).ok
    case 'reparent-node': {
      if (!from) return false
      const { nodeId } = member
      const kind = session.kind === 'form' ? 'reparent' : 'reorder'
      const index = indexAt(session, from, nodeId)
      return (await engine.execute({ kind, nodeId, parentId: from.parentId, index })).ok
    }
    case 'move-node':
      break
    // What was deleted, and the references to it, can't be told from what others have deleted.
    default:
      return false
  }
  session.redoStack.push(invertCommand(member))
  const reverted = engine.redo()
  if (!reverted.ok) session.redoStack.pop()
  return reverted.ok
}
