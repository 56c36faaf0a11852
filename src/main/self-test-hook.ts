import type * as Monaco from 'monaco-editor/editor.js'
import type { EditorGroups } from '../editor/editor-groups'
import type { CodeEditor, TextModel } from '../editor/editor-types'
import { createExtensionInActiveProject } from '../scaffold/create-extension'
import type { Workbench } from '../workbench/workbench'

/** The page objects that the self-test's scripts drive directly. */
interface SelfTestHook {
  editorApi: typeof Monaco
  /** The first group's editor. */
  editor: CodeEditor
  editorGroups: EditorGroups
  attachDocument(editorApi: typeof Monaco, model: TextModel, uri: string): void
  createExtensionInActiveProject: typeof createExtensionInActiveProject
}

declare global {
  interface Window {
    __xppSelfTest?: SelfTestHook
  }
}

/** Does nothing unless the page was opened for the self-test. */
export function publishSelfTestHook({ monaco, editorGroups, languageDocuments }: Workbench): void {
  if (!new URLSearchParams(location.search).has('selftest')) return
  window.__xppSelfTest = {
    editorApi: monaco,
    editor: editorGroups.activeGroup().editor,
    editorGroups,
    attachDocument: (_, model) => languageDocuments.attachDocument(model),
    createExtensionInActiveProject,
  }
}
