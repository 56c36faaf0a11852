import type * as Monaco from 'monaco-editor/editor.js'
import { baseEditorOptions } from './editor-appearance'
import type { CodeEditor, TextModel } from './editor-types'

/** Lines up to this length are always drawn in full, with guides and matching for their brackets. */
const LONG_LINE = 500
/** With more characters than this in long lines, drawing them and their brackets would block the page for seconds. */
const MAX_IN_LONG_LINES = 20_000
/** Monaco's own limit, and ours after a click on "Show more". */
const DRAWN_LINE = 10_000

/** Turns off the coloring of brackets in a document with too much text in long lines, now or after a paste. */
export function limitBrackets(model: TextModel): void {
  const update = () => {
    let length = 0
    for (const line of model.getLinesContent()) if (line.length > LONG_LINE) length += line.length
    if (length > MAX_IN_LONG_LINES)
      model.updateOptions({
        bracketColorizationOptions: { enabled: false, independentColorPoolPerBracketType: false },
      })
  }
  update()
  model.onDidChangeContent(({ changes }) => {
    if (changes.some(({ text }) => text.length > LONG_LINE)) update()
  })
}

/** In the documents that `limitBrackets` has found, also cuts long lines, and turns off all that scans for brackets. */
export function limitLongLines(
  { editor: { EditorOption, MouseTargetType } }: typeof Monaco,
  editor: CodeEditor,
): void {
  const update = () => {
    const isShort = editor.getModel()?.getOptions().bracketPairColorizationOptions.enabled ?? true
    editor.updateOptions({
      guides: { ...baseEditorOptions.guides, bracketPairs: isShort },
      matchBrackets: isShort ? 'always' : 'never',
      stopRenderingLineAfter: isShort ? DRAWN_LINE : LONG_LINE,
    })
  }
  editor.onDidChangeModel(update)
  editor.onDidChangeModelOptions(update)
  editor.onMouseDown(({ target }) => {
    const drawn = editor.getOption(EditorOption.stopRenderingLineAfter)
    const isCut =
      drawn >= 0 && target.type === MouseTargetType.CONTENT_TEXT && target.position.column >= drawn
    if (isCut) editor.updateOptions({ stopRenderingLineAfter: drawn < DRAWN_LINE ? DRAWN_LINE : -1 })
  })
}
