/**
 * The desktop as the host sees it: windows, dialogs, menu, files on the desktop, secrets.
 * Nothing outside this folder knows which browser draws the windows.
 */
export interface DesktopShell {
  /** The per-user application-data folder, already created. */
  readonly dataFolder: string
  /** The same folder, or on Windows one that never leaves this machine; for large data that can be rebuilt. */
  readonly localDataFolder: string
  /** The application's version, from its package.json. */
  readonly version: string
  /** The address of the workbench page for `load`: a path on the shell's server, or a development server's URL. */
  readonly pageAddress: string
  readonly secrets: ProtectedStore

  /**
   * Serves a page and its script "<name>.js" from memory, and returns the address for `load`. The page must declare its
   * own content security policy. The browser may refuse inline scripts, and would mark a `data:` URL as not secure.
   */
  publishPage(name: string, html: string, script: string): string

  openWindow(options: WindowOptions): Promise<ShellWindow>
  /** Open windows in the order they were opened. */
  windows(): ShellWindow[]
  focusedWindow(): ShellWindow | null
  /** Called for every window opened from now on. Returns an unsubscribe function. */
  onWindowOpened(listener: (window: ShellWindow) => void): () => void

  /** Replaces the whole application menu. Alt shows it in the focused window; its accelerators always work. */
  setMenu(menus: MenuRow[]): void
  /** The menus as last set. */
  installedMenu(): readonly MenuRow[]
  /** The row of the installed menu with this id, to change its state in place. */
  menuRow(id: string): MenuRowState | undefined

  /** Returns the index of the chosen button; closing the box counts as `cancelButton`. */
  showMessage(options: MessageOptions, over: ShellWindow): Promise<number>
  /** The three choosers return null when the user cancels. */
  chooseFile(options: FileDialogOptions, over: ShellWindow): Promise<string | null>
  chooseFolder(options: { title: string; defaultPath?: string }, over: ShellWindow): Promise<string | null>
  chooseSavePath(options: FileDialogOptions, over: ShellWindow): Promise<string | null>

  readClipboard(): Promise<string>
  /** Shows the file in the system's file explorer. */
  reveal(path: string): Promise<void>
  moveToRecycleBin(path: string): Promise<void>
  /** Opens an http: or https: address in the user's own browser; refuses every other scheme. */
  openLink(address: string): Promise<void>

  /** The guard is asked before the last window closes, and before `quit`. */
  setQuitGuard(guard: QuitGuard): void
  /**
   * Asks the quit guard and every window, and does nothing if one refuses. Otherwise waits for the work given to
   * `finishBeforeQuit`, runs the will-quit listeners, closes the browser and exits.
   */
  quit(): Promise<void>
  /**
   * Makes the application quit only after this work has ended, such as a change of many files. Returns `work`. The
   * user reads the name, for example "renaming Foo to Bar", if quitting has to wait for long.
   */
  finishBeforeQuit<T>(name: string, work: Promise<T>): Promise<T>
  /** Called once, when quitting has waited for two seconds. All windows are closed by then. */
  onQuitDelayed(listener: (work: string) => void): () => void
  /** The last window has closed. */
  onAllWindowsClosed(listener: () => void): () => void
  /** Called one after the other, the newest listener first; a returned promise is awaited. */
  onWillQuit(listener: () => unknown): () => void
  /** The user starts the application again while it runs, or activates it without a window. */
  onActivated(listener: () => void): () => void
}

export interface WindowOptions {
  width: number
  height: number
  minWidth?: number
  minHeight?: number
  background: string
  title: string
  resizable?: boolean
  alwaysOnTop?: boolean
  /** Opens the window hidden where the desktop supports it; `show` reveals it. */
  hidden?: boolean
  /** False for a window in which neither Alt nor the accelerators reach the application menu. */
  menu?: boolean
  /** JavaScript that runs in every page of the window before the page's own code. */
  preload?: string
}

