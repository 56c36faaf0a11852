import { isAxClassXml, XML_HEAD_LENGTH } from '@tarn-forge/common/ax-class-xml'
import { bridge } from '../bridge'
import type { CodeEditor, TextModel } from '../editor/editor-types'
import type { LanguageDocuments } from '../language/language-documents'
import { type DocumentSymbol, readSymbols } from './symbols'

/** Whether the language server has symbols for the document: an X++ file or the XML file of a class. */
export function isXppCodeModel(model: TextModel): boolean {
  const language = model.getLanguageId()
  if (language !== 'xml') return language === 'xpp'
  const { lineNumber, column } = model.getPositionAt(XML_HEAD_LENGTH)
  const head = { startLineNumber: 1, startColumn: 1, endLineNumber: lineNumber, endColumn: column }
  return isAxClassXml(model.getValueInRange(head))
}

/** Calls the listener each time the language server connects; returns a disposer. Requests fail until then. */
export function onServerConnected(listener: () => void): () => void {
  let before: string | undefined
  return bridge.status.onUpdate(({ lsp }) => {
    if (lsp.state === 'connected' && before !== 'connected') listener()
    before = lsp.state
  })
}

/** Rejects while the language server is down. */
export async function requestSymbols(
  documents: Pick<LanguageDocuments, 'request'>,
  model: TextModel,
): Promise<DocumentSymbol[]> {
  return readSymbols(await documents.request('textDocument/documentSymbol', model))
}

export function revealSymbol(
  editor: CodeEditor,
  { line, character }: DocumentSymbol,
  takesFocus = true,
): void {
  const lineNumber = line + 1
  editor.revealLineInCenter(lineNumber)
  editor.setPosition({ lineNumber, column: character + 1 })
  if (takesFocus) editor.focus()
}
