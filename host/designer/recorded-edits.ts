// Records the edits of a designer, so that they can be repeated on a later version of its file.
import { setImmediate } from 'node:timers/promises'
import { refuse } from '@tarn-forge/common/ipc-result'
import {
  type DesignerCommand,
  membersOf,
  type SingleCommand,
} from '@tarn-forge/xml-metadata/designer/commands'
import type { PropertyValue } from '@tarn-forge/xml-metadata/designer/document'
import {
  findNodeLabel,
  findPropertyValue,
  findShownValue,
  keepNodeIds,
  type NodeKeys,
  nodeKeysOf,
} from '@tarn-forge/xml-metadata/designer/node-identity'
import { APPLIED, type DesignerResult } from '@tarn-forge/xml-metadata/designer/result'
import type { UnrepeatedEdit } from './channels'
import type { ElementDesigner, EngineDesigner } from './element-designer'
import { isEditedBy, type UncheckedIntent } from './intent-fields'
import { indexAt, type NodePlace, nodePlaceOf } from './node-place'
import { revertEdit } from './revert-edit'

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
  /** What the edit did, without the XML of `set-raw` commands. */
  members: SingleCommand[]
  /** The waiting edits that this one has settled. They wait again if it is undone before the next save. */
  settled?: WaitingEdit[]
  /** Set if the user has undone the edit, but the file has changed too much for that. */
  isUndone?: boolean
}

type WaitingEdit = UnrepeatedEdit & { edit: RecordedEdit }

/** Everything that the designer of the file's next version needs to go on with the edits. Can be sent as JSON. */
export interface RecordedHistory {
  nodeKeys: NodeKeys
  nextId: number
  lastNumber: number
  /** The edits that the file contains. */
  saved: RecordedEdit[]
  /** How many of these have been undone since. */
  undoneSaved: number
  /** The edits made since. */
  unsaved: RecordedEdit[]
  /** The next one to redo first. */
  undone: RecordedEdit[]
  unrepeated: WaitingEdit[]
}

interface Obstacle {
  reason: string
  /** Whether the user can have the edit made nevertheless. */
  canApply: boolean
}

const UNDO_LOST: Obstacle = {
  reason: 'the file has changed there',
  canApply: false,
}

/** Older edits in the file can't be undone any more once it has changed. */
const MAX_SAVED_EDITS = 100

