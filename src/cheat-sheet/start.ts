/*
 * Binds one shared cheat sheet to its key and its Help menu item, so either closes what the other
 * opened.
 */
import { pageKeys } from '../commands/shortcut-table'
import type { Workbench } from '../workbench/workbench'
import { createCheatSheet } from './cheat-sheet'

export function startCheatSheet({ keyChords, menus }: Workbench): void {
  const { toggle } = createCheatSheet()
  keyChords.on(pageKeys.cheatSheet, toggle)
  menus.handle('menu:help-cheatsheet', toggle)
}
