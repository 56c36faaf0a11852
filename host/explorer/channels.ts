import type { ErrorResult } from '@tarn-forge/common/ipc-result'

export interface FsEntry {
  name: string
  /** Everything that is not a folder is a "file", including links. */
  kind: 'dir' | 'file'
}

/** Every path is relative to the browse root: the workspace folder, or the metadata root while none is open. */
export interface ExplorerRequests {
  /** Folders first, then by name; names that begin with "." are left out. */
  'fsops:list': (folder: string) => ErrorResult<{ entries: FsEntry[] }>
  'fsops:readFile': (file: string) => ErrorResult<{ content: string }>
  'fsops:createFile': (folder: string, name: string) => ErrorResult
  'fsops:createFolder': (folder: string, name: string) => ErrorResult
  'fsops:rename': (entry: string, newName: string) => ErrorResult
  /** Moves the entry to the recycle bin, unless `permanent` is true. */
  'fsops:remove': (entry: string, permanent?: boolean) => ErrorResult<{ trashed: boolean }>
  'fsops:reveal': (entry: string) => ErrorResult
}
export interface FolderChange {
  parent: string
  /** The name of the entry that was removed from the folder. */
  removed?: string
  renamed?: Renamed
}

/** The old and new absolute paths of a file or folder that was renamed. */
export interface Renamed {
  from: string
  to: string
  /** Set if an element was renamed with its file. */
  element?: ElementRename
}

/** Renaming an element also changes the text of its file. */
export interface ElementRename {
  oldName: string
  newName: string
  /** The `textHash` of the file before and after the rename. */
  oldHash: string
  newHash: string
}

export interface ExplorerPushes {
  'fsops:changed': (change: FolderChange) => void
}
