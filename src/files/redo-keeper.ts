import { mergeTexts } from '@tarn-forge/common/merge-texts'
import { textHash } from '@tarn-forge/common/text-hash'
import { Selection } from 'monaco-editor/editor/common/core/selection.js'
import type * as Monaco from 'monaco-editor/editor.js'
import type { EditorGroups } from '../editor/editor-groups'
import type { TextModel } from '../editor/editor-types'
import { createHiddenViews, selectionsOf } from '../editor/hidden-views'
import { replaceText } from './replace-text'

/** How long after an Undo or Redo the user may still want to press Redo. */
const REDO_WAIT_MS = 1000
const REDO_POLL_MS = 100

/**
 * Keeps Redo working while documents receive changes of their files. In Monaco, every edit leaves nothing to redo, also
 * one that the user hasn't made.
 */
export function createRedoKeeper({
  viewsOf,
  rememberViews,
}: Pick<EditorGroups, 'viewsOf' | 'rememberViews'>) {
  /** The text of each document after its last edit, to which Redo can return. */
  const editedTexts = new WeakMap<TextModel, Monaco.editor.ITextSnapshot>()
  /** The timers of documents with a recent Undo or Redo. */
  const timers = new WeakMap<TextModel, number>()

  return {
    /** Call this once for each document. */
    track(model: TextModel): void {
      model.onDidChangeContent(({ isUndoing, isRedoing }) => {
        if (!isUndoing && !isRedoing) return void editedTexts.set(model, model.createSnapshot())
        window.clearTimeout(timers.get(model))
        timers.set(
          model,
          window.setTimeout(() => timers.delete(model), REDO_WAIT_MS),
        )
      })
    },

    /** Waits until the user has had time to press Redo. Returns whether it had to wait. */
    async wait(model: TextModel): Promise<boolean> {
      for (let hasWaited = false; ; hasWaited = true) {
        if (!timers.has(model) || model.isDisposed() || !model.canRedo()) return hasWaited
        await new Promise((resolve) => setTimeout(resolve, REDO_POLL_MS))
      }
    },

    /** Calls `replace`, which gives the document this text. Redo then restores in it what it did in the old one. */
    keepDuring(model: TextModel, text: string, replace: () => void): void {
      const redone = mergeRedo(model, text)
      replace()
      if (redone !== undefined && textHash(redone) !== textHash(text)) addRedo(model, redone)
    },

    /** Replaces the text. Undo goes to the change, so that the user sees it, but Redo to where the user was typing. */
    reloadText(model: TextModel, text: string): void {
      const views = createHiddenViews()
      views.set(model, viewOf(model))
      const selections = () => {
        const view = views.get(model)
        return view && selectionsOf(view)
      }
      replaceText(model, text, { after: selections })
      views.set(model, null)
    },
  }

  /** Returns how the document is shown, or was shown last. */
  function viewOf(model: TextModel) {
    return viewsOf(model)[0]?.[1] ?? null
  }

  /** Returns the new text with the edits that Redo would restore, or undefined if there are none. */
  function mergeRedo(model: TextModel, text: string): string | undefined {
    const edited = editedTexts.get(model)
    if (!edited || !model.canRedo()) return undefined
    let editedText = ''
    for (let part = edited.read(); part !== null; part = edited.read()) editedText += part
    return mergeTexts(model.getValue(), text, editedText)
  }

  /** Lets Redo return to a text, and to the end of what it restores. */
  function addRedo(model: TextModel, text: string) {
    const view = viewOf(model)
    const endOf = (range: Monaco.Range) => {
      // Restored lines include their last line break.
      const { length } = model.getValueInRange(range).trimEnd()
      const end = model.getPositionAt(model.getOffsetAt(range.getStartPosition()) + length)
      return Selection.fromPositions(end)
    }
    const restoreViews = rememberViews(model)
    replaceText(model, text, {
      ...(view && { before: selectionsOf(view) }),
      after: (replaced) => replaced.slice(0, 1).map(({ range }) => endOf(range)),
    })
    // Undo scrolls to the cursor.
    void model.undo()
    restoreViews(model)
  }
}
