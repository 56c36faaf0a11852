import { matchesChord } from '@tarn-forge/common/chord'
import { type ActivityItem, createActivityBar } from '../activity-bar/activity-bar'
import { activityIcons } from '../activity-bar/activity-icons'
import { pageKeys } from '../commands/shortcut-table'
import { listen } from '../dom/listen'
import type { WorkbenchLayout } from './workbench-layout'

interface SideBarView {
  element: HTMLElement
  /** Where the user goes on who has chosen the view. */
  focus(): void
}

const ACTIVITIES: ActivityItem[] = [
  { id: 'explorer', title: 'Explorer', icon: activityIcons.explorer },
  { id: 'search', title: 'Search', icon: activityIcons.search },
  { id: 'projects', title: 'Projects', icon: activityIcons.projects, enabled: false },
  { id: 'testing', title: 'Testing', icon: activityIcons.testing, enabled: false },
  { id: 'source-control', title: 'Source Control', icon: activityIcons.sourceControl, enabled: false },
  { id: 'chat', title: 'AI Chat', icon: activityIcons.chat, enabled: false },
  { id: 'settings', title: 'Settings', icon: activityIcons.settings, enabled: false },
]

export type SideBar = ReturnType<typeof createSideBar>

/** The side bar, which shows one of its views at a time, and the activity bar that chooses it. */
export function createSideBar(layout: WorkbenchLayout) {
  const views = new Map<string, SideBarView>()
  let current = 'explorer'
  const activityBar = createActivityBar(layout.activityBarHost, ACTIVITIES, choose)
  activityBar.setActive(current)
  listen(window, 'keydown', (event) => {
    if (!matchesChord(event, pageKeys.showExplorer)) return
    event.preventDefault()
    showView('explorer')
  })

  return {
    add(id: string, view: SideBarView) {
      view.element.hidden = id !== current
      views.set(id, view)
      layout.registerPanel('sidebar', id, view.element)
    },
    showView,
    setBadge: activityBar.setBadge,
  }

  /** Shows the view, whether it shows already or not. */
  function showView(id: 'explorer' | 'search') {
    activityBar.setActive(id)
    reveal(id)
  }

  function choose(id: string) {
    if (id === 'chat') layout.togglePanelTab('chat')
    // The view that shows already goes away with the side bar.
    else if (id === current && layout.isVisible('sidebar')) layout.toggleSidebar()
    else reveal(id)
  }

  function reveal(id: string) {
    current = id
    // Source control lies at the foot of the explorer.
    const chosen = views.get(id) ?? views.get('explorer')
    for (const view of views.values()) view.element.hidden = view !== chosen
    if (!layout.isVisible('sidebar')) layout.toggleSidebar()
    chosen?.focus()
  }
}
