import type { Workbench } from '../workbench/workbench'
import { createBreadcrumbs } from './breadcrumbs'
import { createOutlineView } from './outline-view'

export function startOutline({ layout, editorGroups, languageDocuments }: Workbench): void {
  const breadcrumbs = createBreadcrumbs(languageDocuments)
  const outline = createOutlineView(languageDocuments)
  layout.registerRightView('outline', 'OUTLINE', outline.element)

  followActiveGroup()
  editorGroups.onDidChangeActiveEditor(followActiveGroup)

  function followActiveGroup() {
    const { tabsEl, editor } = editorGroups.activeGroup()
    tabsEl.after(breadcrumbs.element)
    breadcrumbs.retarget(editor)
    outline.retarget(editor)
  }
}
