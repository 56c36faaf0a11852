import { findNonElements } from '@tarn-forge/xml-metadata/non-elements'
import { EditorExtensionsRegistry } from 'monaco-editor/editor/browser/editorExtensions.js'
import { Selection } from 'monaco-editor/editor/common/core/selection.js'
import { FindModelBoundToEditorModel } from 'monaco-editor/editor/contrib/find/browser/findModel.js'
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
 * they select only within the CDATA section of the cursor, or within the markup, and reorder only selected lines. The
 * find widget's commands leave out the names of tags and attributes, which can be those of variables, too.
 */
export function limitCommandsToSection(): void {
  limitFindCommands()
  for (const action of EditorExtensionsRegistry.getEditorActions()) {
    const { run } = action
    if (SELECTING.includes(action.id)) {
      action.run = (accessor, editor, args) => {
        const model = editor.getModel()
        const selection = editor.getSelection()
        if (!model || !selection) return
        const sectionOf = findSections(model)
        const section = sectionOf(selection)
        selectOnly(
          editor,
          (selected) => sectionOf(selected) === section,
          () => run.call(action, accessor, editor, args),
        )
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

function limitFindCommands() {
  const { prototype } = FindModelBoundToEditorModel
  const { _largeReplaceAll, _regularReplaceAll, selectAllMatches } = prototype
  // With very many matches, it replaces all of them in the text as a whole.
  prototype._largeReplaceAll = function () {
    if (hasTags(this._editor.getModel()!)) this._regularReplaceAll(null)
    else _largeReplaceAll.call(this)
  }
  prototype._regularReplaceAll = function (scopes) {
    const isInTag = findTags(this._editor.getModel()!)
    this._findMatches = (...search) =>
      prototype._findMatches
        .apply(this, search)
        .filter(({ range }) => !isInTag(Selection.fromRange(range, 0)))
    try {
      _regularReplaceAll.call(this, scopes)
    } finally {
      delete (this as Partial<typeof this>)._findMatches
    }
  }
  prototype.selectAllMatches = function () {
    const isInTag = findTags(this._editor.getModel()!)
    selectOnly(
      this._editor,
      (selected) => !isInTag(selected),
      () => selectAllMatches.call(this),
    )
  }
}

/** Runs a command that selects several ranges, and leaves out those that aren't to be selected. */
function selectOnly(editor: editor.ICodeEditor, isKept: (selection: ISelection) => boolean, run: () => void) {
  const { setSelections } = editor
  // Filtering before the selections are set keeps Cursor Undo from selecting the others.
  editor.setSelections = (selections, ...rest) => {
    const kept = selections.filter(isKept)
    if (kept.length > 0) setSelections.call(editor, kept, ...rest)
  }
  try {
    run()
  } finally {
    editor.setSelections = setSelections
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

/** Whether the document is an element with code. Only there, a name in the code can also be that of a tag. */
function hasTags(model: editor.ITextModel) {
  return model.getLanguageId() === 'xml' && model.getValue().includes('<![CDATA[')
}

/** Returns a function that reports whether a selection is inside a tag of an element with code. */
function findTags(model: editor.ITextModel) {
  if (!hasTags(model)) return () => false
  const text = model.getValue()
  const sectionOf = findSections(model)
  return (selected: ISelection) => {
    const { startLineNumber: lineNumber, startColumn: column } = Selection.liftSelection(selected)
    const before = model.getOffsetAt({ lineNumber, column }) - 1
    const isInMarkup = sectionOf(selected) === undefined
    return isInMarkup && text.lastIndexOf('<', before) > text.lastIndexOf('>', before)
  }
}
