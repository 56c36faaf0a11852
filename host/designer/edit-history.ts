import { setImmediate } from 'node:timers/promises'
import type { DesignerCommand } from '@tarn-forge/xml-metadata/designer/commands'
import { keepNodeIds, type NodeKeys, nodeKeysOf } from '@tarn-forge/xml-metadata/designer/node-identity'
import type { EditRecorder, RecordedEdit, WaitingEdit } from './edit-recorder'
import type { EngineDesigner } from './element-designer'
import type { UncheckedIntent } from './intent-fields'
import { repeatEdits, repeatUnlessChanged } from './repeat-edits'
import { revertEdit } from './revert-edit'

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

/** Older edits in the file can't be undone any more once it has changed. */
const MAX_SAVED_EDITS = 100

/** Knows which edits the file contains, and hands all of them over to the designer of its next version. */
export function createEditHistory(engine: EngineDesigner, recorder: EditRecorder) {
  const { session } = engine
  const { undoStack, redoStack } = session
  const { edits, undo, redo } = recorder
  let savedEdits: DesignerCommand[] = []
  let savedKeys = nodeKeysOf(session)

  return {
    // Each command is pushed only once after the same predecessors, so the last one identifies the whole stack.
    isSaved: () => undoStack.at(-1) === savedEdits.at(-1),
    markSaved() {
      savedEdits = [...undoStack]
      savedKeys = keysWith(savedKeys)
      for (const command of undoStack) delete edits.get(command)?.settled
    },
    recordedHistory,
    repeatHistory,
  }

  /** A branch switch can bring nodes back that are missing now, so former ones are kept. */
  function keysWith(former: NodeKeys): NodeKeys {
    const current = nodeKeysOf(session)
    const known = new Set(current.flat())
    return [...former.filter((entry) => !entry.some((part) => known.has(part))), ...current]
  }

  function recordedHistory(): RecordedHistory {
    const firstOther = savedEdits.findIndex((command, index) => command !== undoStack[index])
    const common = firstOther < 0 ? savedEdits.length : firstOther
    const editsOf = (commands: DesignerCommand[]) => commands.map((command) => edits.get(command)!)
    return {
      nodeKeys: savedKeys,
      nextId: session.nextId,
      lastNumber: recorder.lastNumber,
      saved: editsOf(savedEdits),
      undoneSaved: savedEdits.length - common,
      unsaved: editsOf(undoStack.slice(common)),
      undone: editsOf(redoStack.toReversed()),
      unrepeated: recorder.waiting,
    }
  }

  async function repeatHistory(history: RecordedHistory) {
    session.nextId = history.nextId
    keepNodeIds(session, history.nodeKeys)
    recorder.lastNumber = history.lastNumber
    savedKeys = keysWith(history.nodeKeys)
    await restoreSavedEdits(history.saved.slice(-MAX_SAVED_EDITS))

    const notUndone: RecordedEdit[] = []
    for (const edit of history.saved.slice(history.saved.length - history.undoneSaved).reverse()) {
      if (undoStack.length > 0) engine.undo()
      else notUndone.push({ ...edit, isUndone: true })
    }
    const waiting = history.unrepeated.map(({ edit }) => edit)
    await repeatEdits(recorder, [...notUndone, ...history.unsaved, ...waiting])
    await restoreUndoneEdits(history)
  }

  /** Lets the edits that the file contains be undone: they are reverted here, which shows how, and then redone. */
  async function restoreSavedEdits(saved: RecordedEdit[]) {
    const reverted: DesignerCommand[] = []
    let kept: RecordedEdit | undefined
    for (const edit of saved.toReversed()) {
      const command = await revertEdit(engine, edit)
      if (!command) {
        kept = edit
        break
      }
      edits.set(command, edit)
      reverted.push(command)
      await setImmediate()
    }
    redoStack.splice(0, Infinity, ...reverted)
    redoAll()
    // A new node that others use also keeps the name that it got.
    const isNaming = ({ key, nodeId }: UncheckedIntent) =>
      key === 'Name' &&
      kept?.members.some((member) => member.type === 'add-node' && member.node.id === nodeId)
    while (undoStack[0] && isNaming(edits.get(undoStack[0])!.intent)) undoStack.shift()
    savedEdits = [...undoStack]
    session.lastSourceEdit = undoStack.at(-1)
  }

  async function restoreUndoneEdits({ undone, undoneSaved, unsaved }: RecordedHistory) {
    const depth = undoStack.length
    const isNext = unsaved.length === 0 && redoStack.length === undoneSaved
    if (isNext) redoAll()
    for (const edit of isNext ? undone.slice(undoneSaved) : undone)
      if (await repeatUnlessChanged(recorder, edit)) break
    while (undoStack.length > depth && undo().ok);
  }

  function redoAll() {
    while (redoStack.length > 0) {
      const redone = redo()
      if (!redone.ok) throw new Error(redone.reason)
    }
  }
}
