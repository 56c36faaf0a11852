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

/** Tokenizing this many lines takes a few dozen milliseconds. */
const MAX_LINES_AT_ONCE = 2000

/**
 * Colors the visible lines before they are painted. Monaco does that when the page is idle, which flickers. A document
 * of ordinary length is tokenized as a whole, or a bracket would be red until its counterpart below has tokens too.
 */
export function tokenizeVisibleLinesAtOnce(editor: CodeEditor): void {
  const tokenize = () => {
    const model = editor.getModel() as ModelWithTokens | null
    const lastVisibleLine = editor.getVisibleRanges().at(-1)?.endLineNumber
    if (!model || !lastVisibleLine) return
    const lineCount = model.getLineCount()
    const line = lineCount <= MAX_LINES_AT_ONCE ? lineCount : lastVisibleLine
    if (line <= MAX_LINES_AT_ONCE) model.tokenization.forceTokenization(line)
    // Further down, Monaco guesses from the lines around, and corrects the colors later.
    else editor.handleInitialized?.()
  }
  editor.onDidChangeModel(tokenize)
  editor.onDidScrollChange(tokenize)
  editor.onDidLayoutChange(tokenize)
}

/**
 * Tokenizes changed lines at once. Monaco does that when the page is idle, and until then neither closes brackets nor
 * indents, which a fast typist notices on a busy machine.
 */
export function tokenizeEditsAtOnce(editor: CodeEditor): void {
  editor.onDidChangeModelContent(({ changes }) => {
    const { tokenization } = editor.getModel() as ModelWithTokens
    for (const { range, text } of changes) {
      const lastLine = range.startLineNumber + text.split('\n').length - 1
      for (let line = range.startLineNumber; line <= lastLine; line++) tokenization.tokenizeIfCheap(line)
    }
  })
}
