import { existsSync, mkdirSync, rmSync } from 'node:fs'
import { dirname, resolve } from 'node:path'
import Database from 'better-sqlite3'
import { INDEX_SCHEMA_VERSION, SCHEMA } from './schema'

/** An open index. `db` is there for questions that no function of this package answers. */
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

/** How long opening waits for another one's lock, and readers always do. */
const BUSY_TIMEOUT_MS = 5000
const WRITE_TIMEOUT_MS = 500

/** Opens the index for writing and makes it when it is missing; without a path, an empty one in memory. */
export function openIndex(path?: string): IndexHandle {
  if (path) mkdirSync(dirname(path), { recursive: true })
  const db = new Database(path ?? ':memory:', { timeout: BUSY_TIMEOUT_MS })
  return orClose(db, () => {
    // Larger pages than usual, since most rows come in order. Only a new file takes them.
    db.pragma('page_size = 8192')
    db.pragma('journal_mode = WAL')
    db.pragma('synchronous = NORMAL')
    db.pragma('cache_size = -65536')
    // Indexing rewrites the same pages over and over; a long log spares most of them the way into the file.
    db.pragma('wal_autocheckpoint = 8000')
    const isNew = db.prepare('SELECT 1 FROM sqlite_schema LIMIT 1').get() === undefined
    if (isNew) db.transaction(() => createSchema(db)).immediate()
    // Whoever asks the index meanwhile would wait too.
    db.pragma(`busy_timeout = ${WRITE_TIMEOUT_MS}`)
  })
}

/**
 * Opens an index that another thread or process writes. Nothing is created: a missing file, or one that
 * another version of the program made, is refused.
 */
export function openIndexForReading(path: string, timeout = BUSY_TIMEOUT_MS): IndexHandle {
  const db = new Database(path, { readonly: true, fileMustExist: true, timeout })
  return orClose(db, () => {
    const version = db.pragma('user_version', { simple: true })
    if (version !== INDEX_SCHEMA_VERSION) {
      throw new Error(`index ${path} has schema ${version}, expected ${INDEX_SCHEMA_VERSION}`)
    }
  })
}

/**
 * An empty index at the path, whatever was there. `remove` deletes one file; Windows refuses that while
 * another process has the index open, and it is then emptied in place.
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

/** Says that the index holds all of this root. */
export function writeFingerprint(index: IndexHandle, root: string): void {
  writeMeta(index, 'root', resolve(root))
}

/** Brings what is still in the log into the file, where it is found faster. */
export function foldLog({ db }: IndexHandle): void {
  db.pragma('wal_checkpoint(PASSIVE)')
}

/** Notes that the index keeps about itself. */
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
  orClose(db, () => {
    // Dropping the tables would read them, which a damaged file doesn't allow. Without its schema the file is
    // a list of pages that nobody uses; VACUUM then gives them back.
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

function orClose<T>(db: Database.Database, prepare: () => T): IndexHandle {
  try {
    prepare()
    return { db, close: () => void db.close() }
  } catch (error) {
    db.close()
    throw error
  }
}
