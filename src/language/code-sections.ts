/*
 * Listens to typed text in XML documents and rewrites only the whitespace before the cursor: it is
 * removed in front of a closing "]]>", and becomes one code indent on the line after a section
 * start.
 */
import type { CodeEditor, TypingEditor } from '../editor/editor-types'

const SECTION_START = '<![CDATA['
const CODE_INDENT = '    '

/** Indents a new CDATA section in an element file like code. Monaco continues the indentation of the markup. */
export function formatCodeSections(editor: CodeEditor): void {
  ;(editor as TypingEditor).onDidType((typed) => {
    const model = editor.getModel()
    const position = editor.getPosition()
    if (!/^(?:>|\r?\n)$/.test(typed) || model?.getLanguageId() !== 'xml' || !position) return
    const { lineNumber, column } = position
    const before = model.getLineContent(lineNumber).slice(0, column - 1)
    const replace = (startColumn: number, endColumn: number, text: string) => {
      const range = { startLineNumber: lineNumber, startColumn, endLineNumber: lineNumber, endColumn }
      editor.executeEdits('xpp.formatCodeSection', [{ range, text }])
    }
    if (typed === '>') {
      // With "    ]]>" the cursor is at column 8, so columns 1 to 5, the four spaces, are removed
      // and "]]>" stays.
      if (/^\s+\]\]>$/.test(before)) replace(1, column - ']]>'.length, '')
    } else if (lineNumber > 1 && model.getLineContent(lineNumber - 1).endsWith(SECTION_START)) {
      if (/^\s*$/.test(before)) replace(1, column, CODE_INDENT)
    }
  })
}
