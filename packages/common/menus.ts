/*
 * Builds the application's menu tree from constant rows and the little state that the File menu
 * needs. The File menu is assembled anew on each call from the workspace and the recent items,
 * while the other menus are module constants that each call returns again. A few build and deploy
 * rows are shared objects that appear in two menus, and listMenuRows relies on their identity to
 * return them once. Rows hold no functions, only channel names and arguments, so whoever displays
 * them has to send the message.
 */
import { SCAFFOLD_TITLES } from './scaffold-kinds'
import { listWizardRows } from './wizards'

/**
 * The application's menus as plain data. The native menu, the title bar, the palette, the editor's actions and the
 * cheat sheet are all built from them, so a row is defined only here.
 */
export interface MenuSpec {
  id: string
  label: string
  entries: MenuSpecEntry[]
}

/**
 * Code tells the two kinds apart by testing `separator`, as listMenuRows does before it reads any
 * other field.
 */
export type MenuSpecEntry = { separator: true } | MenuSpecRow

/**
 * In the menus below, a row either has a channel or opens a submenu, not both.
 */
export interface MenuSpecRow {
  /**
   * Never set on a row. Declaring it lets code read `separator` on either kind of entry, and a
   * truthy value then rules out a row.
   */
  separator?: undefined
  label: string
  /** The key that the native menu listens to; Ctrl is the Command key on macOS. */
  accelerator?: string
  /** A second key that does the same and isn't displayed. */
  alternateAccelerator?: string
  /** The shortcut that the page displays in place of the accelerator, such as a chord; "" displays none. */
  keyHint?: string
  /** The channel that identifies the row in messages between host and page. */
  channel?: string
  /**
   * The id of the row's command in the palette, by default that of its editor action. Its first part selects the
   * category, as in "run.startBuild".
   */
  command?: string
  /** Precedes the label in the palette, for labels that aren't clear without their menu. */
  commandPrefix?: string
  /** The id of the row's action in every code editor. */
  editorAction?: string
  /**
   * Sent with the channel, and tells apart rows that share one: the zoom rows all use "menu:zoom"
   * and differ in "reset", "in" and "out".
   */
  args?: readonly string[]
  /**
   * Set only on rows whose state changes at run time, from the constants below, so that code can
   * find them without their label or position.
   */
  id?: string
  /** Default true. */
  enabled?: boolean
  /** Why the row is disabled. */
  disabledReason?: string
  /**
   * The row can be checked. Whether it currently is isn't part of the spec.
   */
  checkbox?: boolean
  /**
   * May hold separators and further submenus; listMenuRows follows them to any depth.
   */
  submenu?: MenuSpecEntry[]
}

export interface RecentItem {
  /**
   * Serves as the label of the item's row and as the argument that the row sends.
   */
  path: string
  /**
   * Selects the channel of the row, since folders and files are opened by different messages.
   */
  kind: 'folder' | 'file'
}

/**
 * The only state that shapes the specs. They are plain data and don't follow later changes, so
 * they have to be built again after one.
 */
export interface WorkspaceMenuState {
  /**
   * A null root means that no folder is open and disables Close Folder. Only null is tested, so an
   * empty string would count as open.
   */
  workspace: { root: string | null }
  /** Newest first. */
  recents: readonly RecentItem[]
}

/** The window event by which the shell offers the accelerator of a row to the page; canceled if the page runs the row. */
export const MENU_KEY_EVENT = 'tarn-forge:menu-key'

/** Rows whose state changes while the application runs. */
export const AUTO_SAVE_ROW = 'file-auto-save'
/**
 * Cancel Build and Restart Build begin disabled in RUN_MENU_SPEC; this id and the next one let
 * code address them.
 */
export const CANCEL_BUILD_ROW = 'run-cancel-build'
export const RESTART_BUILD_ROW = 'run-restart-build'
/**
 * `as const` keeps the literal ids, from which stepRow takes its parameter type, so an unlisted id
 * doesn't compile. Each id is also part of a channel, so renaming one changes the message as well.
 */
export const STEP_ROWS = ['debug-step-over', 'debug-step-into', 'debug-step-out'] as const

const NO_PAUSED_SESSION = 'No paused debug session — start debugging and break first'

/**
 * One object stands for all separators in these menus. `as const` keeps the type at `true`; a
 * widened `boolean` wouldn't fit MenuSpecEntry.
 */
