import { activities } from '../activity-bar/activities'
import { type ActivityItem, createActivityBar } from '../activity-bar/activity-bar'
import { bridge } from '../bridge'
import type { View } from './view'
import type { WorkbenchLayout } from './workbench-layout'

/**
 * The left side bar, which shows one view at a time, and the activity bar that selects it. Adding an item of
 * `activities` enables it in its fixed place; any other item is appended.
 */
export interface SideBar {
  addView(item: ActivityItem, view: View): void
  /** Appends `section` to a view that was added earlier. The item shows that view and focuses the section. */
  addSection(item: ActivityItem, viewId: string, section: View): void
  /** Adds an item that runs an action instead of showing a view. */
  addAction(item: ActivityItem, run: () => void): void
  /** Shows and focuses a view or section. Unlike a click on its item, this never hides the side bar. */
  showView(id: string): void
  /** Null and counts below 1 hide the badge. */
  setBadge(id: string, count: number | null): void
}

export function createSideBar(layout: WorkbenchLayout): SideBar {
  /** By item id. `root` is the view itself, or the view that contains the section. */
  const entries = new Map<string, { view: View; root: HTMLElement }>()
  const actions = new Map<string, () => void>()
  let currentId = activities.explorer.id

  const placeholders = Object.values(activities).map((item) => ({ ...item, enabled: false }))
  const activityBar = createActivityBar(layout.activityBarHost, placeholders, select)
  activityBar.setActive(currentId)
  layout.onDidShowSidebar(notifyShown)
  bridge.layout.onToggleSidebar(() => {
    if (layout.isVisible('sidebar')) layout.toggleSidebar()
    else showView(currentId)
  })

  return {
    addView(item, view) {
      view.element.hidden = item.id !== currentId
      layout.registerPanel(view.element)
      addEntry(item, view, view.element)
    },
    addSection(item, viewId, section) {
      const { root } = entryOf(viewId)
      root.append(section.element)
      addEntry(item, section, root)
    },
    addAction(item, run) {
      actions.set(item.id, run)
      activityBar.enable(item)
    },
    showView,
    setBadge: activityBar.setBadge,
  }

  function addEntry(item: ActivityItem, view: View, root: HTMLElement) {
    entries.set(item.id, { view, root })
    activityBar.enable(item)
    if (!root.hidden && layout.isVisible('sidebar')) view.onShow?.()
  }

  function entryOf(id: string) {
    const entry = entries.get(id)
    if (!entry) throw new Error(`side bar: no view has the id "${id}"`)
    return entry
  }

  function select(id: string) {
    const action = actions.get(id)
    if (action) {
      // The click has marked the item, but the side bar still shows the same view.
      activityBar.setActive(currentId)
      action()
    } else if (id === currentId && layout.isVisible('sidebar')) layout.toggleSidebar()
    else showView(id)
  }

  function showView(id: string) {
    const { view, root } = entryOf(id)
    const wasHidden = root.hidden
    currentId = id
    activityBar.setActive(id)
    for (const entry of entries.values()) entry.root.hidden = entry.root !== root
    if (!layout.isVisible('sidebar')) layout.toggleSidebar()
    else if (wasHidden) notifyShown()
    view.focus?.()
  }

  function notifyShown() {
    for (const { view, root } of entries.values()) if (!root.hidden) view.onShow?.()
  }
}
