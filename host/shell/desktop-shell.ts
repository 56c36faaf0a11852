import type { MenuRole } from '@tarn-forge/common/menus'

/**
 * The desktop as the host sees it: windows, dialogs, menu, files on the desktop, secrets.
 * Nothing outside this folder knows which browser draws the windows.
 */
export interface DesktopShell {
  /** The per-user application-data folder; it exists. */
  readonly dataFolder: string
  /** The application's version, from its package.json. */
  readonly version: string
  /** The workbench page: on the shell's own server, or on a development server. `load` takes addresses relative to it. */
  readonly pageAddress: string
  readonly secrets: ProtectedStore

  openWindow(options: WindowOptions): Promise<ShellWindow>
  /** Open windows in the order they were opened. */
  windows(): ShellWindow[]
  focusedWindow(): ShellWindow | null
  /** Called for every window opened from now on; answers the remover. */
  onWindowOpened(listener: (window: ShellWindow) => void): () => void

  /** Replaces the whole application menu. Alt shows it in the focused window; its accelerators always work. */
  setMenu(menus: MenuRow[]): void
  /** The row of the installed menu with this id, to change its state in place. */
  menuRow(id: string): MenuRowState | undefined

  /** Answers the index of the chosen button; closing the box counts as `cancelButton`. */
  showMessage(options: MessageOptions, over: ShellWindow): Promise<number>
  /** Each dialog answers null when the user dismisses it. */
  chooseFile(options: FileDialogOptions, over: ShellWindow): Promise<string | null>
  chooseFolder(options: { title: string; defaultPath?: string }, over: ShellWindow): Promise<string | null>
  chooseSavePath(options: FileDialogOptions, over: ShellWindow): Promise<string | null>

  readClipboard(): Promise<string>
  writeClipboard(text: string): Promise<void>
  /** Shows the file in the system's file explorer. */
  reveal(path: string): Promise<void>
  moveToRecycleBin(path: string): Promise<void>
  /** Opens an http: or https: address in the user's own browser; refuses every other scheme. */
  openLink(address: string): Promise<void>

  /**
   * Asks every window whether it may close; when one refuses, the application stays.
   * Else runs the will-quit listeners, closes everything and ends the browser.
   */
  quit(): Promise<void>
  /** The last window has closed. */
  onAllWindowsClosed(listener: () => void): () => void
  onWillQuit(listener: () => void): () => void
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
  /** Opened hidden where the desktop allows it; `show` brings it up. */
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
  readonly title: string
  readonly address: string
  /** 0 is the normal size; each whole level scales by 1.2. */
  zoomLevel: number

  /** Completes when the page has loaded; fails with the reason when it can't. */
  load(address: string): Promise<void>
  reload(): Promise<void>
  show(): void
  focus(): void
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

  /** Runs a script in the page as a user gesture and answers its awaited value as plain data. */
  run(script: string): Promise<unknown>
  /** To the page: reaches the receiver that the preload script registered, in the order sent. */
  post(message: string): void

  /** Asked before the page goes: by close, by the system, by quit and by reload. False keeps the window as it is. */
  setLeaveGuard(guard: () => Promise<boolean>): void
  /** Every listener registration answers its remover. */
  onMessage(listener: (message: string) => void): () => void
  onReadyToShow(listener: () => void): () => void
  onLoaded(listener: () => void): () => void
  onTitleChanged(listener: (title: string) => void): () => void
  onMaximizedChanged(listener: (maximized: boolean) => void): () => void
  onClosed(listener: () => void): () => void
}

/** The names under which a preload script finds its line to the host; it takes them off the window before the page runs. */
export const PAGE_SEND = '__tarnForgeSend'
export const PAGE_RECEIVE = '__tarnForgeReceive'

export type MenuRow =
  | { separator: true }
  | {
      separator?: undefined
      label: string
      /** For example "Ctrl+Shift+S"; Ctrl is the Command key on macOS. */
      accelerator?: string
      id?: string
      /** A standard action that the shell carries out itself. */
      role?: MenuRole
      enabled?: boolean
      checkbox?: boolean
      checked?: boolean
      submenu?: MenuRow[]
      /** `checked` is the state of a check-box row after the click, `window` the one whose menu or key it was. */
      click?: (checked: boolean, window: ShellWindow) => void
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
  /** The first one unless given. */
  defaultButton?: number
  /** The last one unless given. */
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
   * All values, held in memory since the start. Null when the store could not be read:
   * then nobody may conclude that a secret is gone.
   */
  values(): Readonly<Record<string, string>> | null
  /** Where the system offers no protected store, values last until the application ends. */
  readonly lastsForRunOnly: boolean
  set(name: string, value: string): void
  remove(name: string): void
}
