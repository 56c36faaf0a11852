import { setImmediate } from 'node:timers/promises'
import {
  findNodeLabel,
  findPropertyValue,
  findShownValue,
} from '@tarn-forge/xml-metadata/designer/node-identity'
import type { DesignerResult } from '@tarn-forge/xml-metadata/designer/result'
import { type EditRecorder, fileHas, type Obstacle, type RecordedEdit } from './edit-recorder'
import { isEditedBy } from './intent-fields'
import { indexAt } from './node-place'

const UNDO_LOST: Obstacle = {
  reason: 'the file has changed there',
  canApply: false,
}

/** Makes recorded edits again. Those that the file no longer allows wait for the user's decision. */
export async function repeatEdits(recorder: EditRecorder, edits: RecordedEdit[]): Promise<void> {
  for (const { settled = [], ...edit } of edits.sort((one, other) => one.number - other.number)) {
    recorder.waiting.push(...settled)
    const obstacle = await repeatUnlessChanged(recorder, edit)
    recorder.endWait(settled)
    if (obstacle) recorder.addWaiting(edit, obstacle)
    await setImmediate() // a hundred edits would block the host
  }
}

/** Makes an edit again, unless the file has changed what it changes. Returns what keeps it from being made. */
export async function repeatUnlessChanged(
  recorder: EditRecorder,
  edit: RecordedEdit,
): Promise<Obstacle | undefined> {
  const { session } = recorder
  if (edit.isUndone) return isReverted(recorder, edit) ? undefined : UNDO_LOST
  const { kind, nodeId, key, value = undefined } = edit.intent
  if (nodeId !== undefined && findNodeLabel(session, String(nodeId)) === undefined)
    return kind === 'remove-node' ? undefined : { reason: 'the file no longer has it', canApply: false }
  const repeated = await repeatEdit(recorder, edit)
  if (!repeated.ok) return { reason: repeated.reason, canApply: true }
  if (basisOf(recorder.lastEdit()) === basisOf(edit)) return undefined
  recorder.takeBack()
  if (kind !== 'set-property') return { reason: 'the file has changed there', canApply: true }
  const current = findShownValue(session, String(nodeId), String(key))
  return (current ?? '') === (value ?? '') ? undefined : fileHas(current)
}

/** Makes an edit again, whatever the file has. */
export async function repeatEdit(
  { session, execute }: EditRecorder,
  { intent, nextId, to, number: formerNumber }: RecordedEdit,
  number = formerNumber,
): Promise<DesignerResult> {
  const { nextId: laterId } = session
  session.nextId = nextId
  const isPlaced = to !== undefined && typeof intent.index === 'number'
  const index = isPlaced ? indexAt(session, to, String(intent.nodeId)) : intent.index
  const applied = await execute({ ...intent, index }, number)
  session.nextId = Math.max(session.nextId, laterId)
  return applied
}

/** Whether the file has what it had before the edit. */
function isReverted({ session }: EditRecorder, { members, intent, replaced }: RecordedEdit): boolean {
  const [nodeId, key] = [String(intent.nodeId), String(intent.key)]
  return members.every((member) => {
    if (isEditedBy(intent, member)) return findShownValue(session, nodeId, key) === replaced
    if (member.type === 'set-property')
      return findPropertyValue(session, member.nodeId, member.key) === member.previousValue
    return member.type === 'add-node' && findNodeLabel(session, member.node.id) === undefined
  })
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
