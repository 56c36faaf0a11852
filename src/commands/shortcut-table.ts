/*
 * Builds one list of shortcuts when the module loads, from a hand-ordered part followed by the
 * menu rows whose keys that part doesn't contain. Rows made by `menu` look up their keys by
 * channel, so a changed accelerator shows up here by itself, while a channel that no menu has
 * makes the import throw. The table isn't only for display: `disableShortcutsInDialogs` takes the
 * keys to block from it and from `unlistedKeys`. A shortcut added here is therefore also blocked
 * in dialogs, unless its id is on that function's list of exceptions.
 */
import type { MenuSpecRow } from '@tarn-forge/common/menus'
import { menuKey, menuOf, menuRow, menuRows, shortcutOf } from './menu-rows'

/**
 * Derived from the array below, so a new area is added there and the type follows.
 */
export type ShortcutArea = (typeof shortcutAreas)[number]

export interface ShortcutRow {
  /**
   * `disableShortcutsInDialogs` matches its exceptions by this id. If "edit.undo" were renamed
   * here alone, Undo would stop working in dialogs.
   */
  id: string
  /** The two keys of a chord are separated by a space: "Ctrl+K Ctrl+S". */
  keys: string
  /**
   * The text to display, not an id. Menu rows get "menu label: row label" unless another text is
   * given.
   */
  command: string
  area: ShortcutArea
  /** The condition under which the shortcut works, or the reason why it is disabled. */
  when?: string
}

/**
 * `as const` keeps the literal names; without it `ShortcutArea` would widen to string and a
 * misspelled area would compile.
 */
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
  continueDebugging: 'F5',
} as const

/** Further shortcuts without a menu row, which the cheat sheet doesn't list. */
export const unlistedKeys = {
  editorCommands: 'F1',
  goToLine: 'Ctrl+G',
  nextProblem: 'F8',
  previousProblem: 'Shift+F8',
} as const

/**
 * `keys` must be a real string even where it comes from a menu row, since the dialog code splits
 * it at the space and blocks the first part: "Ctrl+K Ctrl+0…9" gives "Ctrl+K".
 */
const row = (area: ShortcutArea, id: string, keys: string, command: string, when?: string): ShortcutRow => ({
  id,
  keys,
  command,
  area,
  when,
})

/** A shortcut row whose keys, and unless given its text, come from the menu row of `channel`. */
const menu = (
  area: ShortcutArea,
  id: string,
  channel: string,
  { command = titleInMenu(menuRow(channel)), when }: { command?: string; when?: string } = {},
) => row(area, id, menuKey(channel)!, command, when)

/**
 * A row labelled "Start Build" in a menu labelled "Run" becomes "Run: Start Build". A row that is
 * in several menus gets the label of the first. This constant may stand below `menu`, which reads
 * it only when called, but it must stay above `arrangedShortcuts`, whose rows call `menu` during
 * loading.
 */
const titleInMenu = (menuRow: MenuSpecRow) => `${menuOf(menuRow).label}: ${menuRow.label}`

/**
 * Shared by both directions of the tab switcher.
 */
const IN_SWITCHER = '2+ open tabs; hold Ctrl, commits when Ctrl is released'
const PAUSED = 'paused debug session'
/**
 * Marks rows whose keys are written out in the table, as they have no entry in `pageKeys`. Of
 * these, only "view.reload" isn't an exception in `disableShortcutsInDialogs`, so Ctrl+R is
 * blocked there while the zoom and developer tools keys still work.
 */
const SHELL_KEY = "the window's own key"

