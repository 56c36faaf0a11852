import type { Workbench } from '../workbench/workbench'
import { createBreadcrumbs } from './breadcrumbs'
import { createOutlineView } from './outline-view'

export function startOutline({ layout, editorGroups, languageDocuments }: Workbench): void {
  const breadcrumbs = createBreadcrumbs(languageDocuments)
  layout.editorTabsHost.after(breadcrumbs.element)
  const outline = createOutlineView(languageDocuments)
  layout.registerRightView('outline', 'OUTLINE', outline.element)

  for (const { retarget } of [breadcrumbs, outline]) {
    retarget(editorGroups.activeEditor())
    editorGroups.onDidChangeActiveEditor(retarget)
  }
}
