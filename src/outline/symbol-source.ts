import type * as Monaco from 'monaco-editor/editor.js'
import { bridge } from '../bridge'
import { type DocumentSymbol, readSymbols } from './symbols'

export type CodeEditor = Monaco.editor.IStandaloneCodeEditor
export type TextModel = Monaco.editor.ITextModel

/** Where an XML file of a class tells that it is one. */
const XML_HEAD_LENGTH = 4096

/** X++ is what the language server has symbols for; a class may lie in its XML file. */
export function isXppCodeModel(model: TextModel): boolean {
  const language = model.getLanguageId()
  if (language !== 'xml') return language === 'xpp'
  const { lineNumber, column } = model.getPositionAt(XML_HEAD_LENGTH)
  const head = model.getValueInRange({
    startLineNumber: 1,
    startColumn: 1,
    endLineNumber: lineNumber,
    endColumn: column,
  })
  return /<AxClass(Extension)?[\s>]/.test(head)
}

/** Calls the listener whenever the language server has come up, for it refuses every request before. */
export function onServerConnected(listener: () => void): void {
  let before: string | undefined
  bridge.status.onUpdate(({ lsp }) => {
    if (lsp.state === 'connected' && before !== 'connected') listener()
    before = lsp.state
  })
}

/** Fails while the language server is down. */
export async function requestSymbols(model: TextModel): Promise<DocumentSymbol[]> {
  const answer = await bridge.lsp.request('textDocument/documentSymbol', {
    textDocument: { uri: model.uri.toString() },
  })
  return readSymbols(answer)
}

export function revealSymbol(editor: CodeEditor, { line, character }: DocumentSymbol): void {
  const lineNumber = line + 1
  editor.revealLineInCenter(lineNumber)
  editor.setPosition({ lineNumber, column: character + 1 })
  editor.focus()
}
