import type { MessageOptions } from './desktop-shell'

/**
 * What the shell and its overlay in each page tell each other. The overlay runs in a script world of its own:
 * it shares the document with the page's code but no function and no variable, and only there does the line exist.
 */
export const OVERLAY_WORLD = 'tarnforge-shell'
export const OVERLAY_SEND = 'tarnForgeShellSend'
export const OVERLAY_RECEIVE = 'tarnForgeShellReceive'

export type OverlayMessage =
  | { kind: 'focused' }
  | { kind: 'blurred' }
  | { kind: 'resized' }
  | { kind: 'titled'; title: string }
  | { kind: 'menu-wanted' }
  /** A row of the menu was clicked, or its key pressed. */
  | { kind: 'row-chosen'; row: number }
  | { kind: 'link-followed'; address: string }
  | DialogMessage

/** From a dialog that is open in the page. */
export type DialogMessage =
  | { kind: 'button-pressed'; dialog: number; button: number }
  | { kind: 'folder-wanted'; dialog: number; folder: string }
  /** `replace` confirms that an existing file may be overwritten. */
  | { kind: 'path-chosen'; dialog: number; path: string; replace: boolean }
  | { kind: 'dismissed'; dialog: number }

export type ShellMessage =
  /** Whether the page may go without a question. */
  | { kind: 'guard'; on: boolean }
  | { kind: 'keys'; keys: MenuKey[] }
  | { kind: 'menu'; menus: OverlayMenuRow[] }
  | { kind: 'message-box'; dialog: number; options: MessageOptions }
  | { kind: 'file-dialog'; dialog: number; options: FileDialogView }
  | { kind: 'folder-listed'; dialog: number; folder: string; entries: FolderEntry[]; problem?: string }
  | { kind: 'path-refused'; dialog: number; reason: string; mayReplace: boolean }
  | { kind: 'close-dialog'; dialog: number }

export interface MenuKey {
  chord: string
  row: number
}

export interface OverlayMenuRow {
  row: number
  label: string
  separator?: boolean
  accelerator?: string
  enabled: boolean
  /** Undefined for a row that is no check box. */
  checked?: boolean
  submenu?: OverlayMenuRow[]
}

export interface FileDialogView {
  purpose: 'open' | 'save' | 'folder'
  title: string
  /** The folder that is shown first, with its closing separator, and the name that stands behind it. */
  folder: string
  name: string
  separator: '/' | '\\'
  filters: { name: string; extensions: string[] }[]
}

export interface FolderEntry {
  name: string
  isFolder: boolean
}
