// Takes back edits that an element's file contains, so that they can be undone in its designer.
import {
  composeCommands,
  type DesignerCommand,
  invertCommand,
  membersOf,
  type SingleCommand,
} from '@tarn-forge/xml-metadata/designer/commands'
import { findPropertyValue, findShownValue } from '@tarn-forge/xml-metadata/designer/node-identity'
import type { RecordedEdit } from './edit-recorder'
import type { EngineDesigner } from './element-designer'
import { isEditedBy } from './intent-fields'
import { indexAt } from './node-place'

/** Reverts a saved edit and returns the command that makes it again, or undefined if others have changed the same. */
export async function revertEdit(
  engine: EngineDesigner,
  edit: RecordedEdit,
): Promise<DesignerCommand | undefined> {
  const { undoStack, redoStack } = engine.session
  const depth = undoStack.length
  // The references follow the old name again.
  const rename = edit.members.find((member) => member.type === 'set-property' && member.key === 'Name')
  for (const member of rename ? [rename] : edit.members.toReversed()) {
    if (await revertMember(engine, member, edit)) continue
    while (undoStack.length > depth) {
      engine.undo()
      redoStack.length = 0
    }
    return undefined
  }
  return invertCommand(composeCommands(...undoStack.splice(depth).flatMap(membersOf)))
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
