import {
  type DesignerCommand,
  membersOf,
  type SingleCommand,
} from '@tarn-forge/xml-metadata/designer/commands'
import type { PropertyValue } from '@tarn-forge/xml-metadata/designer/document'
import { findBaseType, findNodeLabel, findShownValue } from '@tarn-forge/xml-metadata/designer/node-identity'
import type { DesignerResult } from '@tarn-forge/xml-metadata/designer/result'
import type { UnrepeatedEdit } from './channels'
import type { EngineDesigner } from './element-designer'
import type { UncheckedIntent } from './intent-fields'
import { type NodePlace, nodePlaceOf } from './node-place'

export interface RecordedEdit {
  /** Edits are repeated in the order of their numbers. */
  number: number
  intent: UncheckedIntent
  /** The session's `nextId` before the edit, with which a repetition gives new nodes the same ids. */
  nextId: number
  /** The names of the node and the property that were edited. */
  nodeLabel?: string
  propertyLabel?: string
  /** The place of a moved or inserted node. */
  from?: NodePlace
  to?: NodePlace
  /** What the edited property had. */
  replaced?: PropertyValue
  /** What `findBaseType` returned for the node. */
  baseType?: string
  /** What the edit did, without the XML of `set-raw` commands. */
  members: SingleCommand[]
  /** The waiting edits that this one has settled. They wait again if it is undone before the next save. */
  settled?: WaitingEdit[]
  /** Set if the user has undone the edit, but the file has changed too much for that. */
  isUndone?: boolean
}

/** An edit that couldn't be made, or not without replacing what others have written. */
export type WaitingEdit = UnrepeatedEdit & { edit: RecordedEdit }

/** Why an edit waits for the user's decision. */
export interface Obstacle {
  reason: string
  /** Whether the user can have the edit made nevertheless. */
  canApply: boolean
}

export type EditRecorder = ReturnType<typeof createEditRecorder>

/** Records the edits of a designer, so that they can be repeated on a later version of its file. */
export function createEditRecorder(engine: EngineDesigner) {
  const { session } = engine
  const { undoStack, redoStack } = session
  const edits = new WeakMap<DesignerCommand, RecordedEdit>()
  const recorder = {
    session,
    /** By the commands in the stacks of the session. */
    edits,
    /** The edits that wait for the user's decision. */
    waiting: [] as WaitingEdit[],
    /** The number of the newest edit. */
    lastNumber: 0,
    execute,
    undo,
    redo,
    lastEdit: () => edits.get(undoStack.at(-1)!)!,
    /** Undoes the last edit as if it had never been made. */
    takeBack() {
      undo()
      redoStack.length = 0
    },
    addWaiting,
    endWait,
  }
  return recorder

  async function execute(intent: UncheckedIntent, number = ++recorder.lastNumber): Promise<DesignerResult> {
    const nodeId = String(intent.nodeId)
    const nodeLabel = findNodeLabel(session, nodeId)
    const properties = engine.inspector(nodeId)?.sections.flatMap(({ rows }) => rows) ?? []
    const propertyLabel = properties.find(({ property }) => property.key === intent.key)?.property.label
    const { nextId } = session
    const from = nodePlaceOf(session, nodeId)
    const replaced = findShownValue(session, nodeId, String(intent.key))
    const baseType = findBaseType(session, nodeId)
    const waiting = recorder.waiting.filter(hasNode)
    const applied = await engine.execute(intent)
    const command = undoStack.at(-1)
    if (!applied.ok || !command) return applied
    const members = membersOf(command).map(withoutRaw)
    const placed = members.find(({ type }) => type === 'reparent-node' || type === 'add-node')
    const to = placed && nodePlaceOf(session, placed.type === 'add-node' ? placed.node.id : nodeId)
    // What the user does now counts, not what the user wanted before the file changed.
    const settled = waiting.filter((one) => setsSameProperty(one.edit.intent, intent) || !hasNode(one))
    const labels = { nodeLabel, propertyLabel }
    const before = { nextId, from, replaced, baseType }
    edits.set(command, { number, intent, ...labels, ...before, to, members, settled })
    endWait(settled)
    return applied
  }

  function hasNode({ edit }: WaitingEdit): boolean {
    return findNodeLabel(session, String(edit.intent.nodeId)) !== undefined
  }

  function undo(): DesignerResult {
    const command = undoStack.at(-1)
    const undone = engine.undo()
    if (undone.ok) recorder.waiting = [...recorder.waiting, ...(edits.get(command!)?.settled ?? [])]
    return undone
  }

  function redo(): DesignerResult {
    const command = redoStack.at(-1)
    const redone = engine.redo()
    const edit = redone.ok && edits.get(command!)
    if (!edit) return redone
    // Some may have been discarded since the undo.
    const numbers = edit.settled?.map(({ number }) => number)
    const settled = recorder.waiting.filter(({ number }) => numbers?.includes(number))
    edits.set(command!, { ...edit, settled })
    endWait(settled)
    return redone
  }

  function addWaiting(edit: RecordedEdit, { reason, canApply }: Obstacle) {
    const earlier = recorder.waiting.find((one) => setsSameProperty(one.edit.intent, edit.intent))
    // Only the last value counts, and only the first edit knows what the file had.
    const combined = earlier ? { ...earlier.edit, intent: edit.intent, isUndone: edit.isUndone } : edit
    // It can be an edit that is made for the first time.
    const message = `${describe(combined)} was not ${edit.isUndone ? 'undone' : 'applied'}: ${reason}.`
    const others = recorder.waiting.filter((one) => one !== earlier)
    recorder.waiting = [...others, { number: combined.number, message, canApply, edit: combined }]
  }

  function endWait(settled: WaitingEdit[]) {
    recorder.waiting = recorder.waiting.filter((one) => !settled.includes(one))
  }
}

export function fileHas(value: unknown): Obstacle {
  return { reason: `the file now has ${quote(value)}`, canApply: true }
}

function setsSameProperty(one: UncheckedIntent, other: UncheckedIntent): boolean {
  return (
    [one, other].every(({ kind }) => kind === 'set-property') &&
    one.nodeId === other.nodeId &&
    one.key === other.key
  )
}

function withoutRaw(member: SingleCommand): SingleCommand {
  return member.type === 'set-raw' ? { ...member, raw: {}, previousRaw: {} } : member
}

function describe({ intent, nodeLabel, propertyLabel, members }: RecordedEdit): string {
  const { kind, key, value } = intent
  if (kind === 'set-property') return `Setting "${propertyLabel ?? key}" of "${nodeLabel}" to ${quote(value)}`
  if (kind === 'remove-node') return `Deleting "${nodeLabel}"`
  const added = members.find((member) => member.type === 'add-node')
  return added ? `Adding "${added.node.properties.Name}"` : `Moving "${nodeLabel}"`
}

function quote(value: unknown): string {
  return value === undefined || value === null || value === '' ? 'no value' : `"${value}"`
}
