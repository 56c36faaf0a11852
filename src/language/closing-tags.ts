/*
 * Looks for the element that the lines above leave open and copies the indentation of its line, in
 * XML documents only.
 */
import type { CodeEditor, TypingEditor } from '../editor/editor-types'
import { lineOfOpenElement } from './markup-folds'

/** Moves a closing tag below its opening tag, once its "</" has been typed at the start of a line. */
export function alignClosingTags(editor: CodeEditor): void {
  ;(editor as TypingEditor).onDidType((typed) => {
    const model = editor.getModel()
    const position = editor.getPosition()
    if (typed !== '/' || model?.getLanguageId() !== 'xml' || !position) return
    const { lineNumber, column } = position
    const beforeCursor = model.getLineContent(lineNumber).slice(0, column - 1)
    if (!/^\s*<\/$/.test(beforeCursor)) return
    // Ends before the cursor's line, so that the unfinished tag isn't part of the markup.
    const markup = { startLineNumber: 1, startColumn: 1, endLineNumber: lineNumber, endColumn: 1 }
    const openingLine = lineOfOpenElement(model.getValueInRange(markup))
    if (openingLine === undefined) return
    const indentation = /^\s*/.exec(model.getLineContent(openingLine))![0]
    // Covers only what precedes the "</": with four spaces before it, the cursor is at column 7
    // and the range ends at column 5.
    const range = { ...markup, startLineNumber: lineNumber, endColumn: column - 2 }
    editor.executeEdits('xpp.alignClosingTag', [{ range, text: indentation }])
  })
}