const separator = { separator: true } as const

/** File > New X++ Object; a kind that begins "wizard:" names a wizard, whose commands the wizards register. */
const NEW_OBJECT_ITEMS: readonly { label: string; kind: string; command?: string }[] = [
  ...Object.entries(SCAFFOLD_TITLES).map(([kind, label]) => ({
    label,
    kind,
    command: `xpp.new${kind.charAt(0).toUpperCase()}${kind.slice(1)}`,
  })),
  ...listWizardRows().map(({ wizardId, label }) => ({ label, kind: `wizard:${wizardId}` })),
]

/**
 * One object for both the File and the Model menu. A copy in either of them would make
 * listMenuRows return the row twice.
 */
const buildModelRow: MenuSpecRow = {
  label: 'Build Model…',
  accelerator: 'Ctrl+Shift+B',
  channel: 'menu:build-model',
  command: 'xpp.buildModel',
  commandPrefix: 'X++: ',
  editorAction: 'xpp.buildModel',
}
/**
 * Shared by File and Run. Its palette command and its editor action have different ids, so both
 * are given; without `command`, the palette would use "xpp.dbSync".
 */
const databaseSyncRow: MenuSpecRow = {
  label: 'Database Sync',
  channel: 'menu:db-sync',
  command: 'xpp.databaseSync',
  commandPrefix: 'X++: ',
  editorAction: 'xpp.dbSync',
}
/**
 * Shared by File and Run, like the package row below.
 */
const deployRow: MenuSpecRow = {
  label: 'Deploy (Build + Sync + Restart AOS)',
  channel: 'menu:deploy',
  command: 'xpp.deploy',
  commandPrefix: 'X++: ',
  editorAction: 'xpp.deploy',
}
const createPackageRow: MenuSpecRow = {
  label: 'Create Deployable Package…',
  channel: 'menu:create-package',
  command: 'xpp.createPackage',
  commandPrefix: 'X++: ',
  editorAction: 'xpp.createPackage',
}

/**
 * File comes first, so it is the menu that listMenuRows reports for the shared rows. The entries
 * of the other menus are the same arrays on each call: a caller that changes one changes it for
 * later calls too.
 */
export function buildAppMenuSpecs(state: WorkspaceMenuState): MenuSpec[] {
  return [
    { id: 'file', label: 'File', entries: buildFileMenuSpec(state) },
    { id: 'edit', label: 'Edit', entries: EDIT_MENU_SPEC },
    { id: 'view', label: 'View', entries: VIEW_MENU_SPEC },
    { id: 'model', label: 'Model', entries: MODEL_MENU_SPEC },
    { id: 'run', label: 'Run', entries: RUN_MENU_SPEC },
    { id: 'help', label: 'Help', entries: HELP_MENU_SPEC },
  ]
}

/**
 * Returns every row of the menus and their submenus, in menu order and without the recent files and folders,
 * with the menu that it is in. A row that is in two menus is returned once, with the first.
 */
export function listMenuRows(): Map<MenuSpecRow, MenuSpec> {
  // A Map keeps the order of insertion, here the menu order, and compares keys by identity: rows
  // that look alike but are separate objects stay separate.
  const menuOf = new Map<MenuSpecRow, MenuSpec>()
  // Goes depth first: a row is added before those of its submenu, so Open Recent precedes Clear
  // Recently Opened.
  const collect = (menu: MenuSpec, entries: MenuSpecEntry[]) => {
    for (const row of entries) {
      if (row.separator) continue
      // The first menu wins: buildModelRow is met in File and again in Model, and stays with File.
      if (!menuOf.has(row)) menuOf.set(row, menu)
      collect(menu, row.submenu ?? [])
    }
  }
  // With this empty state, Close Folder and Clear Recently Opened are returned disabled, whatever
  // the real workspace is.
  for (const menu of buildAppMenuSpecs({ workspace: { root: null }, recents: [] }))
    collect(menu, menu.entries)
  // Most File rows are created on each call, so a row from one call can't be looked up in the map
  // of another unless it is a shared one.
  return menuOf
}

/**
 * The state matters only to the rows spread in from buildWorkspaceMenuSpec. The rows for new
 * objects share one channel and pass their kind as the argument; those of wizards have an
 * undefined command and hence no editor action either.
 */
