/*
 * Connects Quick Open to the workbench and its editors. Installing it yields `showPalette`, which
 * the editor action then runs from F1 or the context menu. The editor commands are gathered afresh
 * on each call, against the registry's current list.
 */
import type { Workbench } from '../workbench/workbench'
import { listEditorCommands, PALETTE_TITLE } from './editor-commands'
import { installQuickOpen } from './quick-open'

export function startQuickOpen({
  monaco,
  commands,
  editorGroups,
  recentFiles,
  opener: { openUri, openAtLine },
}: Workbench): void {
  const { showPalette } = installQuickOpen({
    commandRegistry: commands,
    listEditorCommands: () => listEditorCommands(editorGroups, commands.list()),
    recentFiles,
    openUri,
    openAtLine,
  })
  editorGroups.addEditorAction({
    id: 'workbench.commandPalette',
    label: PALETTE_TITLE,
    keybindings: [monaco.KeyCode.F1],
    contextMenuGroupId: 'z_commands',
    run: showPalette,
  })
}