export function createRecordingDesigner(engine: EngineDesigner): ElementDesigner {
  const { session } = engine
  const { undoStack, redoStack } = session
  const recorded = new WeakMap<DesignerCommand, RecordedEdit>()
  let savedEdits: DesignerCommand[] = []
  let savedKeys = nodeKeysOf(session)
  let unrepeated: WaitingEdit[] = []
  let lastNumber = 0

  const designer: ElementDesigner = {
    ...engine,
    execute: (intent) => (intent.kind === 'decide' ? decide(intent) : executeOrAsk(intent)),
    undo,
    redo,
    snapshot: (history) => engine.snapshot(withUnrepeated(history)),
    content: (history) => engine.content(withUnrepeated(history)),
    // Each command is pushed only once after the same predecessors, so the last one identifies the whole stack.
    isDirty: () => unrepeated.length > 0 || undoStack.at(-1) !== savedEdits.at(-1),
    unrepeatedCount: () => unrepeated.length,
    serializeWithUnrepeated,
    markSaved() {
      savedEdits = [...undoStack]
      savedKeys = keysWith(savedKeys)
      for (const command of undoStack) delete recorded.get(command)?.settled
    },
    recordedHistory,
    repeatHistory,
  }
  return designer

  /** A branch switch can bring nodes back that are missing now, so former ones are kept. */
  function keysWith(former: NodeKeys): NodeKeys {
    const current = nodeKeysOf(session)
    const known = new Set(current.flat())
    return [...former.filter((entry) => !entry.some((part) => known.has(part))), ...current]
  }

  function withUnrepeated<History extends object>(history: History) {
    if (unrepeated.length === 0) return history
    return { ...history, unrepeated: unrepeated.map(({ edit: _edit, ...shown }) => shown) }
  }

  /** Lets the user decide if the property has got another value than the one that the edit replaces. */
  async function executeOrAsk({ replaces, ...intent }: UncheckedIntent): Promise<DesignerResult> {
    const { nodeId, key, value = '' } = intent
    const current = findShownValue(session, String(nodeId), String(key)) ?? ''
    const applied = await execute(intent)
    if (!applied.ok || replaces === undefined || current === replaces || current === value) return applied
    const edit = recorded.get(undoStack.at(-1)!)!
    takeBack()
    addUnrepeated(edit, fileHas(current))
    return applied
  }

  async function execute(intent: UncheckedIntent, number = ++lastNumber): Promise<DesignerResult> {
    const nodeId = String(intent.nodeId)
    const nodeLabel = findNodeLabel(session, nodeId)
    const properties = engine.inspector(nodeId)?.sections.flatMap(({ rows }) => rows) ?? []
    const propertyLabel = properties.find(({ property }) => property.key === intent.key)?.property.label
    const { nextId } = session
    const from = nodePlaceOf(session, nodeId)
    const replaced = findShownValue(session, nodeId, String(intent.key))
    const waiting = unrepeated.filter(hasNode)
    const applied = await engine.execute(intent)
    const command = undoStack.at(-1)
    if (!applied.ok || !command) return applied
    const members = membersOf(command).map(withoutRaw)
    const placed = members.find(({ type }) => type === 'reparent-node' || type === 'add-node')
    const to = placed && nodePlaceOf(session, placed.type === 'add-node' ? placed.node.id : nodeId)
    // What the user does now counts, not what the user wanted before the file changed.
    const settled = waiting.filter((one) => setsSameProperty(one.edit.intent, intent) || !hasNode(one))
    const labels = { nodeLabel, propertyLabel }
    recorded.set(command, { number, intent, nextId, ...labels, from, to, replaced, members, settled })
    endWait(settled)
    return applied
  }

  function hasNode({ edit }: WaitingEdit): boolean {
    return findNodeLabel(session, String(edit.intent.nodeId)) !== undefined
  }

  function endWait(settled: WaitingEdit[]) {
    unrepeated = unrepeated.filter((one) => !settled.includes(one))
  }

  function undo(): DesignerResult {
    const command = undoStack.at(-1)
    const undone = engine.undo()
    if (undone.ok) unrepeated = [...unrepeated, ...(recorded.get(command!)?.settled ?? [])]
    return undone
  }

  function redo(): DesignerResult {
    const command = redoStack.at(-1)
    const redone = engine.redo()
    const edit = redone.ok && recorded.get(command!)
    if (!edit) return redone
    // Some may have been discarded since the undo.
    const numbers = edit.settled?.map(({ number }) => number)
    const settled = unrepeated.filter(({ number }) => numbers?.includes(number))
    recorded.set(command!, { ...edit, settled })
    endWait(settled)
    return redone
  }

  /** Ends the wait of an edit that couldn't be repeated. */
  async function decide({ edit: number, apply }: UncheckedIntent): Promise<DesignerResult> {
    const waiting = unrepeated.find((one) => one.number === number)
    if (!waiting) return refuse('this edit has been decided already')
    if (apply === true) {
      const applied = await repeatFrom(waiting.edit, ++lastNumber)
      if (!applied.ok) return applied
    }
    endWait([waiting])
    // They can be edits of a node that exists again now.
    if (apply === true) await repeatInOrder(takeUnrepeated())
    return APPLIED
  }

  async function serializeWithUnrepeated() {
    const waiting = unrepeated
    const undone = [...redoStack]
    const depth = undoStack.length
    for (const { edit, canApply } of waiting) if (canApply) await repeatFrom(edit, edit.number)
    const saved = await engine.serialize()
    while (undoStack.length > depth && undo().ok);
    redoStack.splice(0, Infinity, ...undone)
    unrepeated = waiting
    return saved
  }

  function takeUnrepeated(): RecordedEdit[] {
    const edits = unrepeated.map(({ edit }) => edit)
    unrepeated = []
    return edits
  }

  async function repeatInOrder(edits: RecordedEdit[]) {
    for (const { settled = [], ...edit } of edits.sort((one, other) => one.number - other.number)) {
      unrepeated.push(...settled)
      const obstacle = await repeat(edit)
      endWait(settled)
      if (obstacle) addUnrepeated(edit, obstacle)
      await setImmediate() // a hundred edits would block the host
    }
  }

  function recordedHistory(): RecordedHistory {
    const firstOther = savedEdits.findIndex((command, index) => command !== undoStack[index])
    const common = firstOther < 0 ? savedEdits.length : firstOther
    const recordsOf = (commands: DesignerCommand[]) => commands.map((command) => recorded.get(command)!)
    return {
      nodeKeys: savedKeys,
      nextId: session.nextId,
      lastNumber,
      saved: recordsOf(savedEdits),
      undoneSaved: savedEdits.length - common,
      unsaved: recordsOf(undoStack.slice(common)),
      undone: recordsOf(redoStack.toReversed()),
      unrepeated,
    }
  }

  /** Call it before anything else. `history` is that of the designer of the file's former version. */
  async function repeatHistory(history: RecordedHistory) {
    session.nextId = history.nextId
    keepNodeIds(session, history.nodeKeys)
    lastNumber = history.lastNumber
    savedKeys = keysWith(history.nodeKeys)
    await restoreSavedEdits(history.saved.slice(-MAX_SAVED_EDITS))

    const notUndone: RecordedEdit[] = []
    for (const edit of history.saved.slice(history.saved.length - history.undoneSaved).reverse()) {
      if (undoStack.length > 0) engine.undo()
      else notUndone.push({ ...edit, isUndone: true })
    }
    await repeatInOrder([...notUndone, ...history.unsaved, ...history.unrepeated.map(({ edit }) => edit)])
    await restoreUndoneEdits(history)
  }

  /** Lets the edits that the file contains be undone: they are reverted here, which shows how, and then redone. */
  async function restoreSavedEdits(saved: RecordedEdit[]) {
    const reverted: DesignerCommand[] = []
    for (const edit of saved.toReversed()) {
      const command = await revertEdit(engine, edit)
      if (!command) break
      recorded.set(command, edit)
      reverted.push(command)
      await setImmediate()
    }
    redoStack.splice(0, Infinity, ...reverted)
    redoAll()
    savedEdits = [...undoStack]
    session.lastSourceEdit = undoStack.at(-1)
  }

  async function restoreUndoneEdits({ undone, undoneSaved, unsaved }: RecordedHistory) {
    const depth = undoStack.length
    const isNext = unsaved.length === 0 && redoStack.length === undoneSaved
    if (isNext) redoAll()
    for (const edit of isNext ? undone.slice(undoneSaved) : undone) if (await repeat(edit)) break
    while (undoStack.length > depth && undo().ok);
  }

  function redoAll() {
    while (redoStack.length > 0) {
      const redone = redo()
      if (!redone.ok) throw new Error(redone.reason)
    }
  }

  /** Makes an edit again, unless the file has changed what it changes. Returns what keeps it from being made. */
  async function repeat(edit: RecordedEdit): Promise<Obstacle | undefined> {
    if (edit.isUndone) return isReverted(edit) ? undefined : UNDO_LOST
    const { kind, nodeId, key, value = undefined } = edit.intent
    if (nodeId !== undefined && findNodeLabel(session, String(nodeId)) === undefined)
      return kind === 'remove-node' ? undefined : { reason: 'the file no longer has it', canApply: false }
    const repeated = await repeatFrom(edit, edit.number)
    if (!repeated.ok) return { reason: repeated.reason, canApply: true }
    if (basisOf(recorded.get(undoStack.at(-1)!)!) === basisOf(edit)) return undefined
    takeBack()
    if (kind !== 'set-property') return { reason: 'the file has changed there', canApply: true }
    const current = findShownValue(session, String(nodeId), String(key))
    return (current ?? '') === (value ?? '') ? undefined : fileHas(current)
  }

  /** Whether the file has what it had before the edit. */
  function isReverted({ members, intent, replaced }: RecordedEdit): boolean {
    const [nodeId, key] = [String(intent.nodeId), String(intent.key)]
    return members.every((member) => {
      if (isEditedBy(intent, member)) return findShownValue(session, nodeId, key) === replaced
      if (member.type === 'set-property')
        return findPropertyValue(session, member.nodeId, member.key) === member.previousValue
      return member.type === 'add-node' && findNodeLabel(session, member.node.id) === undefined
    })
  }

  async function repeatFrom({ intent, nextId, to }: RecordedEdit, number: number): Promise<DesignerResult> {
    const { nextId: laterId } = session
    session.nextId = nextId
    const isPlaced = to !== undefined && typeof intent.index === 'number'
    const index = isPlaced ? indexAt(session, to, String(intent.nodeId)) : intent.index
    const applied = await execute({ ...intent, index }, number)
    session.nextId = Math.max(session.nextId, laterId)
    return applied
  }

  function takeBack() {
    undo()
    redoStack.length = 0
  }

  function addUnrepeated(edit: RecordedEdit, { reason, canApply }: Obstacle) {
    const earlier = unrepeated.find((one) => setsSameProperty(one.edit.intent, edit.intent))
    // Only the last value counts, and only the first edit knows what the file had.
    const combined = earlier ? { ...earlier.edit, intent: edit.intent, isUndone: edit.isUndone } : edit
    unrepeated = unrepeated.filter((one) => one !== earlier)
    // It can be an edit that is made for the first time.
    const message = `${describe(combined)} was not ${edit.isUndone ? 'undone' : 'applied'}: ${reason}.`
    unrepeated.push({ number: combined.number, message, canApply, edit: combined })
  }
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

/** Returns a text that differs if the file has changed what the edit replaces, deletes or adds to. */
function basisOf({ members, intent, replaced }: RecordedEdit): string {
  return JSON.stringify(
    members.flatMap((member): unknown[] => {
      if (member.type === 'add-node') return [[member.node.id, member.node.type, member.node.parentId]]
      if (member.type === 'remove-node')
        return [[member.node.id, Object.entries(member.node.properties).sort()]]
      return isEditedBy(intent, member) ? [replaced] : []
    }),
  )
}

function describe({ intent, nodeLabel, propertyLabel, members }: RecordedEdit): string {
  const { kind, key, value } = intent
  if (kind === 'set-property') return `Setting "${propertyLabel ?? key}" of "${nodeLabel}" to ${quote(value)}`
  if (kind === 'remove-node') return `Deleting "${nodeLabel}"`
  const added = members.find((member) => member.type === 'add-node')
  return added ? `Adding "${added.node.properties.Name}"` : `Moving "${nodeLabel}"`
}

function fileHas(value: unknown): Obstacle {
  return { reason: `the file now has ${quote(value)}`, canApply: true }
}

function quote(value: unknown): string {
  return value === undefined || value === null || value === '' ? 'no value' : `"${value}"`
}
