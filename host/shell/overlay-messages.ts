import type { MessageOptions } from './desktop-shell'

/**
 * The protocol between the shell and the overlay script that it injects into each page. The overlay runs in an
 * isolated world: it shares the page's DOM but not its globals, so page code can't use this connection.
 */
export const OVERLAY_WORLD = 'tarnforge-shell'
export const OVERLAY_SEND = 'tarnForgeShellSend'
export const OVERLAY_RECEIVE = 'tarnForgeShellReceive'

export type OverlayMessage =
  | { kind: 'focused' }
  | { kind: 'blurred' }
  | { kind: 'resized' }
  | { kind: 'title-changed'; title: string }
  | { kind: 'menu-requested' }
  | { kind: 'row-chosen'; row: number }
  /** An accelerator was pressed. Not sent as a row, whose number may have changed when the message arrives. */
  | { kind: 'accelerator-pressed'; chord: string }
  | { kind: 'link-followed'; address: string }
  | DialogMessage

/** From a dialog that is open in the page. */
export type DialogMessage =
  | { kind: 'button-pressed'; dialog: number; button: number }
  | { kind: 'folder-requested'; dialog: number; folder: string }
  | { kind: 'create-folder'; dialog: number; parent: string; name: string }
  /** `replace` confirms that an existing file may be overwritten. */
  | { kind: 'path-chosen'; dialog: number; path: string; replace: boolean }
  | { kind: 'dismissed'; dialog: number }

export type ShellMessage =
  /** Turns the page's `beforeunload` guard on or off. */
  | { kind: 'guard'; on: boolean }
  /** The accelerators of the enabled menu rows. */
  | { kind: 'keys'; keys: string[] }
  | { kind: 'menu'; menus: OverlayMenuRow[] }
  | { kind: 'message-box'; dialog: number; options: MessageOptions }
  | { kind: 'file-dialog'; dialog: number; options: FileDialogView }
  | { kind: 'folder-listed'; dialog: number; folder: string; entries: FileDialogEntry[]; problem?: string }
  | { kind: 'path-refused'; dialog: number; reason: string; canReplace: boolean }
  | { kind: 'folder-created'; dialog: number; path: string }
  | { kind: 'folder-refused'; dialog: number; reason: string }
  | { kind: 'close-dialog'; dialog: number }

export interface OverlayMenuRow {
  row: number
  label: string
  separator?: boolean
  accelerator?: string
  enabled: boolean
  /** Undefined unless the row is a check box. */
  checked?: boolean
  submenu?: OverlayMenuRow[]
}

export interface FileDialogView {
  purpose: 'open' | 'save' | 'folder'
  title: string
  /** The initial folder, with a trailing separator, and the proposed file name. */
  folder: string
  name: string
  separator: '/' | '\\'
  filters: { name: string; extensions: string[] }[]
}

export interface FileDialogEntry {
  name: string
  isFolder: boolean
}
