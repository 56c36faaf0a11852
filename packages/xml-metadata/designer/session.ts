// What the structured and the form designer sessions have in common: their state and the undo history.
import { refuse } from '@tarn-forge/common/ipc-result'
import type { XmlNode } from '../object-tree'
import { type DesignerCommand, invertCommand, membersOf, type SingleCommand } from './commands'
import type { RenamedNode } from './names'
import { APPLIED, type DesignerResult } from './result'

export interface DesignerSession {
  /** The file's text and tree as read at open. Every save starts from them, so they are never modified. */
  readonly sourceText: string
  readonly fileRaw: XmlNode
  /** The root element with all edits except those of the nodes. */
  root: XmlNode
  /** The issues that the file had at open. They never block a save. */
  baselineIssueKeys: ReadonlySet<string>
  /** Newest last. */
  readonly undoStack: DesignerCommand[]
  readonly redoStack: DesignerCommand[]
  /** The newest edit that the source text contains. Usually it contains none. */
  lastSourceEdit?: DesignerCommand
  /** The number in the id of the next new node. */
  nextId: number
}

/**
 * An "edit" is checked against all rules. A "restore" (undo, redo, rollback) returns to a state that existed, which
 * may break the naming and placement rules, so it gets only the structural checks.
 */
export type ApplyMode = 'edit' | 'restore'

/** Applies one command to a session's document. It must make all its checks before it changes anything. */
export type CommandApplier<Session> = (
  session: Session,
  command: SingleCommand,
  mode: ApplyMode,
) => DesignerResult

/** Returns the state that every new session starts with. */
export function startSession(sourceText: string, fileRaw: XmlNode, root: XmlNode): DesignerSession {
  return { sourceText, fileRaw, root, baselineIssueKeys: new Set(), undoStack: [], redoStack: [], nextId: 1 }
}

/** Returns the nodes of the file that have another name now or were deleted. */
export function renamedNodes({ undoStack }: Pick<DesignerSession, 'undoStack'>): RenamedNode[] {
  const added = new Set<string>()
  const renamed = new Map<string, RenamedNode>()
  for (const command of undoStack.flatMap(membersOf)) {
    if (command.type === 'add-node') added.add(command.node.id)
    else if (command.type === 'remove-node') {
      const { id: nodeId, type: nodeType, properties } = command.node
      const { oldName = `${properties.Name ?? ''}` } = renamed.get(nodeId) ?? {}
      renamed.set(nodeId, { nodeId, nodeType, oldName })
    } else if (command.type === 'set-property' && command.key === 'Name') {
      const { nodeId, value, previousValue } = command
      const { oldName = `${previousValue ?? ''}` } = renamed.get(nodeId) ?? {}
      renamed.set(nodeId, { nodeId, oldName, newName: `${value ?? ''}` })
    }
  }
  return [...renamed.values()].filter(
    ({ nodeId, oldName, newName }) => !added.has(nodeId) && oldName && newName !== oldName,
  )
}

export function takeNodeId(session: DesignerSession): string {
  return `new${session.nextId++}`
}

/** Builds apply, undo and redo for one kind of session. A refusal leaves the document and both stacks unchanged. */
export function createHistory<Session extends DesignerSession>(applyOne: CommandApplier<Session>) {
  function applyAtomically(session: Session, command: DesignerCommand, mode: ApplyMode): DesignerResult {
    const members = membersOf(command)
    for (const [position, member] of members.entries()) {
      const result = applyOne(session, member, mode)
      if (result.ok) continue
      // Rolling back avoids copying a large document for every composite.
      for (const applied of members.slice(0, position).reverse())
        applyOne(session, invertCommand(applied), 'restore')
      return result
    }
    return APPLIED
  }

  return {
    apply(session: Session, command: DesignerCommand): DesignerResult {
      const result = applyAtomically(session, command, 'edit')
      if (result.ok) {
        session.undoStack.push(command)
        session.redoStack.length = 0
      }
      return result
    },

    undo(session: Session): DesignerResult {
      const command = session.undoStack.at(-1)
      if (!command) return refuse('nothing to undo')
      const result = applyAtomically(session, invertCommand(command), 'restore')
      if (result.ok) session.redoStack.push(...session.undoStack.splice(-1))
      return result
    },

    redo(session: Session): DesignerResult {
      const command = session.redoStack.at(-1)
      if (!command) return refuse('nothing to redo')
      const result = applyAtomically(session, command, 'restore')
      if (result.ok) session.undoStack.push(...session.redoStack.splice(-1))
      return result
    },
  }
}

/** Limits an insert position to a list of this length. */
export function clampIndex(index: number, length: number): number {
  return Math.max(0, Math.min(index, length))
}
