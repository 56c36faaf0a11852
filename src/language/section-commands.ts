import { findNonElements } from '@tarn-forge/xml-metadata/non-elements'
import { EditorExtensionsRegistry } from 'monaco-editor/editor/browser/editorExtensions.js'
import type { editor, ISelection } from 'monaco-editor/editor.js'

/** They select all occurrences in the document, or place a cursor in all lines above or below. */
const SELECTING = [
  'editor.action.changeAll',
  'editor.action.selectHighlights',
  'editor.action.addCursorsToBottom',
  'editor.action.addCursorsToTop',
]
/** They change the order of all lines in the document, unless several lines are selected. */
const REORDERING = [
  'editor.action.sortLinesAscending',
  'editor.action.sortLinesDescending',
  'editor.action.reverseLines',
  'editor.action.removeDuplicateLines',
]

/**
 * Keeps the editor's commands for a whole document from changing the markup of an element file together with its code:
 * they select only within the CDATA section of the cursor, or within the markup, and reorder only selected lines.
 */
export function limitCommandsToSection(): void {
  for (const action of EditorExtensionsRegistry.getEditorActions()) {
    const { run } = action
    if (SELECTING.includes(action.id)) {
      action.run = (accessor, editor, args) => {
        const model = editor.getModel()
        const selection = editor.getSelection()
        if (!model || !selection) return
        const { setSelections } = editor
        const sectionOf = findSections(model)
        const section = sectionOf(selection)
        // Filtering before the selections are set keeps Cursor Undo from selecting the others.
        editor.setSelections = (selections, ...rest) => {
          const kept = selections.filter((selected) => sectionOf(selected) === section)
          if (kept.length > 0) setSelections.call(editor, kept, ...rest)
        }
        try {
          run.call(action, accessor, editor, args)
        } finally {
          editor.setSelections = setSelections
        }
      }
    } else if (REORDERING.includes(action.id)) {
      action.run = (accessor, editor, args) => {
        const [selection, ...others] = editor.getSelections() ?? []
        const isWholeDocument = others.length === 0 && selection?.startLineNumber === selection?.endLineNumber
        if (!isWholeDocument || editor.getModel()?.getLanguageId() !== 'xml')
          run.call(action, accessor, editor, args)
      }
    }
  }
}

/** Returns a function that identifies the CDATA section of a selection. It returns undefined for markup. */
function findSections(model: editor.ITextModel) {
  const sections: { start: number; end: number; id: number }[] = []
  let previousEnd = -1
  const nonElements = model.getLanguageId() === 'xml' ? findNonElements(model.getValue()) : []
  for (const { kind, start, end, contentStart, contentEnd } of nonElements) {
    if (kind !== 'cdata') continue
    // Code that contains "]]>" is split into consecutive sections.
    const id = start === previousEnd ? sections.at(-1)!.id : start
    sections.push({ start: contentStart, end: contentEnd, id })
    previousEnd = end
  }
  return (selection: ISelection) => {
    const anchor = model.getOffsetAt({
      lineNumber: selection.selectionStartLineNumber,
      column: selection.selectionStartColumn,
    })
    const active = model.getOffsetAt({
      lineNumber: selection.positionLineNumber,
      column: selection.positionColumn,
    })
    return sections.find(
      ({ start, end }) => start <= Math.min(anchor, active) && Math.max(anchor, active) <= end,
    )?.id
  }
}
