import type * as Monaco from 'monaco-editor/editor.js'
import type { CodeEditor } from './editor-types'

interface ModelWithTokens extends Monaco.editor.ITextModel {
  tokenization: {
    /** Does nothing if the lines above have to be tokenized first. */
    tokenizeIfCheap(line: number): void
  }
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
