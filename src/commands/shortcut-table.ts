import { menuKey } from './menu-rows'

export type ShortcutArea = (typeof shortcutAreas)[number]

export interface ShortcutRow {
  id: string
  /** The two keys of a chord are separated by a space: "Ctrl+K Ctrl+S". */
  keys: string
  command: string
  area: ShortcutArea
  /** The condition under which the shortcut works, or the reason why it is disabled. */
  when?: string
}

export const shortcutAreas = ['Workbench', 'Editor', 'Tabs', 'View', 'Debug', 'Chat', 'Git'] as const

/** Shortcuts that have no menu row. The key handlers and the cheat sheet both read them from here. */
export const pageKeys = {
  quickOpen: 'Ctrl+P',
  commandPalette: 'Ctrl+Shift+P',
  toggleTerminal: 'Ctrl+`',
  cheatSheet: 'Ctrl+K Ctrl+S',
  nextEditor: 'Ctrl+Tab',
  previousEditor: 'Ctrl+Shift+Tab',
  zenMode: 'Ctrl+K Z',
  toggleBookmark: 'Ctrl+K Ctrl+K',
} as const

const row = (area: ShortcutArea, id: string, keys: string, command: string, when?: string): ShortcutRow => ({
  id,
  keys,
  command,
  area,
  when,
})

/** A shortcut row whose keys come from the menu row of `channel`. */
const menu = (area: ShortcutArea, id: string, channel: string, command: string, when?: string) =>
  row(area, id, menuKey(channel)!, command, when)

const IN_SWITCHER = '2+ open tabs; hold Ctrl, commits when Ctrl is released'
const PAUSED = 'paused debug session'
const SHELL_KEY = "the window's own key"

