import type { editor } from 'monaco-editor/editor.js'

/** One editor of the page; its language features, menus and keys are those of the component. */
export type CodeEditor = editor.IStandaloneCodeEditor

/** The text of one open document, whichever editors show it. */
export type TextModel = editor.ITextModel