export function buildFileMenuSpec(state: WorkspaceMenuState): MenuSpecEntry[] {
  // Save All has a key hint but no accelerator: its chord is displayed, while the native menu gets
  // no key to listen to.
  return [
    {
      label: 'New Text File',
      accelerator: 'Ctrl+N',
      channel: 'menu:file-new-text',
      command: 'file.newTextFile',
    },
    { label: 'New File…', channel: 'menu:file-new', command: 'file.newFile' },
    {
      label: 'New Window',
      accelerator: 'Ctrl+Shift+N',
      channel: 'menu:file-new-window',
      command: 'file.newWindow',
    },
    separator,
    { label: 'Open File…', accelerator: 'Ctrl+O', channel: 'menu:file-open', command: 'file.openFile' },
    separator,
    { label: 'New F&O Project…', channel: 'menu:file-new-project', editorAction: 'xpp.newProject' },
    { label: 'Open Project…', channel: 'menu:file-open-project', editorAction: 'xpp.openProject' },
    separator,
    { label: 'Save', accelerator: 'Ctrl+S', channel: 'menu:save', command: 'file.save' },
    { label: 'Save As…', accelerator: 'Ctrl+Shift+S', channel: 'menu:file-save-as', command: 'file.saveAs' },
    { label: 'Save All', keyHint: 'Ctrl+K S', channel: 'menu:save-all', command: 'file.saveAll' },
    separator,
    {
      label: 'Auto Save',
      channel: 'menu:file-toggle-auto-save',
      command: 'file.toggleAutoSave',
      id: AUTO_SAVE_ROW,
      checkbox: true,
    },
    separator,
    { label: 'Revert File', channel: 'menu:file-revert', command: 'file.revert' },
    {
      label: 'Close Editor',
      accelerator: 'Ctrl+W',
      channel: 'menu:file-close-editor',
      command: 'file.closeEditor',
    },
    separator,
    buildModelRow,
    databaseSyncRow,
    deployRow,
    createPackageRow,
    separator,
    { label: 'Open AOT Folder…', channel: 'menu:file-open-aot-folder', command: 'file.openAotFolder' },
    ...buildWorkspaceMenuSpec(state),
    separator,
    {
      label: 'New X++ Object',
      submenu: NEW_OBJECT_ITEMS.map(({ label, kind, command }) => ({
        label,
        channel: 'menu:new-object',
        args: [kind],
        command,
        editorAction: command,
      })),
    },
    separator,
    { label: 'Preferences: Settings', accelerator: 'Ctrl+,', channel: 'menu:file-preferences' },
    separator,
    { label: 'Quit', channel: 'menu:quit' },
  ]
}

/**
 * Returns its rows without separators around them, so that they can be spread into the File menu.
 * The tests pick them by position, so a row inserted between them breaks those tests.
 */
export function buildWorkspaceMenuSpec({ workspace, recents }: WorkspaceMenuState): MenuSpecEntry[] {
  // Keeps the given order and any duplicates; the caller has to supply the list newest first.
  const recentRows = recents.map(({ path, kind }) => ({
    label: path,
    channel: kind === 'folder' ? 'menu:workspace-open-recent' : 'menu:workspace-open-file',
    args: [path],
  }))
  // Controls both the separator above the clear row and whether that row is enabled. Without
  // recents the disabled clear row remains, so the submenu is never empty.
  const hasRecents = recents.length > 0
  // The two parts of the state are independent: recents can be listed and cleared while no folder
  // is open.
  return [
    { label: 'Open Folder…', keyHint: 'Ctrl+K Ctrl+O', channel: 'menu:workspace-open' },
    {
      label: 'Open Recent',
      submenu: [
        ...recentRows,
        ...(hasRecents ? [separator] : []),
        { label: 'Clear Recently Opened', channel: 'menu:workspace-clear-recent', enabled: hasRecents },
      ],
    },
    { label: 'Close Folder', channel: 'menu:workspace-close', enabled: workspace.root !== null },
  ]
}

/**
 * This constant and those below are declared after buildAppMenuSpecs, which reads them only when
 * called. A call while the module is still loading, above this point, would throw.
 */