export interface ShellWindow {
  readonly id: number
  readonly isOpen: boolean
  readonly isMaximized: boolean
  readonly size: { width: number; height: number }
  readonly address: string
  /** 0 is the normal size; each whole level scales by 1.2. */
  zoomLevel: number

  /** Resolves when the page has loaded; rejects with the reason when it can't be loaded. */
  load(address: string): Promise<void>
  reload(): Promise<void>
  show(): void
  focus(): void
  /** Keeps the window above the application's windows that open later. */
  setAlwaysOnTop(on: boolean): void
  minimize(): void
  maximize(): void
  /** Back to the normal size from maximised or minimised. */
  restore(): void
  resize(width: number, height: number): void
  toggleDeveloperTools(): Promise<void>
  /** The ordinary close: the leave guard may refuse it. */
  close(): Promise<void>
  /** Closes without asking. */
  destroy(): void

  /** Runs a script in the page as a user gesture and returns its awaited result as plain data. */
  run(script: string): Promise<unknown>
  /** Sends a message to the receiver that the preload script registered. Messages arrive in order. */
  post(message: string): void

  /** The guard is asked before every close, quit and reload. */
  setLeaveGuard(guard: LeaveGuard): void
  /** Every listener registration returns an unsubscribe function. */
  onMessage(listener: (message: string) => void): () => void
  onReadyToShow(listener: () => void): () => void
  onLoaded(listener: () => void): () => void
  /** The page is being replaced, as in a reload. Called before any message of the next page. */
  onUnloaded(listener: () => void): () => void
  onMaximizedChanged(listener: (maximized: boolean) => void): () => void
  /** The page's process crashed or was killed, and the page has been reloaded. */
  onReloadedAfterCrash(listener: () => void): () => void
  onClosed(listener: () => void): () => void
}

export interface LeaveGuard {
  /** Asks the user about unsaved edits, if there are any. False cancels the close, quit or reload. */
  mayLeave(): Promise<boolean>
  /** An opaque value that changes whenever the unsaved edits do. Never asks the user. */
  unsavedState(): Promise<string>
  /** Stores the unsaved edits for the next start, because the application ends without asking. Never rejects. */
  keepUnsaved(): Promise<void>
  /** The user has agreed to lose the unsaved edits, and the page is about to go. */
  discardUnsaved(): void
}

/** The same questions for what no window owns, such as running work. */
export type QuitGuard = Pick<LeaveGuard, 'mayLeave' | 'unsavedState'>

/** The globals through which a preload script talks to the host. It hides them before the page's code runs. */
export const PAGE_SEND = '__tarnForgeSend'
export const PAGE_RECEIVE = '__tarnForgeReceive'

export type MenuRow =
  | { separator: true }
  | {
      separator?: undefined
      label: string
      /** For example "Ctrl+Shift+S"; Ctrl is the Command key on macOS. */
      accelerator?: string
      /** A second key that does the same; the menu doesn't display it. */
      alternateAccelerator?: string
      id?: string
      enabled?: boolean
      checkbox?: boolean
      checked?: boolean
      submenu?: MenuRow[]
      /** `window` is the one whose menu or key it was. */
      click?: (window: ShellWindow) => void
    }

export interface MenuRowState {
  enabled: boolean
  checked: boolean
}

export interface MessageOptions {
  type: 'info' | 'warning' | 'error' | 'question'
  title: string
  message: string
  detail?: string
  buttons: string[]
  /** Defaults to the first button. */
  defaultButton?: number
  /** Defaults to the last button. */
  cancelButton?: number
}

export interface FileDialogOptions {
  title: string
  defaultPath?: string
  filters?: { name: string; extensions: string[] }[]
}

/** Small secrets, bound to the user's account by the operating system. */
export interface ProtectedStore {
  /**
   * All values, cached at start-up. Null when the store could not be read, which callers must not treat as "the secret
   * was deleted".
   */
  values(): Readonly<Record<string, string>> | null
  /** True when the system has no protected store, so values are kept only until the application exits. */
  readonly lastsForRunOnly: boolean
  set(name: string, value: string): void
  remove(name: string): void
}
