import type { CodeEditor, TypingEditor } from '../editor/editor-types'

const SECTION_START = '<![CDATA['
const CODE_INDENT = '    '

/**
 * Helps typing a new CDATA section in an element file. Monaco closes the brackets in "<![CDATA[" like those in code,
 * though only "]]>" ends the section, and it continues the indentation of the markup.
 */
export function formatCodeSections(editor: CodeEditor): void {
  ;(editor as TypingEditor).onDidType((typed) => {
    const model = editor.getModel()
    const position = editor.getPosition()
    if (!/^(?:\[|>|\r?\n)$/.test(typed) || model?.getLanguageId() !== 'xml' || !position) return
    const { lineNumber, column } = position
    const line = model.getLineContent(lineNumber)
    const before = line.slice(0, column - 1)
    const replace = (startColumn: number, endColumn: number, text: string) => {
      const range = { startLineNumber: lineNumber, startColumn, endLineNumber: lineNumber, endColumn }
      editor.executeEdits('xpp.formatCodeSection', [{ range, text }])
    }
    if (typed === '[') {
      // Keep the end of a section that was there before.
      const [closed = ''] = before.endsWith(SECTION_START)
        ? (/^\]{1,2}(?!\]?>)/.exec(line.slice(column - 1)) ?? [])
        : []
      if (closed) replace(column, column + closed.length, '')
    } else if (typed === '>') {
      if (/^\s+\]\]>$/.test(before)) replace(1, column - ']]>'.length, '')
    } else if (lineNumber > 1 && model.getLineContent(lineNumber - 1).endsWith(SECTION_START)) {
      if (/^\s*$/.test(before)) replace(1, column, CODE_INDENT)
    }
  })
}
