// The panel keeps no document: it sends edits to the host one at a time and updates its view in place from each
// snapshot.
import { reportUnexpected } from '@tarn-forge/common/report-unexpected'
import { onPageEvent } from '../dom/page-events'
import { lazyView } from '../layout/view'
import type { Workbench } from '../workbench/workbench'
import type { DesignerPanel } from './designer-panel'

const TAB_ID = 'designer'

export function startDesigner(workbench: Workbench): void {
  const { layout, editorGroups } = workbench
  const view = lazyView(async () => (await import('./designer-panel')).createDesignerPanel(workbench))

  /** The tab exists only from its first use. */
  function showPanel(use: (panel: DesignerPanel) => Promise<void>) {
    layout.registerPanelTab(TAB_ID, 'DESIGNER', view)
    layout.showPanelTab(TAB_ID)
    view.load().then(use).catch(reportUnexpected)
  }

  onPageEvent('xpp:open-designer', (detail) => {
    if (typeof detail?.relPath === 'string') showPanel((panel) => panel.openDesigner(detail.relPath))
  })
  editorGroups.addEditorAction({
    id: 'xpp.openDesigner',
    label: 'X++: Open Designer',
    contextMenuGroupId: 'navigation',
    run(editor) {
      const uri = editor.getModel()?.uri.toString()
      if (uri) showPanel((panel) => panel.openDocument(uri))
    },
  })
}
