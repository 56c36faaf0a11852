import type * as Monaco from 'monaco-editor/editor.js'
import type { EditorGroups } from '../editor/editor-groups'
import type { CodeEditor, TextModel } from '../editor/editor-types'
import type { TabStrip } from '../editor/tab-strip'

/** The parts of the page that the application's self-test drives directly, under the names its scripts use. */
interface SelfTestHook {
  editorApi: typeof Monaco
  /** The first group's editor and its tabs. */
  editor: CodeEditor
  tabs: TabStrip
  editorGroups: EditorGroups
  breadcrumbsEl: HTMLElement
  openInTab: EditorGroups['openInActiveGroup']
  attachDocument(editorApi: typeof Monaco, model: TextModel, uri: string): void
}

declare global {
  interface Window {
    __xppSelfTest?: SelfTestHook
  }
}

/** Only a page that was opened for the self-test gives itself out of hand. */
export function publishSelfTestHook(hook: SelfTestHook): void {
  if (new URLSearchParams(location.search).has('selftest')) window.__xppSelfTest = hook
}
