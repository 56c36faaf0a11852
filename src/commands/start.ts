import { bridge } from '../bridge'
import { dispatch } from '../dom/page-events'
import type { Workbench } from '../workbench/workbench'
import { menuRow, menuRows, shortcutOf } from './menu-rows'
import { installRunMenu } from './run-menu'
import { runMenuRow } from './run-menu-row'
import { installZenModeKeys } from './zen-mode'

const OPEN_FOLDER_CHORD_TIMEOUT_MS = 1000

/**
 * Installs zen mode, adds menu rows to the editor's command list (F1), and turns the Run and Model rows into the
 * window events that their views listen to.
 */
export function startCommands({ menus, keyChords, editorGroups }: Workbench): void {
  installZenModeKeys(keyChords)
  const openFolder = menuRow('menu:workspace-open')
  keyChords.on(shortcutOf(openFolder)!, () => runMenuRow(openFolder), OPEN_FOLDER_CHORD_TIMEOUT_MS)
  for (const row of menuRows) {
    const { editorAction: id, label } = row
    if (id) editorGroups.addEditorAction({ id, label: `X++: ${label}`, run: () => runMenuRow(row) })
  }
  installRunMenu(menus)

  bridge.build.onMenuBuild(() => dispatch('xpp:build-model'))
  menus.handle('menu:run-start-build', () => dispatch('xpp:build-model'))
  menus.handle('menu:run-build-without-sync', () => dispatch('xpp:build-model'))
  menus.handle('menu:run-build-project', () => dispatch('xpp:build-project'))

  menus.handle('menu:model-create', () => dispatch('xpp:model-create'))
  menus.handle('menu:model-update', () => dispatch('xpp:model-update', {}))
  menus.handle('menu:model-references', () => dispatch('xpp:model-references', {}))
  menus.handle('menu:model-deps', () => dispatch('xpp:model-deps', {}))
  menus.handle('menu:model-delete', () => dispatch('xpp:model-delete', {}))
}
