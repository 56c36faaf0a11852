import { codeWithExtraMethods } from '@tarn-forge/common/ax-class-xml'
import { LineStarts } from '@tarn-forge/common/line-starts'
import { reportUnexpected } from '@tarn-forge/common/report-unexpected'
import type { moveMethods as MoveMethods } from '@tarn-forge/xml-metadata/move-methods'
import { Selection } from 'monaco-editor/editor/common/core/selection.js'
import type * as Monaco from 'monaco-editor/editor.js'
import type { EditorGroup } from '../editor/editor-group'
import type { EditorGroups } from '../editor/editor-groups'
import type { TextModel } from '../editor/editor-types'
import { type DocumentView, selectionsOf, withSelections } from '../editor/hidden-views'
import type { Documents } from './documents'
import { changedRanges, trackEditedText } from './edited-text'
import { replaceText } from './replace-text'

/**
 * `moveTypedMethods` gives methods typed into an element's `<Declaration>`, between its elements, or below another method,
 * a `<Method>` of their own, and methods that were renamed in their code that `<Name>`, in one undoable step. It is called
 * before a save that the user asks for, and changes only documents that were edited in this window.
 */
export function createMethodMover(monaco: typeof Monaco, documents: Documents, editorGroups: EditorGroups) {
  const edited = new WeakSet<TextModel>()
  /** The code as it was before the last move. If Undo has restored it, it stays until it is edited. */
  const movedFrom = new WeakMap<TextModel, string>()
  /** The version of each document that has nothing to change. */
  const checked = new WeakMap<TextModel, number>()
  const movesByModel = new WeakMap<TextModel, Moves>()
  const editedRanges = trackEditedText(monaco, documents)
  let moveMethods: typeof MoveMethods | undefined
  documents.onDidEdit((model) => {
    edited.add(model)
    // Even the import of a loaded module takes some time, in which the user may type on and leave half a statement.
    if (!moveMethods) load().catch(reportUnexpected)
  })

  async function load() {
    moveMethods = (await import('@tarn-forge/xml-metadata/move-methods')).moveMethods
    return moveMethods
  }

  const wasEdited = (model: TextModel) => edited.has(model)
  return { moveTypedMethods, wasEdited }

  async function moveTypedMethods(model: TextModel): Promise<void> {
    if (model.isDisposed() || !wasEdited(model) || model.getLanguageId() !== 'xml') return
    if (checked.get(model) === model.getVersionId()) return
    const move = moveMethods ?? (await load())
    if (model.isDisposed()) return
    const xml = model.getValue()
    const code = codeWithExtraMethods(xml)
    const onlyNames = code === movedFrom.get(model)
    const moved = move(xml, { edited: editedRanges(model), onlyNames })
    if (!moved) return void checked.set(model, model.getVersionId())
    if (await documents.waitForRedo(model)) return moveTypedMethods(model)
    // What could not be moved may be movable after another edit.
    if (code !== null && code !== codeWithExtraMethods(moved.xml)) movedFrom.set(model, code)

    const lines = new LineStarts(moved.xml)
    const newPosition = (position: { lineNumber: number; column: number }) => {
      const { line, character } = lines.positionAt(moved.newOffset(model.getOffsetAt(position)))
      return { lineNumber: line + 1, column: character + 1 }
    }
    const before = editorGroups.viewsOf(model)
    const after = before.map(([group, view]): GroupView => {
      const selections = selectionsOf(view).map((selection) =>
        Selection.fromPositions(
          newPosition(selection.getSelectionStart()),
          newPosition(selection.getPosition()),
        ),
      )
      return [group, withSelections(view, selections)]
    })
    const selected = ([, view]: GroupView) => selectionsOf(view)
    const moves = movesByModel.get(model) ?? followMoves(model)
    movesByModel.set(model, moves)
    replaceText(
      model,
      moved.xml,
      before[0] && { before: selected(before[0]), after: () => selected(after[0]!) },
    )
    moves.set(model.getAlternativeVersionId(), { before, after })
    for (const [group, view] of after) group.setView(model, view)
  }
}

/** How the editors showed a document before and after each move, by the alternative version that the move has made. */
type Moves = Map<number, { before: GroupView[]; after: GroupView[] }>

type GroupView = [group: EditorGroup, view: DocumentView]

/** Restores the views in Undo and Redo of the moves, because Monaco restores only the cursor of the focused editor. */
function followMoves(model: TextModel): Moves {
  const moves: Moves = new Map()
  let version = model.getAlternativeVersionId()
  model.onDidChangeContent(({ changes, isUndoing, isRedoing }) => {
    const lastVersion = version
    version = model.getAlternativeVersionId()
    const views = isUndoing ? moves.get(lastVersion)?.before : isRedoing && moves.get(version)?.after
    if (views) restoreViews(model, views, changes)
  })
  return moves
}

/** Restores the views without focus whose cursor was in text that was removed from one place and inserted in another. */
function restoreViews(model: TextModel, views: GroupView[], changes: Monaco.editor.IModelContentChange[]) {
  const changed = changedRanges(changes)
  for (const [group, view] of views) {
    const cursor = group.editor.hasTextFocus() ? undefined : group.viewOf(model)?.cursorState[0]?.position
    const offset = cursor ? model.getOffsetAt(cursor) : -1
    if (changed.some(({ start, end }) => start <= offset && offset <= end)) group.setView(model, view)
  }
}
