import type { ErrorResult } from '@tarn-forge/common/ipc-result'

export interface FsEntry {
  name: string
  /** Whatever is no folder is a "file", links included. */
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
  /** Into the recycle bin, unless `permanent` is true. */
  'fsops:remove': (entry: string, permanent?: boolean) => ErrorResult<{ trashed: boolean }>
  'fsops:reveal': (entry: string) => ErrorResult
}
export interface FolderChange {
  parent: string
  /** The name of an entry that the folder no longer has. */
  removed?: string
  /** Absolute paths, when an entry of the folder has another name now. */
  renamed?: { from: string; to: string }
}

export interface ExplorerPushes {
  'fsops:changed': (change: FolderChange) => void
}
