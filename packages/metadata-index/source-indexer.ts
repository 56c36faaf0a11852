import type Database from 'better-sqlite3'
import { createSourceWriter, type SourceFile, type SourceWriter } from './source-writer'
import { runSync } from './steps'

/**
 * Which files are indexed first: those that a request waits for, then the changes that a rescan finds, then the rest of
 * a first index.
 */
export const SOURCE_PRIORITIES = ['urgent', 'high', 'normal'] as const
export type SourcePriority = (typeof SOURCE_PRIORITIES)[number]

/** Keeps the index of the source code up to date: on the caller's thread, or on one of its own (`source-thread.ts`). */
export interface SourceIndexer {
  /**
   * Requests a file to be indexed in its present state. Call it in the transaction that records the file's version,
   * and `flush` after the commit.
   */
  update(file: SourceFile, priority: SourcePriority): void
  /** Whether the file has been requested and not indexed yet. */
  isWaiting(fileId: number): boolean
  /** Requests the words of all source code to be added to `source_names`, after the files that are waiting. */
  addNames(): void
  /** Continues with what is waiting. Throws if indexing has failed; the next call tries it again. */
  flush(): void
  /** Forgets a failure that no call has thrown yet, because its cause may be gone. */
  clearFailure(): void
  /** Blocks until all urgent files are indexed. */
  finishUrgent(): void
  /** How many files of at least this priority are waiting. */
  pending(priority: SourcePriority): number
  /** How many files have been indexed since the index was opened. */
  readonly indexed: number
  /** Resolves once some of what is waiting has been done, or has failed. */
  progress(): Promise<void>
  /** Returns why files couldn't be read, once for each. */
  takeUnreadable(): string[]
  /** Stops indexing. Blocks until the thread has closed its connection. */
  close(): void
}

/** Indexes each file within `update`, in the transaction of the index. */
export function createDirectIndexer(db: Database.Database, hasNames: boolean): SourceIndexer {
  const unreadable: string[] = []
  // Created on first use, because the index may turn out to have another schema.
  let writer: SourceWriter | undefined
  const getWriter = () => (writer ??= createSourceWriter(db, unreadable))
  let indexed = 0
  return {
    update(file, priority) {
      getWriter().write([file], hasNames || priority === 'urgent')
      if (file.path !== null) indexed++
    },
    addNames() {
      if (!hasNames) db.transaction(() => runSync(getWriter().addAllNames())).immediate()
      hasNames = true
    },
    isWaiting: () => false,
    flush() {},
    clearFailure() {},
    finishUrgent() {},
    pending: () => 0,
    get indexed() {
      return indexed
    },
    progress: () => Promise.resolve(),
    takeUnreadable: () => unreadable.splice(0),
    close() {},
  }
}
