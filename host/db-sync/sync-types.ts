import type { Result } from '@tarn-forge/common/ipc-result'

/** The database objects of a project. The lists of names are sorted, without duplicates, and not all empty. */
export interface ProjectSyncScope {
  scope: 'project'
  tables: string[]
  /**
   * In the database, a data entity is a view, too. An extension of either is part of the view that it extends, which is
   * listed in its place.
   */
  views: string[]
  tableExtensions: string[]
  /** The project's elements from which the objects are made. */
  elements: { axType: string; name: string }[]
}

export type SyncScope = { scope: 'full' } | ProjectSyncScope

export interface SyncRequest {
  /** The package folder whose `bin` holds the compiled binaries. */
  model: string
  /** Further packages whose changes the sync is expected to contain. */
  others?: string[]
  scope: SyncScope
  /** When the build began that the sync belongs to, as a `Date.now()` value. */
  builtSince?: number
}

/** `correlationIds` identify a cloud-side sync on the server. `detached` means that it
 * may continue after a cancel. */
export type SyncResult = Result<{ correlationIds?: string[] }, { detached?: true; correlationIds?: string[] }>

export type SyncProcessResult = Result
