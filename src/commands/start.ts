import type { Workbench } from '../workbench/workbench'
import { menuRow, menuRows, shortcutOf } from './menu-rows'
import { installRunMenu } from './run-menu'
import { installZenModeKeys } from './zen-mode'

const OPEN_FOLDER_CHORD_TIMEOUT_MS = 1000

/** Installs zen mode and the state of the Run menu, and adds menu rows to the editor's actions. */
export function startCommands({ menus, keyChords, editorGroups }: Workbench): void {
  installZenModeKeys(keyChords)
  const openFolder = menuRow('menu:workspace-open')
  keyChords.on(shortcutOf(openFolder)!, () => menus.run(openFolder), OPEN_FOLDER_CHORD_TIMEOUT_MS)
  for (const row of menuRows) {
    const { editorAction: id, label } = row
    if (id) editorGroups.addEditorAction({ id, label: `X++: ${label}`, run: () => menus.run(row) })
  }
  installRunMenu(menus)
}
