import { bridge } from '../bridge'
import { dispatch } from '../dom/page-events'
import type { Workbench } from '../workbench/workbench'
import { installRunMenu } from './run-menu'
import { installZenModeKeys } from './zen-mode'

/** Installs zen mode and turns the Run and Model menu rows into the window events that their views listen to. */
export function startCommands({ menus, keyChords }: Workbench): void {
  installZenModeKeys(keyChords)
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
