import type * as Monaco from 'monaco-editor/editor.js'
import { baseEditorOptions } from './editor-appearance'
import type { CodeEditor, TextModel } from './editor-types'

/** How much of each line is always drawn. */
const LONG_LINE = 1000
/** Drawing more characters than this in long lines, or the guides of their brackets, makes every step noticeably slow. */
const MAX_DRAWN = 20_000
/** As many lines as a window usually shows. */
const VISIBLE_LINES = 50
/** Monaco's own limit for each line. */
const MAX_DRAWN_LINE = 10_000

/** The documents that can show too much text in long lines at once. */
const limited = new WeakSet<TextModel>()

/** Finds out whether a window can show too much text in long lines, now and after a paste. */
export function measureLongLines(model: TextModel): void {
  const measure = () => {
    if (mostLongText(model.getLinesContent()) <= MAX_DRAWN) return
    limited.add(model)
    model.updateOptions({
      bracketColorizationOptions: { enabled: false, independentColorPoolPerBracketType: false },
    })
  }
  measure()
  model.onDidChangeContent((event) => hasLongText(event) && measure())
}

/** In those documents, cuts long lines, and turns off what scans them for brackets. A click on "Show more" shows more. */
export function limitLongLines(
  { editor: { EditorOption, MouseTargetType } }: typeof Monaco,
  editor: CodeEditor,
): void {
  const update = () => {
    const model = editor.getModel()
    const isLimited = model !== null && limited.has(model)
    editor.updateOptions({
      guides: { ...baseEditorOptions.guides, bracketPairs: !isLimited },
      matchBrackets: isLimited ? 'never' : 'always',
      stopRenderingLineAfter: isLimited ? LONG_LINE : MAX_DRAWN_LINE,
    })
  }
  editor.onDidChangeModel(update)
  editor.onDidChangeModelContent((event) => hasLongText(event) && update())
  // What is typed or found further right must be visible, even if that is slower.
  editor.onDidChangeCursorPosition(({ position: { column } }) => {
    const drawn = editor.getOption(EditorOption.stopRenderingLineAfter)
    if (drawn >= 0 && column > drawn && column <= MAX_DRAWN_LINE)
      editor.updateOptions({ stopRenderingLineAfter: MAX_DRAWN_LINE })
  })
  editor.onMouseDown(({ target }) => {
    const drawn = editor.getOption(EditorOption.stopRenderingLineAfter)
    const isCut =
      drawn >= 0 && target.type === MouseTargetType.CONTENT_TEXT && target.position.column >= drawn
    if (isCut) editor.updateOptions({ stopRenderingLineAfter: drawn < MAX_DRAWN_LINE ? MAX_DRAWN_LINE : -1 })
  })
}

/** Returns how many characters of long lines a window can show at once. */
function mostLongText(content: string[]): number {
  const drawnLengths = content.map(({ length }) =>
    length > LONG_LINE ? Math.min(length, MAX_DRAWN_LINE) : 0,
  )
  let shown = 0
  return drawnLengths.reduce((most, length, index) => {
    shown += length - (drawnLengths[index - VISIBLE_LINES] ?? 0)
    return Math.max(most, shown)
  }, 0)
}

function hasLongText({ changes }: Monaco.editor.IModelContentChangedEvent): boolean {
  return changes.some(({ text }) => text.length > LONG_LINE)
}
