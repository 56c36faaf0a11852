import { existsSync, mkdirSync, rmSync } from 'node:fs'
import { dirname, resolve } from 'node:path'
import Database from 'better-sqlite3'
import { INDEX_SCHEMA_VERSION, SCHEMA } from './schema'

/** An open index. `db` is exposed for queries that this package has no function for. */
export interface IndexHandle {
  db: Database.Database
  close(): void
}

export interface IndexFingerprint {
  schemaVersion: number
  /** The metadata root, once the index of it is complete. */
  root: string | null
  /** The root that the rows come from, also while the index is incomplete. */
  startedRoot: string | null
}

/** How long readers, and the writer while it opens the file, wait for another connection's lock. */
const BUSY_TIMEOUT_MS = 5000
const WRITE_TIMEOUT_MS = 500

/** Opens the index for writing, creating it if it is missing. Without a path, opens an empty one in memory. */
export function openIndex(path?: string): IndexHandle {
  if (path) mkdirSync(dirname(path), { recursive: true })
  const db = new Database(path ?? ':memory:', { timeout: BUSY_TIMEOUT_MS })
  return initializeOrClose(db, () => {
    // Large pages suit rows that are mostly inserted in order. The setting only affects a new file.
    db.pragma('page_size = 8192')
    db.pragma('journal_mode = WAL')
    db.pragma('synchronous = NORMAL')
    db.pragma('cache_size = -65536')
    // Indexing rewrites the same pages repeatedly; a long WAL means fewer of those writes reach the main file.
    // But a checkpoint blocks queries, and at this size it takes about as long as a batch.
    db.pragma('wal_autocheckpoint = 2000')
    const isNew = db.prepare('SELECT 1 FROM sqlite_schema LIMIT 1').get() === undefined
    if (isNew) db.transaction(() => createSchema(db)).immediate()
    // Waiting for a lock blocks the worker's queries too, so keep it short.
    db.pragma(`busy_timeout = ${WRITE_TIMEOUT_MS}`)
  })
}

/**
 * Opens an index that another thread or process writes. Throws if the file is missing or has another schema
 * version.
 */
export function openIndexForReading(path: string, timeout = BUSY_TIMEOUT_MS): IndexHandle {
  const db = new Database(path, { readonly: true, fileMustExist: true, timeout })
  return initializeOrClose(db, () => {
    const version = db.pragma('user_version', { simple: true })
    if (version !== INDEX_SCHEMA_VERSION) {
      throw new Error(`index ${path} has schema ${version}, expected ${INDEX_SCHEMA_VERSION}`)
    }
  })
}

/**
 * Replaces whatever is at the path with an empty index. Windows can't delete the file while another process has it
 * open; it is then emptied in place.
 */
export function openEmptyIndex(path: string, remove: (file: string) => void = rmSync): IndexHandle {
  try {
    for (const suffix of ['', '-wal', '-shm']) {
      if (existsSync(path + suffix)) remove(path + suffix)
    }
  } catch {
    return emptyInPlace(path)
  }
  return openIndex(path)
}

export function readFingerprint(index: IndexHandle): IndexFingerprint {
  const schemaVersion = Number(index.db.pragma('user_version', { simple: true }))
  if (schemaVersion !== INDEX_SCHEMA_VERSION) return { schemaVersion, root: null, startedRoot: null }
  return {
    schemaVersion,
    root: readMeta(index, 'root'),
    startedRoot: readMeta(index, 'startedRoot'),
  }
}

export function fingerprintMatches(index: IndexHandle, root: string): boolean {
  const { schemaVersion, root: indexed } = readFingerprint(index)
  return schemaVersion === INDEX_SCHEMA_VERSION && indexed === resolve(root)
}

/** Marks the index as complete for this root. */
export function writeFingerprint(index: IndexHandle, root: string): void {
  writeMeta(index, 'root', resolve(root))
}

/** Moves the pages in the WAL into the main file, where they are read faster. */
export function checkpointWal({ db }: IndexHandle): void {
  db.pragma('wal_checkpoint(PASSIVE)')
}

/** The keys of the table `meta`. */
type MetaKey = 'root' | 'startedRoot' | 'searchableNames' | 'hasAllNames'

export function readMeta({ db }: IndexHandle, key: MetaKey): string | null {
  const row = db.prepare<[string], { value: string }>('SELECT value FROM meta WHERE key = ?').get(key)
  return row?.value ?? null
}

export function writeMeta({ db }: IndexHandle, key: MetaKey, value: string): void {
  db.prepare('INSERT OR REPLACE INTO meta VALUES (?, ?)').run(key, value)
}

function createSchema(db: Database.Database) {
  db.exec(SCHEMA)
  db.pragma(`user_version = ${INDEX_SCHEMA_VERSION}`)
}

function emptyInPlace(path: string): IndexHandle {
  const db = new Database(path, { timeout: BUSY_TIMEOUT_MS })
  initializeOrClose(db, () => {
    // DROP TABLE reads the table, which fails in a corrupt file. Deleting the schema instead orphans all pages,
    // and VACUUM then frees them.
    db.unsafeMode(true)
    db.pragma('writable_schema = ON')
    db.exec('DELETE FROM sqlite_schema')
    db.pragma('writable_schema = RESET')
    db.pragma('user_version = 0')
    db.exec('VACUUM')
    db.unsafeMode(false)
  }).close()
  return openIndex(path)
}

function initializeOrClose(db: Database.Database, prepare: () => void): IndexHandle {
  try {
    prepare()
    return { db, close: () => void db.close() }
  } catch (error) {
    db.close()
    throw error
  }
}