export const shortcutTable: readonly ShortcutRow[] = [
  row('Workbench', 'workbench.quickOpen', pageKeys.quickOpen, 'Quick Open (files / recents)'),
  row(
    'Workbench',
    'workbench.commandPalette',
    pageKeys.commandPalette,
    'Command Palette (Quick Open in `>` mode)',
  ),
  menu('Workbench', 'file.newTextFile', 'menu:file-new-text', 'File: New Text File'),
  menu('Workbench', 'file.newWindow', 'menu:file-new-window', 'File: New Window'),
  menu('Workbench', 'file.openFile', 'menu:file-open', 'File: Open File…'),
  menu('Workbench', 'file.openFolder', 'menu:workspace-open', 'File: Open Folder… (workspace)'),
  menu('Workbench', 'file.save', 'menu:save', 'File: Save'),
  menu('Workbench', 'file.saveAs', 'menu:file-save-as', 'File: Save As…'),
  menu('Workbench', 'file.saveAll', 'menu:save-all', 'File: Save All'),
  menu('Workbench', 'file.closeEditor', 'menu:file-close-editor', 'File: Close Editor'),
  menu('Workbench', 'workbench.findInFiles', 'menu:edit-find-in-files', 'Edit: Find in Files'),
  menu(
    'Workbench',
    'workbench.replaceInFiles',
    'menu:edit-replace-in-files',
    'Edit: Replace in Files',
    'disabled — the Search view has no replace UI',
  ),
  menu('Workbench', 'build.buildModel', 'menu:build-model', 'File: Build Model…'),
  menu(
    'Workbench',
    'build.buildModelModelMenu',
    'menu:build-model',
    'Model: Build Model… (alias of File → Build Model…)',
  ),
  menu('Workbench', 'build.startBuild', 'menu:run-start-build', 'Run: Start Build'),
  menu('Workbench', 'build.buildWithoutSync', 'menu:run-build-without-sync', 'Run: Build Without Sync'),
  menu(
    'Workbench',
    'build.cancelBuild',
    'menu:run-cancel-build',
    'Run: Cancel Build',
    'while a build is running',
  ),
  menu(
    'Workbench',
    'build.restartBuild',
    'menu:run-restart-build',
    'Run: Restart Build',
    'after a build, while none is running',
  ),
  row('Workbench', 'workbench.toggleTerminal', pageKeys.toggleTerminal, 'View: Toggle Terminal (panel)'),
  row(
    'Workbench',
    'workbench.keyboardShortcuts',
    pageKeys.cheatSheet,
    'Help: Keyboard Shortcuts (this sheet)',
  ),
  menu('Editor', 'edit.undo', 'menu:edit-undo', 'Edit: Undo'),
  menu('Editor', 'edit.redo', 'menu:edit-redo', 'Edit: Redo'),
  menu('Editor', 'edit.cut', 'menu:edit-cut', 'Edit: Cut'),
  menu('Editor', 'edit.copy', 'menu:edit-copy', 'Edit: Copy'),
  menu('Editor', 'edit.paste', 'menu:edit-paste', 'Edit: Paste'),
  menu('Editor', 'edit.find', 'menu:edit-find', 'Edit: Find'),
  menu('Editor', 'edit.replace', 'menu:edit-replace', 'Edit: Replace'),
  menu('Editor', 'edit.toggleLineComment', 'menu:edit-toggle-line-comment', 'Edit: Toggle Line Comment'),
  menu('Editor', 'edit.toggleBlockComment', 'menu:edit-toggle-block-comment', 'Edit: Toggle Block Comment'),
  row('Tabs', 'tabs.nextEditor', pageKeys.nextEditor, 'Tabs: Next Editor (MRU switcher)', IN_SWITCHER),
  row(
    'Tabs',
    'tabs.prevEditor',
    pageKeys.previousEditor,
    'Tabs: Previous Editor (MRU switcher)',
    IN_SWITCHER,
  ),
  menu('View', 'view.togglePrimarySideBar', 'menu:toggle-sidebar', 'View: Toggle Primary Side Bar'),
  menu('View', 'view.togglePanel', 'menu:toggle-output', 'View: Toggle Panel'),
  menu('View', 'view.toggleSecondarySideBar', 'menu:toggle-secondary', 'View: Toggle Secondary Side Bar'),
  menu('View', 'view.splitEditorRight', 'menu:split-editor', 'View: Split Editor Right'),
  row('View', 'view.zenMode', pageKeys.zenMode, 'View: Toggle Zen Mode'),
  row('View', 'view.exitZenMode', 'Escape', 'View: Exit Zen Mode', 'zen mode active and no overlay open'),
  row('View', 'view.reload', 'Ctrl+R', 'View: Reload Window', SHELL_KEY),
  row('View', 'view.toggleDevTools', 'Ctrl+Shift+I', 'View: Toggle Developer Tools', SHELL_KEY),
  menu('View', 'view.resetZoom', 'resetZoom', 'View: Reset Zoom', SHELL_KEY),
  menu('View', 'view.zoomIn', 'zoomIn', 'View: Zoom In', SHELL_KEY),
  menu('View', 'view.zoomOut', 'zoomOut', 'View: Zoom Out', SHELL_KEY),
  menu('Debug', 'debug.toggleBreakpoint', 'menu:debug-toggle-breakpoint', 'Run: Toggle Breakpoint'),
  menu('Debug', 'debug.stepOver', 'menu:debug-step-over', 'Run: Step Over', PAUSED),
  menu('Debug', 'debug.stepInto', 'menu:debug-step-into', 'Run: Step Into', PAUSED),
  menu('Debug', 'debug.stepOut', 'menu:debug-step-out', 'Run: Step Out', PAUSED),
  menu('Chat', 'chat.toggleAiChat', 'menu:toggle-chat', 'View: Toggle AI Chat (panel)'),
  menu('Workbench', 'workbench.openSettings', 'menu:file-preferences', 'Preferences: Open Settings'),
  row('Editor', 'editor.bookmarkToggle', pageKeys.toggleBookmark, 'Bookmarks: Toggle Bookmark'),
  row('Editor', 'editor.bookmarkNumbered', 'Ctrl+K Ctrl+0…9', 'Bookmarks: Toggle Numbered Bookmark (0–9)'),
]
