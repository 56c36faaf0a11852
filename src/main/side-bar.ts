import type { WorkbenchLayout } from '../layout/workbench-layout'

/** The views of the side bar, one shown at a time. Source control lies at the foot of the explorer. */
export function createSideBar(layout: WorkbenchLayout) {
  const views = new Map<string, HTMLElement>()
  let current = 'explorer'

  const sideBar = {
    /** Adds a view beside the explorer. */
    add(id: string, element: HTMLElement) {
      element.hidden = true
      views.set(id, element)
      layout.registerPanel('sidebar', id, element)
    },

    /** Choosing the view that shows already hides the side bar. */
    showSideBarView(id: string) {
      if (id === current && layout.isVisible('sidebar')) layout.toggleSidebar()
      else sideBar.reveal(id)
    },

    /** Shows the view, whether it shows already or not. */
    reveal(id: string) {
      current = id
      const chosen = views.get(id)
      for (const view of views.values()) view.hidden = view !== chosen
      const explorer = document.getElementById('aot-sidebar')
      if (explorer) explorer.hidden = chosen !== undefined
      if (!layout.isVisible('sidebar')) layout.toggleSidebar()
    },
  }
  return sideBar
}
