import type * as Monaco from 'monaco-editor/editor.js'
import { baseEditorOptions } from './editor-appearance'
import type { CodeEditor, TextModel } from './editor-types'

/** Lines up to this length are always drawn in full. */
const LONG_LINE = 1000
/** Drawing more characters than this at once, or the guides of their brackets, makes every step noticeably slow. */
const MAX_DRAWN = 20_000
/** As many lines as a window usually shows. */
const VISIBLE_LINES = 50
/** Monaco's own limit for each line. */
const MAX_DRAWN_LINE = 10_000

/** How much of each line is drawn, in documents that can show too much text in long lines at once. */
const drawnLengths = new WeakMap<TextModel, number>()

/** Finds out whether a window can show too much text in long lines, now and after a paste. */
export function measureLongLines(model: TextModel): void {
  const measure = () => {
    const { characters, lines } = mostLongText(model.getLinesContent())
    if (characters <= MAX_DRAWN) return
    drawnLengths.set(model, Math.max(Math.floor(MAX_DRAWN / lines), LONG_LINE))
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
    const drawnLength = model && drawnLengths.get(model)
    editor.updateOptions({
      guides: { ...baseEditorOptions.guides, bracketPairs: !drawnLength },
      matchBrackets: drawnLength ? 'never' : 'always',
      stopRenderingLineAfter: drawnLength ?? MAX_DRAWN_LINE,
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

/** Returns how many characters the long lines have that a window shows at once, where they have the most. */
function mostLongText(content: string[]): { characters: number; lines: number } {
  let most = { characters: 0, lines: 0 }
  const shown = { characters: 0, lines: 0 }
  const count = (line: string | undefined, sign: 1 | -1) => {
    if (line === undefined || line.length <= LONG_LINE) return
    shown.characters += sign * Math.min(line.length, MAX_DRAWN_LINE)
    shown.lines += sign
  }
  for (const [index, line] of content.entries()) {
    count(line, 1)
    count(content[index - VISIBLE_LINES], -1)
    if (shown.characters > most.characters) most = { ...shown }
  }
  return most
}

function hasLongText({ changes }: Monaco.editor.IModelContentChangedEvent): boolean {
  return changes.some(({ text }) => text.length > LONG_LINE)
}