const EDIT_MENU_SPEC: MenuSpecEntry[] = [
  { label: 'Undo', accelerator: 'Ctrl+Z', channel: 'menu:edit-undo', command: 'edit.undo' },
  { label: 'Redo', accelerator: 'Ctrl+Y', channel: 'menu:edit-redo', command: 'edit.redo' },
  separator,
  { label: 'Cut', accelerator: 'Ctrl+X', channel: 'menu:edit-cut', command: 'edit.cut' },
  { label: 'Copy', accelerator: 'Ctrl+C', channel: 'menu:edit-copy', command: 'edit.copy' },
  { label: 'Paste', accelerator: 'Ctrl+V', channel: 'menu:edit-paste', command: 'edit.paste' },
  separator,
  { label: 'Find', accelerator: 'Ctrl+F', channel: 'menu:edit-find', command: 'edit.find' },
  { label: 'Replace', accelerator: 'Ctrl+H', channel: 'menu:edit-replace', command: 'edit.replace' },
  {
    label: 'Find in Files',
    accelerator: 'Ctrl+Shift+F',
    channel: 'menu:edit-find-in-files',
    command: 'edit.findInFiles',
  },
  {
    label: 'Replace in Files',
    accelerator: 'Ctrl+Shift+H',
    channel: 'menu:edit-replace-in-files',
    command: 'edit.replaceInFiles',
    enabled: false,
    disabledReason: 'The Search view can only find, not replace',
  },
  separator,
  {
    label: 'Toggle Line Comment',
    accelerator: 'Ctrl+/',
    channel: 'menu:edit-toggle-line-comment',
    command: 'edit.toggleLineComment',
  },
  {
    label: 'Toggle Block Comment',
    accelerator: 'Shift+Alt+A',
    channel: 'menu:edit-toggle-block-comment',
    command: 'edit.toggleBlockComment',
  },
]

/**
 * Reload and Toggle Developer Tools have an empty hint, so the native menu gets a key that isn't
 * displayed. Code that splits accelerators at "+" must allow for "Ctrl++", whose key is the plus
 * itself.
 */
const VIEW_MENU_SPEC: MenuSpecEntry[] = [
  {
    label: 'Toggle Primary Side Bar',
    accelerator: 'Ctrl+B',
    channel: 'menu:toggle-sidebar',
    command: 'view.togglePrimarySideBar',
  },
  {
    label: 'Toggle Panel',
    accelerator: 'Ctrl+J',
    channel: 'menu:toggle-output',
    command: 'view.togglePanel',
  },
  {
    label: 'Toggle AI Chat',
    accelerator: 'Ctrl+Alt+I',
    channel: 'menu:toggle-chat',
    command: 'view.toggleAiChat',
  },
  {
    label: 'Toggle Secondary Side Bar',
    accelerator: 'Ctrl+Alt+B',
    channel: 'menu:toggle-secondary',
    command: 'view.toggleSecondarySideBar',
  },
  {
    label: 'Split Editor Right',
    accelerator: 'Ctrl+\\',
    channel: 'menu:split-editor',
    command: 'view.splitEditorRight',
  },
  { label: 'Reset Layout', channel: 'menu:reset-layout', command: 'view.resetLayout' },
  separator,
  { label: 'Reload', accelerator: 'Ctrl+R', keyHint: '', channel: 'menu:reload' },
  {
    label: 'Toggle Developer Tools',
    accelerator: 'Ctrl+Shift+I',
    keyHint: '',
    channel: 'menu:toggle-devtools',
  },
  separator,
  { label: 'Actual Size', accelerator: 'Ctrl+0', channel: 'menu:zoom', args: ['reset'] },
  {
    label: 'Zoom In',
    accelerator: 'Ctrl+=',
    alternateAccelerator: 'Ctrl++',
    channel: 'menu:zoom',
    args: ['in'],
  },
  { label: 'Zoom Out', accelerator: 'Ctrl+-', channel: 'menu:zoom', args: ['out'] },
]

/**
 * Has to stay below buildModelRow, which it reads while the module loads.
 */
const MODEL_MENU_SPEC: MenuSpecEntry[] = [
  {
    label: 'Create Model…',
    channel: 'menu:model-create',
    command: 'model.create',
    commandPrefix: 'X++: ',
    editorAction: 'xpp.createModel',
  },
  {
    label: 'Update Model Parameters…',
    channel: 'menu:model-update',
    command: 'model.updateParameters',
    commandPrefix: 'X++: ',
    editorAction: 'xpp.updateModel',
  },
  separator,
  {
    label: 'View Model Dependencies…',
    channel: 'menu:model-deps',
    command: 'model.viewDependencies',
    commandPrefix: 'X++: ',
  },
  {
    label: 'Manage Model References…',
    channel: 'menu:model-references',
    editorAction: 'xpp.manageModelReferences',
  },
  separator,
  { label: 'Delete Model…', channel: 'menu:model-delete' },
  separator,
  buildModelRow,
]

