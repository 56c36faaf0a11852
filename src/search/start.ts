/*
 * Adds the search view to the side bar, with the workbench's opener for its hits, and lets the
 * find-in-files menu command show it.
 */
import { activities } from '../activity-bar/activities'
import type { Workbench } from '../workbench/workbench'
import { createSearchView } from './search-view'

export function startSearch({ sideBar, opener, menus }: Workbench): void {
  sideBar.addView(activities.search, createSearchView(opener))
  menus.handle('menu:edit-find-in-files', () => sideBar.showView(activities.search.id))
}
