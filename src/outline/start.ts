/*
 * Registers one outline view for the workbench and gives each editor group a breadcrumb bar of its
 * own after its tabs. The outline is retargeted to whichever editor becomes active, while a bar
 * stays with its group's editor until that is disposed. The map from editor to bar serves to pass
 * on new open folders and to mark the active bar.
 */
import type { EditorGroup } from '../editor/editor-group'
import type { CodeEditor } from '../editor/editor-types'
import { followOpenFolders } from '../workbench/open-folders'
import type { Workbench } from '../workbench/workbench'
import { type Breadcrumbs, createBreadcrumbs } from './breadcrumbs'
import { createOutlineView } from './outline-view'

export function startOutline({ layout, editorGroups, languageDocuments }: Workbench): void {
  const outline = createOutlineView(languageDocuments)
  layout.registerRightView('outline', 'OUTLINE', outline.element)

  const bars = new Map<CodeEditor, Breadcrumbs>()
  let openFolders: readonly string[] = []
  followOpenFolders((folders) => {
    openFolders = folders
    for (const bar of bars.values()) bar.setOpenFolders(folders)
  })
  // The first group needs its bar before follow runs, which marks the active one among the bars in
  // the map.
  addBreadcrumbs(editorGroups.activeGroup())
  editorGroups.onDidCreateGroup(addBreadcrumbs)
  follow(editorGroups.activeEditor())
  editorGroups.onDidChangeActiveEditor(follow)

  function addBreadcrumbs({ tabsEl, editor }: EditorGroup) {
    const breadcrumbs = createBreadcrumbs(languageDocuments)
    tabsEl.after(breadcrumbs.element)
    // A group created later starts with the folders last reported.
    breadcrumbs.setOpenFolders(openFolders)
    breadcrumbs.retarget(editor)
    bars.set(editor, breadcrumbs)
    editor.onDidDispose(() => {
      breadcrumbs.dispose()
      bars.delete(editor)
    })
  }

  function follow(active: CodeEditor) {
    for (const [editor, { element }] of bars) {
      const isActive = editor === active
      // Keeps the id unique in the page.
      element.id = isActive ? 'editor-breadcrumbs' : ''
      element.ariaLabel = isActive ? 'Breadcrumbs' : 'Breadcrumbs of the other editor group'
    }
    outline.retarget(active)
  }
}
