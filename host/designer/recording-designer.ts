import { refuse } from '@tarn-forge/common/ipc-result'
import { findShownValue } from '@tarn-forge/xml-metadata/designer/node-identity'
import { APPLIED, type DesignerResult } from '@tarn-forge/xml-metadata/designer/result'
import { createEditHistory } from './edit-history'
import { createEditRecorder, fileHas } from './edit-recorder'
import type { ElementDesigner, EngineDesigner } from './element-designer'
import type { UncheckedIntent } from './intent-fields'
import { repeatEdit, repeatEdits } from './repeat-edits'

/** Adds to an engine's designer what lets its edits go on in a later version of the file. */
export function createRecordingDesigner(engine: EngineDesigner): ElementDesigner {
  const { session } = engine
  const { undoStack, redoStack } = session
  const recorder = createEditRecorder(engine)
  const { undo, redo } = recorder
  const { isSaved, ...history } = createEditHistory(engine, recorder)

  return {
    ...engine,
    ...history,
    execute: (intent) => (intent.kind === 'decide' ? decide(intent) : executeOrAsk(intent)),
    undo,
    redo,
    snapshot: (state) => engine.snapshot(withUnrepeated(state)),
    content: (state) => engine.content(withUnrepeated(state)),
    isDirty: () => recorder.waiting.length > 0 || !isSaved(),
    unrepeatedCount: () => recorder.waiting.length,
    serializeWithUnrepeated,
  }

  function withUnrepeated<State extends object>(state: State) {
    if (recorder.waiting.length === 0) return state
    return { ...state, unrepeated: recorder.waiting.map(({ edit: _edit, ...shown }) => shown) }
  }

  /** Lets the user decide if the property has got another value than the one that the edit replaces. */
  async function executeOrAsk({ replaces, ...intent }: UncheckedIntent): Promise<DesignerResult> {
    const { nodeId, key, value = '' } = intent
    const current = findShownValue(session, String(nodeId), String(key)) ?? ''
    const applied = await recorder.execute(intent)
    if (!applied.ok || replaces === undefined || current === replaces || current === value) return applied
    const edit = recorder.lastEdit()
    recorder.takeBack()
    recorder.addWaiting(edit, fileHas(current))
    return applied
  }

  /** Ends the wait of an edit that couldn't be repeated. */
  async function decide({ edit: number, apply }: UncheckedIntent): Promise<DesignerResult> {
    const decided = recorder.waiting.find((one) => one.number === number)
    if (!decided) return refuse('this edit has been decided already')
    if (apply === true) {
      const applied = await repeatEdit(recorder, decided.edit, ++recorder.lastNumber)
      if (!applied.ok) return applied
    }
    recorder.endWait([decided])
    if (apply === true) {
      // They can be edits of a node that exists again now.
      const others = recorder.waiting.map(({ edit }) => edit)
      recorder.waiting = []
      await repeatEdits(recorder, others)
    }
    return APPLIED
  }

  async function serializeWithUnrepeated() {
    const { waiting } = recorder
    const undone = [...redoStack]
    const depth = undoStack.length
    for (const { edit, canApply } of waiting) if (canApply) await repeatEdit(recorder, edit)
    const saved = await engine.serialize()
    while (undoStack.length > depth && undo().ok);
    redoStack.splice(0, Infinity, ...undone)
    recorder.waiting = waiting
    return saved
  }
}
