/*
 * Connects the tab switcher to the workbench's editor groups and documents.
 */
import type { Workbench } from '../workbench/workbench'
import { initTabSwitcher } from './tab-switcher'

export function startTabSwitcher({ editorGroups, documents }: Workbench): void {
  initTabSwitcher(editorGroups, documents)
}
