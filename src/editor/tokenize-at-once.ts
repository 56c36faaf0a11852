import type * as Monaco from 'monaco-editor/editor.js'
import type { CodeEditor } from './editor-types'

interface ModelWithTokens extends Monaco.editor.ITextModel {
  tokenization: {
    /** Does nothing if the lines above have to be tokenized first. */
    tokenizeIfCheap(line: number): void
    /** Also tokenizes the lines above that have no tokens yet. */
    forceTokenization(line: number): void
  }
}

/** Tokenizing this many characters, about 2000 lines, takes a few dozen milliseconds. */
const MAX_CHARACTERS_AT_ONCE = 100_000
/** Most methods are shorter. */
const MAX_LINES_BELOW = 200

/** Colors the visible lines before they are painted. Monaco does that when the page is idle, which flickers. */
export function tokenizeVisibleLinesAtOnce(editor: CodeEditor): void {
  const tokenize = () => {
    const model = editor.getModel() as ModelWithTokens | null
    const visible = editor.getVisibleRanges()
    const [firstVisibleLine, lastVisibleLine] = [visible[0]?.startLineNumber, visible.at(-1)?.endLineNumber]
    if (!model || !firstVisibleLine || !lastVisibleLine) return
    const isCheap = (from: number, to: number) =>
      model.getOffsetAt({ lineNumber: to + 1, column: 1 }) -
        model.getOffsetAt({ lineNumber: from, column: 1 }) <=
      MAX_CHARACTERS_AT_ONCE
    const lastLine = endOfCode(model, lastVisibleLine)
    if (isCheap(1, lastLine)) model.tokenization.forceTokenization(lastLine)
    // Further down, Monaco guesses from the lines around, and corrects the colors later.
    else if (isCheap(firstVisibleLine, lastVisibleLine)) editor.handleInitialized?.()
  }
  editor.onDidChangeModel(tokenize)
  editor.onDidScrollChange(tokenize)
  editor.onDidLayoutChange(tokenize)
}

/**
 * Returns the line where the method at `line` ends. A visible bracket would be red as long as its counterpart further
 * down has no tokens.
 */
function endOfCode(model: Monaco.editor.ITextModel, line: number): number {
  const limit = Math.min(line + MAX_LINES_BELOW, model.getLineCount())
  while (line < limit && !model.getLineContent(line).includes(']]>')) line++
  return line
}

/**
 * Tokenizes changed lines at once. Monaco does that when the page is idle, and until then neither closes brackets nor
 * indents, which a fast typist notices on a busy machine.
 */
export function tokenizeEditsAtOnce(editor: CodeEditor): void {
  editor.onDidChangeModelContent(({ changes }) => {
    const model = editor.getModel() as ModelWithTokens
    for (const { range, text } of changes) {
      // A change further up may have removed lines since.
      const lastLine = Math.min(range.startLineNumber + text.split('\n').length - 1, model.getLineCount())
      for (let line = range.startLineNumber; line <= lastLine; line++)
        model.tokenization.tokenizeIfCheap(line)
    }
  })
}