/**
 * Derives the channel from the id: "debug-step-over" gives "menu:debug-step-over". The row begins
 * disabled, with the reason, until code that finds it by its id enables it. As an arrow function
 * in a constant, this must be declared before RUN_MENU_SPEC, which calls it while the module
 * loads.
 */
const stepRow = (
  label: string,
  accelerator: string,
  id: (typeof STEP_ROWS)[number],
  command: string,
): MenuSpecRow => ({
  label,
  accelerator,
  channel: `menu:${id}`,
  command,
  id,
  enabled: false,
  disabledReason: NO_PAUSED_SESSION,
})

/**
 * The F5 combinations all belong to builds, and Start Debugging has no key. Unlike the step rows,
 * the breakpoint rows are enabled without a paused session.
 */
const RUN_MENU_SPEC: MenuSpecEntry[] = [
  { label: 'Start Build', accelerator: 'F5', channel: 'menu:run-start-build', command: 'run.startBuild' },
  {
    label: 'Build Without Sync',
    accelerator: 'Ctrl+F5',
    channel: 'menu:run-build-without-sync',
    command: 'run.buildWithoutSync',
  },
  {
    label: 'Build Project',
    channel: 'menu:run-build-project',
    command: 'run.buildProject',
    editorAction: 'xpp.buildProject',
  },
  {
    label: 'Cancel Build',
    accelerator: 'Shift+F5',
    channel: 'menu:run-cancel-build',
    command: 'run.cancelBuild',
    id: CANCEL_BUILD_ROW,
    enabled: false,
  },
  {
    label: 'Restart Build',
    accelerator: 'Ctrl+Shift+F5',
    channel: 'menu:run-restart-build',
    command: 'run.restartBuild',
    id: RESTART_BUILD_ROW,
    enabled: false,
  },
  separator,
  deployRow,
  databaseSyncRow,
  createPackageRow,
  separator,
  { label: 'Start Debugging', channel: 'menu:debug-start', command: 'debug.start' },
  stepRow('Step Over', 'F10', 'debug-step-over', 'debug.stepOver'),
  stepRow('Step Into', 'F11', 'debug-step-into', 'debug.stepInto'),
  stepRow('Step Out', 'Shift+F11', 'debug-step-out', 'debug.stepOut'),
  {
    label: 'Toggle Breakpoint',
    accelerator: 'F9',
    channel: 'menu:debug-toggle-breakpoint',
    command: 'debug.toggleBreakpoint',
  },
  {
    label: 'New Breakpoint',
    submenu: [
      {
        label: 'Inline Breakpoint',
        channel: 'menu:debug-inline-breakpoint',
        command: 'debug.inlineBreakpoint',
      },
      {
        label: 'Conditional Breakpoint…',
        channel: 'menu:debug-conditional-breakpoint',
        command: 'debug.conditionalBreakpoint',
      },
      { label: 'Logpoint…', channel: 'menu:debug-logpoint', command: 'debug.logpoint' },
    ],
  },
  {
    label: 'Enable All Breakpoints',
    channel: 'menu:debug-enable-all',
    command: 'debug.enableAllBreakpoints',
  },
  {
    label: 'Disable All Breakpoints',
    channel: 'menu:debug-disable-all',
    command: 'debug.disableAllBreakpoints',
  },
  {
    label: 'Remove All Breakpoints',
    channel: 'menu:debug-remove-all',
    command: 'debug.removeAllBreakpoints',
  },
]

/**
 * These rows have only a label and a channel: no key, palette command or editor action.
 */
const HELP_MENU_SPEC: MenuSpecEntry[] = [
  { label: "What's New", channel: 'menu:help-whats-new' },
  { label: 'Take the Tour', channel: 'menu:help-tour' },
  { label: 'Keyboard Cheat Sheet', channel: 'menu:help-cheatsheet' },
  separator,
  { label: 'About Tarnforge', channel: 'menu:help-about' },
]
