import type { WorkbenchLayout } from '../layout/workbench-layout'

interface SideBarView {
  element: HTMLElement
  /** Where the user goes on who has chosen the view. */
  focus(): void
}

/** The views of the side bar, one shown at a time. */
export function createSideBar(layout: WorkbenchLayout) {
  const views = new Map<string, SideBarView>()
  let current = 'explorer'

  const sideBar = {
    add(id: string, view: SideBarView) {
      view.element.hidden = id !== current
      views.set(id, view)
      layout.registerPanel('sidebar', id, view.element)
    },

    /** Choosing the view that shows already hides the side bar. */
    showSideBarView(id: string) {
      if (id === current && layout.isVisible('sidebar')) layout.toggleSidebar()
      else sideBar.reveal(id)
    },

    /** Shows the view, whether it shows already or not. */
    reveal(id: string) {
      current = id
      // Source control lies at the foot of the explorer.
      const chosen = views.get(id) ?? views.get('explorer')
      for (const view of views.values()) view.element.hidden = view !== chosen
      if (!layout.isVisible('sidebar')) layout.toggleSidebar()
      chosen?.focus()
    },
  }
  return sideBar
}
