import { codeWithExtraMethods } from '@tarn-forge/common/ax-class-xml'
import type { EditorGroups } from '../editor/editor-groups'
import type { TextModel } from '../editor/editor-types'
import type { Documents } from './documents'
import { replaceText } from './replace-text'

/**
 * Returns a function that gives methods typed into an element's `<Declaration>`, or below another method, a `<Method>`
 * of their own, in one undoable step. It is called before a save that the user asks for, and changes only documents
 * that were edited in this window.
 */
export function createMethodMover(documents: Documents, editorGroups: EditorGroups) {
  const edited = new WeakSet<TextModel>()
  /** The code as it was before the last move. If Undo has restored it, it stays until it is edited. */
  const movedFrom = new WeakMap<TextModel, string>()
  documents.onDidEdit((model) => void edited.add(model))

  return async function moveTypedMethods(model: TextModel): Promise<void> {
    if (!edited.has(model) || model.getLanguageId() !== 'xml' || !findCode(model)) return
    const { moveMethods } = await import('@tarn-forge/xml-metadata/move-methods')
    const code = !model.isDisposed() && findCode(model)
    const moved = code && moveMethods(model.getValue())
    if (!moved) return
    movedFrom.set(model, code)
    const editors = editorGroups
      .groups()
      .map(({ editor }) => editor)
      .filter((editor) => editor.getModel() === model)
    const selections = editors.map((editor) =>
      (editor.getSelections() ?? []).map((selection) => ({
        anchor: moved.newOffset(model.getOffsetAt(selection.getSelectionStart())),
        active: moved.newOffset(model.getOffsetAt(selection.getPosition())),
      })),
    )
    replaceText(model, moved.xml)
    for (const [index, editor] of editors.entries()) {
      editor.setSelections(
        selections[index]!.map(({ anchor, active }) => {
          const [start, position] = [model.getPositionAt(anchor), model.getPositionAt(active)]
          return {
            selectionStartLineNumber: start.lineNumber,
            selectionStartColumn: start.column,
            positionLineNumber: position.lineNumber,
            positionColumn: position.column,
          }
        }),
      )
      editor.revealPositionInCenterIfOutsideViewport(editor.getPosition()!)
    }
  }

  function findCode(model: TextModel) {
    const code = codeWithExtraMethods(model.getValue())
    return code !== movedFrom.get(model) && code
  }
}
