export interface ConfirmQuestion {
  message: string
  detail: string
  buttons: string[]
}

/** The text of a document with unsaved edits. */
export interface UnsavedText {
  uri: string
  text: string
  /** The `textHash` of the file's text that the edits are based on. Missing for a document without a file. */
  diskHash?: string
}

/** Replaces `length` characters at `offset`. */
export interface TextReplacement {
  offset: number
  length: number
  text: string
}

/** Further edits of a text that the page has sent as `UnsavedText`, in the order in which they were made. */
export interface UnsavedEdits extends Omit<UnsavedText, 'text'> {
  edits: TextReplacement[]
}

export interface Recovered {
  /** The latest first. A document that two windows had open may appear twice. */
  texts: UnsavedText[]
  /** What the start had to repair, for the user. */
  notices: string[]
}

/** These requests return plain values, and reject with the reason if a file can't be read or written. */
export interface FilesRequests {
  /**
   * Replaces the file's text and keeps its byte-order mark. `reindexed` counts the files indexed before the
   * response; large files are indexed afterwards. With `expectedHash`, the `textHash` of the text that the page
   * last read or wrote, the save is refused if the file has changed since, and with the code "ENOENT" if it was
   * renamed or deleted, unless the page knows that (`isDeleted`). Without a hash the file is overwritten.
   */
  'file:save': (
    uri: string,
    text: string,
    expectedHash?: string,
    isDeleted?: boolean,
  ) => { fsPath: string; reindexed: number }
  /**
   * Starts in the folder of `activePath`, the document that the user is working on, or else in the workspace folder.
   * Null when the user dismisses the dialog.
   */
  'files:open-dialog': (activePath?: string) => { fsPath: string; content: string } | null
  /** Writes nothing; a relative name is proposed inside the metadata root. */
  'files:save-as-dialog': (defaultFileName: string) => string | null
  /**
   * The path under which the editors open the file, however it was reached. `openPaths` are the files that are already
   * open, and keep their paths. The file need not exist.
   */
  'files:document-path': (fsPath: string, openPaths: string[]) => string
  /** The publisher whose updates overwrite the file, which no repository holds; null for the user's own files. */
  'files:overwriting-owner': (fsPath: string) => string | null
  /**
   * Returns null if the file's `textHash` still equals `knownHash`. With `wasWhole`, an element file that is incomplete
   * now is refused with the code "INCOMPLETE" until it hasn't changed for 10 s.
   */
  'files:read': (fsPath: string, knownHash?: string, wasWhole?: boolean) => string | null
  /** The index of the pressed button; Escape presses the last one. */
  'files:confirm': (question: ConfirmQuestion) => number
  'files:auto-save': () => boolean
  /** For a page that starts: what an earlier page, or an earlier run of the application, left behind. */
  'files:recover': () => Recovered
}
export interface FilesSends {
  /** The page sends this shortly after every edit. */
  'files:keep-unsaved': (unsaved: UnsavedText | UnsavedEdits) => void
  'files:drop-unsaved': (uri: string) => void
}
export interface FilesPushes {
  'files:auto-save-changed': (enabled: boolean) => void
  /** Unsaved text can't be written to the disk, for this reason. */
  'files:unsaved-not-kept': (reason: string) => void
  /** A designer has written this file. Editors with unsaved text of it add the change. */
  'files:written': (uri: string) => void
}

/** The function that the page defines on `window` for the host to call. */
export interface LeaveQuestion {
  /**
   * Prompts about unsaved changes, if there are any, and returns whether the page may unload. The host calls it
   * before the window closes or reloads, and before the application quits.
   */
  __tarnForgeMayLeave?: () => Promise<boolean>
  /** Returns a value that changes with every unsaved edit, so that the host can tell whether to ask again. */
  __tarnForgeUnsavedState?: () => string
  /** Sends the unsaved text that the host doesn't have yet. The host calls it before it ends without asking. */
  __tarnForgeKeepUnsaved?: () => void
  /** Resolves when the saves that have begun have ended, or after a second. */
  __tarnForgeWaitForSaves?: () => Promise<void>
}
