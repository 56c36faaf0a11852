import type { editor } from 'monaco-editor/editor.js'

/** A Monaco editor instance. */
export type CodeEditor = editor.IStandaloneCodeEditor

/** The text of one open document, shared by all editors that show it. */
export type TextModel = editor.ITextModel

export interface TypingEditor extends CodeEditor {
  /** Reports text typed by the user, after the edit. Missing in Monaco's public types. */
  onDidType(listener: (text: string) => void): void
}
