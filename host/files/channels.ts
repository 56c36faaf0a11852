export interface ConfirmQuestion {
  message: string
  detail: string
  buttons: string[]
}

/** Plain answers; a file that can't be read or written fails the request with the reason. */
export interface FilesRequests {
  /**
   * Replaces the file's whole text; a byte-order mark stays. `reindexed` counts the files that the index took in
   * at once; a large one follows. With `openedAs`, the `textHash` of the text that the page last read or wrote,
   * the save is refused when somebody else has changed the file since. Without it the file is overwritten.
   */
  'file:save': (uri: string, text: string, openedAs?: string) => { fsPath: string; reindexed: number }
  /** Null when the user dismisses the dialog. */
  'files:open-dialog': () => { fsPath: string; content: string } | null
  /** Writes nothing; a relative name is proposed inside the metadata root. */
  'files:save-as-dialog': (defaultFileName: string) => string | null
  /** Null when the text is still the one whose `textHash` is given. */
  'files:read': (fsPath: string, knownAs?: string) => string | null
  /** The index of the pressed button; Escape presses the last one. */
  'files:confirm': (question: ConfirmQuestion) => number
  'files:auto-save': () => boolean
}
export interface FilesPushes {
  'files:auto-save-changed': (enabled: boolean) => void
}

/** What the page puts on its window for the host to call. */
export interface LeaveQuestion {
  /**
   * Asks about unsaved text, if there is any, and answers whether the page may go. The host calls it before
   * the window closes or reloads, and before the application quits.
   */
  __tarnForgeMayLeave?: () => Promise<boolean>
}
