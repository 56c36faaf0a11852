/*
 * Adds the AOT explorer to the side bar and gives it the workbench's opener.
 */
import { activities } from '../activity-bar/activities'
import type { Workbench } from '../workbench/workbench'
import { createAotExplorer } from './aot-explorer'

export function startExplorer({ sideBar, opener }: Workbench): void {
  sideBar.addView(activities.explorer, createAotExplorer(opener))
}
