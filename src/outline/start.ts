import type { EditorGroup } from '../editor/editor-groups'
import type { CodeEditor } from '../editor/editor-types'
import type { Workbench } from '../workbench/workbench'
import { createBreadcrumbs } from './breadcrumbs'
import { createOutlineView } from './outline-view'

export function startOutline({ layout, editorGroups, languageDocuments }: Workbench): void {
  const outline = createOutlineView(languageDocuments)
  layout.registerRightView('outline', 'OUTLINE', outline.element)

  const bars = new Map<CodeEditor, HTMLElement>()
  addBreadcrumbs(editorGroups.activeGroup())
  editorGroups.onDidCreateGroup(addBreadcrumbs)
  follow(editorGroups.activeEditor())
  editorGroups.onDidChangeActiveEditor(follow)

  function addBreadcrumbs({ tabsEl, editor }: EditorGroup) {
    const breadcrumbs = createBreadcrumbs(languageDocuments)
    tabsEl.after(breadcrumbs.element)
    breadcrumbs.retarget(editor)
    bars.set(editor, breadcrumbs.element)
    editor.onDidDispose(() => {
      breadcrumbs.dispose()
      bars.delete(editor)
    })
  }

  function follow(active: CodeEditor) {
    for (const [editor, bar] of bars) {
      const isActive = editor === active
      bar.id = isActive ? 'editor-breadcrumbs' : ''
      bar.ariaLabel = isActive ? 'Breadcrumbs' : 'Breadcrumbs of the other editor group'
    }
    outline.retarget(active)
  }
}
