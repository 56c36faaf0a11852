/*
 * Mounts the title bar in the page's existing `#titlebar` element.
 */
import type { Workbench } from '../workbench/workbench'
import { initTitleBar } from './title-bar'

export function startTitleBar({ menus }: Workbench): void {
  initTitleBar(document.getElementById('titlebar')!, menus)
}
