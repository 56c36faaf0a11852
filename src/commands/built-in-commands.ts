import { reportUnexpected } from '@tarn-forge/common/report-unexpected'
import { bridge } from '../bridge'
import { dispatch } from '../dom/page-events'
import type { EditorGroups } from '../editor/editor-groups'
import type { WorkbenchLayout } from '../layout/workbench-layout'
import type { CommandRegistry, CommandSpec } from './command-registry'
import { menuKey, menuRow } from './menu-rows'
import type { Menus } from './menus'
import { pageKeys } from './shortcut-table'
import { toggleZenMode } from './zen-mode'

interface Dependencies {
  layout: Pick<WorkbenchLayout, 'toggleRightSidebar'>
  editorGroups: Pick<EditorGroups, 'runAction' | 'splitRight'>
  menus: Pick<Menus, 'isEnabled'>
}

/**
 * Registers the command catalogue, in the order in which the palette lists it. A second call does nothing.
 */
export function registerBuiltinCommands(
  registry: CommandRegistry,
  { layout, editorGroups, menus }: Dependencies,
): void {
  if (registry.get('file.save')) return

  const commands: CommandSpec[] = [
    relayed('file.newTextFile', 'menu:file-new-text'),
    relayed('file.newFile', 'menu:file-new'),
    relayed('file.newWindow', 'menu:file-new-window'),
    relayed('file.openFile', 'menu:file-open'),
    relayed('file.save', 'menu:save'),
    relayed('file.saveAs', 'menu:file-save-as'),
    relayed('file.saveAll', 'menu:save-all'),
    relayed('file.toggleAutoSave', 'menu:file-toggle-auto-save'),
    relayed('file.revert', 'menu:file-revert'),
    relayed('file.closeEditor', 'menu:file-close-editor'),
    command('file.openAotFolder', 'Open AOT folder…', () => {
      bridge.aot.chooseRoot().catch(reportUnexpected)
    }),
    relayed('edit.undo', 'menu:edit-undo'),
    relayed('edit.redo', 'menu:edit-redo'),
    relayed('edit.cut', 'menu:edit-cut'),
    relayed('edit.copy', 'menu:edit-copy'),
    relayed('edit.paste', 'menu:edit-paste'),
    relayed('edit.find', 'menu:edit-find'),
    relayed('edit.replace', 'menu:edit-replace'),
    relayed('edit.findInFiles', 'menu:edit-find-in-files'),
    relayed('edit.replaceInFiles', 'menu:edit-replace-in-files'),
    relayed('edit.toggleLineComment', 'menu:edit-toggle-line-comment'),
    relayed('edit.toggleBlockComment', 'menu:edit-toggle-block-comment'),
    relayed('view.togglePrimarySideBar', 'menu:toggle-sidebar'),
    relayed('view.togglePanel', 'menu:toggle-output'),
    relayed('view.toggleAiChat', 'menu:toggle-chat'),
    relayed('view.resetLayout', 'menu:reset-layout'),
    command('view.toggleZenMode', 'Toggle Zen Mode', toggleZenMode, { keybinding: pageKeys.zenMode }),
    relayed('run.startBuild', 'menu:run-start-build'),
    relayed('run.buildWithoutSync', 'menu:run-build-without-sync'),
    relayed('run.buildProject', 'menu:run-build-project'),
    relayed('run.cancelBuild', 'menu:run-cancel-build'),
    relayed('run.restartBuild', 'menu:run-restart-build'),
    command('xpp.buildModel', 'X++: Build Model…', () => dispatch('xpp:build-model'), {
      keybinding: menuKey('menu:build-model'),
      // Cancel Build is enabled exactly while a build is running.
      enabled: () => !menus.isEnabled('menu:run-cancel-build'),
    }),
    command('xpp.buildProject', 'X++: Build Project', () => dispatch('xpp:build-project')),
    command('xpp.databaseSync', 'X++: Database Sync', () => dispatch('xpp:db-sync')),
    command('xpp.deploy', 'X++: Deploy (Build + Sync + Restart AOS)', () => dispatch('xpp:deploy')),
    command('xpp.createPackage', 'X++: Create Deployable Package…', () => dispatch('xpp:create-package')),
    command('xpp.newTableExtension', 'New Table Extension', () => newObject('tableExtension')),
    command('xpp.newClassExtension', 'New Class Extension', () => newObject('classExtension')),
    command('xpp.newCocWrapper', 'New CoC Method Wrapper', () => newObject('cocWrapper')),
    command('xpp.newEventHandler', 'New Event Handler', () => newObject('eventHandler')),
    relayed('debug.start', 'menu:debug-start'),
    relayed('debug.toggleBreakpoint', 'menu:debug-toggle-breakpoint'),
    relayed('debug.inlineBreakpoint', 'menu:debug-inline-breakpoint'),
    relayed('debug.conditionalBreakpoint', 'menu:debug-conditional-breakpoint'),
    relayed('debug.logpoint', 'menu:debug-logpoint'),
    relayed('debug.enableAllBreakpoints', 'menu:debug-enable-all'),
    relayed('debug.disableAllBreakpoints', 'menu:debug-disable-all'),
    relayed('debug.removeAllBreakpoints', 'menu:debug-remove-all'),
    relayed('debug.stepOver', 'menu:debug-step-over'),
    relayed('debug.stepInto', 'menu:debug-step-into'),
    relayed('debug.stepOut', 'menu:debug-step-out'),
    command('view.toggleSecondarySideBar', 'Toggle Secondary Side Bar', layout.toggleRightSidebar, {
      keybinding: menuKey('menu:toggle-secondary'),
    }),
    command('view.splitEditorRight', 'Split Editor Right', editorGroups.splitRight, {
      keybinding: menuKey('menu:split-editor'),
    }),
    command('editor.goToDefinition', 'Go to Definition', () => editorGroups.runAction('xpp.goToDefinition'), {
      keybinding: 'F12',
    }),
    command('xpp.openDesigner', 'X++: Open Designer', () => editorGroups.runAction('xpp.openDesigner')),
    command('model.create', 'X++: Create Model…', () => dispatch('xpp:model-create')),
    command('model.updateParameters', 'X++: Update Model Parameters…', () =>
      dispatch('xpp:model-update', {}),
    ),
    command('model.viewDependencies', 'X++: View Model Dependencies…', () => dispatch('xpp:model-deps', {})),
  ]
  for (const spec of commands) registry.register(spec)

  /** A command that triggers a menu row, and takes its title, shortcut and enabled state from that row. */
  function relayed(id: string, channel: string): CommandSpec {
    return command(id, menuRow(channel).label, () => bridge.menuRelay(channel), {
      keybinding: menuKey(channel),
      enabled: () => menus.isEnabled(channel),
    })
  }
}

/** The category of a command, by the prefix of its id. */
const CATEGORIES: Record<string, string> = {
  file: 'File',
  edit: 'Edit',
  view: 'View',
  run: 'Run',
  xpp: 'X++',
  debug: 'Debug',
  editor: 'Go',
  model: 'Model',
}

function command(
  id: string,
  title: string,
  run: () => void,
  options?: Pick<CommandSpec, 'keybinding' | 'enabled'>,
): CommandSpec {
  return { id, title, category: CATEGORIES[id.split('.')[0]!], run, ...options }
}

const newObject = (kind: string) => dispatch('xpp:new-object', { kind })
