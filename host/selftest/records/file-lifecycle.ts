export interface FileLifecycleProbes {
  /** Types the text into the untitled document that the File menu has just opened. */
  fileLifecycleNew(text: string): NewFileRecord
  fileLifecycleSaved(): SavedFileRecord
  fileLifecycleClosed(fileName: string): ClosedFileRecord
  /** Hovers and goes to a definition in the file that the File menu has just reopened. */
  fileLifecycleLsp(className: string): ReopenedFileRecord
}

export interface NewFileRecord {
  uri: string | null
  modelUri: string
  dirty: boolean
}

export interface SavedFileRecord {
  tabUri: string | null
  modelUri: string | null
  dirty: boolean
  untitledGone: boolean
}

export interface ClosedFileRecord {
  stillOpen: boolean
}

export interface ReopenedFileRecord {
  tabUri: string | null
  modelUri: string
  contentOk: boolean
  hover: unknown
  hasAction: boolean
  /** The URI of the editor's model after go to definition. */
  landed: string | null
}
