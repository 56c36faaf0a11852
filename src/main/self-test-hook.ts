import type * as Monaco from 'monaco-editor/editor.js'
import type { EditorGroups } from '../editor/editor-groups'
import type { CodeEditor, TextModel } from '../editor/editor-types'
import type { TabStrip } from '../editor/tab-strip'
import { createExtensionInActiveProject } from '../scaffold/create-extension'
import type { Workbench } from '../workbench/workbench'

/** The page objects that the self-test's scripts drive directly. */
interface SelfTestHook {
  editorApi: typeof Monaco
  /** The first group's editor and its tabs. */
  editor: CodeEditor
  tabs: TabStrip
  editorGroups: EditorGroups
  breadcrumbsEl: HTMLElement
  openInTab: EditorGroups['openInActiveGroup']
  attachDocument(editorApi: typeof Monaco, model: TextModel, uri: string): void
  createExtensionInActiveProject: typeof createExtensionInActiveProject
}

declare global {
  interface Window {
    __xppSelfTest?: SelfTestHook
  }
}

/** Does nothing unless the page was opened for the self-test. */
export function publishSelfTestHook({ monaco, editorGroups, opener, languageDocuments }: Workbench): void {
  if (!new URLSearchParams(location.search).has('selftest')) return
  const { editor, tabs } = editorGroups.activeGroup()
  window.__xppSelfTest = {
    editorApi: monaco,
    editor,
    tabs,
    editorGroups,
    breadcrumbsEl: document.getElementById('editor-breadcrumbs')!,
    openInTab: opener.openInTab,
    attachDocument: (_, model) => languageDocuments.attachDocument(model),
    createExtensionInActiveProject,
  }
}
