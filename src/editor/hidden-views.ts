import { Selection } from 'monaco-editor/editor/common/core/selection.js'
import type * as Monaco from 'monaco-editor/editor.js'
import type { TextModel } from './editor-types'

/** The selections, the scroll position and the folded lines of a document in one editor. */
export type DocumentView = Monaco.editor.ICodeEditorViewState

/**
 * Keeps the views of documents that an editor doesn't show at the moment. Their selections follow edits, so that the
 * user can go on typing in the same place.
 */
export function createHiddenViews() {
  /** A decoration marks each selection. */
  const views = new WeakMap<TextModel, { view: DocumentView; ids: string[] }>()
  return {
    get(model: TextModel): DocumentView | null {
      const hidden = views.get(model)
      if (!hidden) return null
      const selections = selectionsOf(hidden.view).map((selection, index) => {
        // A model whose whole value was set has lost its decorations.
        const range = model.getDecorationRange(hidden.ids[index]!) ?? selection
        // Text that was inserted at a cursor is not selected.
        return Selection.fromRange(
          selection.isEmpty() ? range.collapseToEnd() : range,
          selection.getDirection(),
        )
      })
      return withSelections(hidden.view, selections)
    },
    set(model: TextModel, view: DocumentView | null): void {
      const decorations = view ? selectionsOf(view).map((range) => ({ range, options: {} })) : []
      const ids = model.deltaDecorations(views.get(model)?.ids ?? [], decorations)
      if (view) views.set(model, { view, ids })
      else views.delete(model)
    },
  }
}

export function selectionsOf({ cursorState }: DocumentView): Selection[] {
  return cursorState.map(({ selectionStart, position }) => Selection.fromPositions(selectionStart, position))
}

/** Returns the view with other selections. The first one stays where it is on the screen. */
export function withSelections(view: DocumentView, selections: Selection[]): DocumentView {
  const { firstPosition } = view.viewState
  const movedLines = selections[0]!.positionLineNumber - view.cursorState[0]!.position.lineNumber
  return {
    ...view,
    cursorState: selections.map((selection) => ({
      inSelectionMode: !selection.isEmpty(),
      selectionStart: selection.getSelectionStart(),
      position: selection.getPosition(),
    })),
    viewState: {
      ...view.viewState,
      firstPosition: { ...firstPosition, lineNumber: Math.max(1, firstPosition.lineNumber + movedLines) },
    },
  }
}