/** The shortcuts whose order, text or area isn't derived from the menus. */
const arrangedShortcuts: readonly ShortcutRow[] = [
  row('Workbench', 'workbench.quickOpen', pageKeys.quickOpen, 'Quick Open (files / recents)'),
  row(
    'Workbench',
    'workbench.commandPalette',
    pageKeys.commandPalette,
    'Command Palette (Quick Open in ">" mode)',
  ),
  menu('Workbench', 'file.newTextFile', 'menu:file-new-text'),
  menu('Workbench', 'file.newWindow', 'menu:file-new-window'),
  menu('Workbench', 'file.openFile', 'menu:file-open'),
  menu('Workbench', 'file.openFolder', 'menu:workspace-open', { command: 'File: Open Folder… (workspace)' }),
  menu('Workbench', 'file.save', 'menu:save'),
  menu('Workbench', 'file.saveAs', 'menu:file-save-as'),
  menu('Workbench', 'file.saveAll', 'menu:save-all'),
  menu('Workbench', 'file.closeEditor', 'menu:file-close-editor'),
  menu('Workbench', 'workbench.findInFiles', 'menu:edit-find-in-files'),
  menu('Workbench', 'workbench.replaceInFiles', 'menu:edit-replace-in-files', {
    when: 'disabled — the Search view can only find',
  }),
  menu('Workbench', 'build.buildModel', 'menu:build-model'),
  menu('Workbench', 'build.buildModelModelMenu', 'menu:build-model', {
    command: 'Model: Build Model… (alias of File → Build Model…)',
  }),
  menu('Workbench', 'build.startBuild', 'menu:run-start-build', { when: 'unless a debug session is paused' }),
  menu('Workbench', 'build.buildWithoutSync', 'menu:run-build-without-sync'),
  menu('Workbench', 'build.cancelBuild', 'menu:run-cancel-build', { when: 'while a build is running' }),
  menu('Workbench', 'build.restartBuild', 'menu:run-restart-build', {
    when: 'after a build, while none is running',
  }),
  row('Workbench', 'workbench.toggleTerminal', pageKeys.toggleTerminal, 'View: Toggle Terminal (panel)'),
  row(
    'Workbench',
    'workbench.keyboardShortcuts',
    pageKeys.cheatSheet,
    'Help: Keyboard Shortcuts (this sheet)',
  ),
  menu('Editor', 'edit.undo', 'menu:edit-undo'),
  menu('Editor', 'edit.redo', 'menu:edit-redo'),
  menu('Editor', 'edit.cut', 'menu:edit-cut'),
  menu('Editor', 'edit.copy', 'menu:edit-copy'),
  menu('Editor', 'edit.paste', 'menu:edit-paste'),
  menu('Editor', 'edit.find', 'menu:edit-find'),
  menu('Editor', 'edit.replace', 'menu:edit-replace'),
  menu('Editor', 'edit.toggleLineComment', 'menu:edit-toggle-line-comment'),
  menu('Editor', 'edit.toggleBlockComment', 'menu:edit-toggle-block-comment'),
  row('Tabs', 'tabs.nextEditor', pageKeys.nextEditor, 'Tabs: Next Editor (MRU switcher)', IN_SWITCHER),
  row(
    'Tabs',
    'tabs.prevEditor',
    pageKeys.previousEditor,
    'Tabs: Previous Editor (MRU switcher)',
    IN_SWITCHER,
  ),
  menu('View', 'view.togglePrimarySideBar', 'menu:toggle-sidebar'),
  menu('View', 'view.togglePanel', 'menu:toggle-output'),
  menu('View', 'view.toggleSecondarySideBar', 'menu:toggle-secondary'),
  menu('View', 'view.splitEditorRight', 'menu:split-editor'),
  row('View', 'view.zenMode', pageKeys.zenMode, 'View: Toggle Zen Mode'),
  row('View', 'view.exitZenMode', 'Escape', 'View: Exit Zen Mode', 'zen mode active and no overlay open'),
  row('View', 'view.reload', 'Ctrl+R', 'View: Reload Window', SHELL_KEY),
  row('View', 'view.toggleDevTools', 'Ctrl+Shift+I', 'View: Toggle Developer Tools', SHELL_KEY),
  row('View', 'view.resetZoom', 'Ctrl+0', 'View: Reset Zoom', SHELL_KEY),
  row('View', 'view.zoomIn', 'Ctrl+=', 'View: Zoom In', SHELL_KEY),
  row('View', 'view.zoomOut', 'Ctrl+-', 'View: Zoom Out', SHELL_KEY),
  menu('Debug', 'debug.toggleBreakpoint', 'menu:debug-toggle-breakpoint'),
  row('Debug', 'debug.continue', pageKeys.continueDebugging, 'Debug: Continue', PAUSED),
  menu('Debug', 'debug.stepOver', 'menu:debug-step-over', { when: PAUSED }),
  menu('Debug', 'debug.stepInto', 'menu:debug-step-into', { when: PAUSED }),
  menu('Debug', 'debug.stepOut', 'menu:debug-step-out', { when: PAUSED }),
  menu('Chat', 'chat.toggleAiChat', 'menu:toggle-chat', { command: 'View: Toggle AI Chat (panel)' }),
  menu('Workbench', 'workbench.openSettings', 'menu:file-preferences', {
    command: 'Preferences: Open Settings',
  }),
  row('Editor', 'editor.bookmarkToggle', pageKeys.toggleBookmark, 'Bookmarks: Toggle Bookmark'),
  row('Editor', 'editor.bookmarkNumbered', 'Ctrl+K Ctrl+0…9', 'Bookmarks: Toggle Numbered Bookmark (0–9)'),
]

/**
 * Keyed by menu id. The rows of any other menu go to "Workbench", so a menu that deserves its own
 * area needs an entry here.
 */
const AREA_BY_MENU: Record<string, ShortcutArea> = { edit: 'Editor', view: 'View' }

/** Every shortcut of the application: the arranged ones, then those of all other menu rows. */
export const shortcutTable: readonly ShortcutRow[] = [
  ...arrangedShortcuts,
  ...menuRows.flatMap((menuRow) => {
    // This is the displayed shortcut, so a `keyHint` takes precedence over the accelerator, and an
    // `alternateAccelerator` isn't listed.
    const keys = shortcutOf(menuRow)
    // Compares the exact text of the keys, not the commands. The Save row is skipped because
    // "file.save" already has its keys, and a different command with those keys would be skipped
    // as well. Menu rows aren't compared with each other, so two that share keys and aren't
    // arranged above would both be listed.
    if (!keys || arrangedShortcuts.some((arranged) => arranged.keys === keys)) return []
    const area = AREA_BY_MENU[menuOf(menuRow).id] ?? 'Workbench'
    // The id falls back to the channel, so a menu row with a shortcut needs a command or a
    // channel.
    return [row(area, menuRow.command ?? menuRow.channel!, keys, titleInMenu(menuRow))]
  }),
]
