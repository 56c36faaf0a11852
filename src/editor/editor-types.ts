import type { editor } from 'monaco-editor/editor.js'

/** A Monaco editor instance. */
export type CodeEditor = editor.IStandaloneCodeEditor

/** The text of one open document, shared by all editors that show it. */
export type TextModel = editor.ITextModel
