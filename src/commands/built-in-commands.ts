import { dispatch } from '../dom/page-events'
import type { EditorGroups } from '../editor/editor-groups'
import type { CommandRegistry, CommandSpec } from './command-registry'
import { menuRows, shortcutOf } from './menu-rows'
import type { Menus } from './menus'
import { pageKeys } from './shortcut-table'
import { toggleZenMode } from './zen-mode'

interface Dependencies {
  editorGroups: Pick<EditorGroups, 'runAction'>
  menus: Pick<Menus, 'isEnabled' | 'run' | 'stateOf'>
}

/** Registers the commands of the menu rows, and those that have no row. A second call does nothing. */
export function registerBuiltinCommands(
  registry: CommandRegistry,
  { editorGroups, menus }: Dependencies,
): void {
  if (registry.get('file.save')) return

  for (const row of menuRows) {
    const { label, editorAction, command: id = editorAction, commandPrefix = '' } = row
    if (!id) continue
    // Building a model again is refused while a build runs, which is when Cancel Build is enabled.
    const isBlocked = () => id === 'xpp.buildModel' && menus.isEnabled('menu:run-cancel-build')
    register(id, commandPrefix + label, () => menus.run(row), {
      keybinding: shortcutOf(row),
      enabled: () => menus.stateOf(row).enabled && !isBlocked(),
    })
  }

  register('view.toggleZenMode', 'Toggle Zen Mode', toggleZenMode, { keybinding: pageKeys.zenMode })
  register('xpp.buildProject', 'X++: Build Project', () => dispatch('xpp:build-project'))
  register('editor.goToDefinition', 'Go to Definition', () => editorGroups.runAction('xpp.goToDefinition'), {
    keybinding: 'F12',
  })
  register('xpp.openDesigner', 'X++: Open Designer', () => editorGroups.runAction('xpp.openDesigner'))

  function register(
    id: string,
    title: string,
    run: () => void,
    options?: Pick<CommandSpec, 'keybinding' | 'enabled'>,
  ) {
    registry.register({ id, title, category: categoryOf(id), run, ...options })
  }
}

/** The categories that aren't simply the capitalised first part of the command's id. */
const CATEGORY_NAMES: Record<string, string> = { xpp: 'X++', editor: 'Go' }

function categoryOf(id: string): string {
  const area = id.slice(0, id.indexOf('.'))
  return CATEGORY_NAMES[area] ?? area.charAt(0).toUpperCase() + area.slice(1)
}
