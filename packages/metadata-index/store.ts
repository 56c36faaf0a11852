import { randomInt } from 'node:crypto'
import { existsSync, mkdirSync, readdirSync, statSync, utimesSync } from 'node:fs'
import { dirname, join, resolve } from 'node:path'
import { errorCode } from '@tarn-forge/common/error-code'
import { removePathSync } from '@tarn-forge/common/remove-path'
import Database from 'better-sqlite3'
import { INDEX_SCHEMA_VERSION, SCHEMA, SOURCE_SCHEMA } from './schema'
import { createDirectIndexer, type SourceIndexer } from './source-indexer'
import { createThreadIndexer, type StartSourceThread } from './source-thread'

/** An open index. `db` is exposed for queries that this package has no function for. */
export interface IndexHandle {
  db: Database.Database
  close(): void
}

/** An index that is open for writing. */
export interface WritableIndex extends IndexHandle {
  sources: SourceIndexer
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
const UNUSED_MS = 90 * 24 * 60 * 60 * 1000

/**
 * Opens the index for writing, creating it if it is missing. Without a path, opens an empty one in memory. Source code
 * is indexed by the thread that `startSourceThread` starts, or else by the caller's.
 */
export function openIndex(path?: string, startSourceThread?: StartSourceThread): WritableIndex {
  if (path) mkdirSync(dirname(path), { recursive: true })
  const db = new Database(path ?? ':memory:', { timeout: BUSY_TIMEOUT_MS })
  const sourcePath = path && sourceFileOf(path)
  return closeOnError(db, () => {
    const isNew = db.prepare('SELECT 1 FROM sqlite_schema LIMIT 1').get() === undefined
    attachSources(db, sourcePath ?? ':memory:')
    for (const schema of ['main', 'sources']) configure(db, schema)
    if (isNew) db.transaction(() => createSchema(db)).immediate()
    checkIdentity(db, path)
    // Waiting for a lock blocks the worker's queries too, so keep it short.
    db.pragma(`busy_timeout = ${WRITE_TIMEOUT_MS}`)
    // An index without changes is used, too: see `removeUnusedIndexes`.
    if (path) utimesSync(path, new Date(), new Date())
    const { root } = readFingerprint({ db })
    const sources =
      sourcePath && startSourceThread
        ? createThreadIndexer(sourcePath, startSourceThread, root !== null)
        : createDirectIndexer(db, root !== null)
    return {
      db,
      sources,
      close() {
        sources.close()
        db.close()
      },
    }
  })
}

/** Opens only the file for source code, for the thread that writes it. */
export function openSourceFile(path: string): Database.Database {
  const db = new Database(path, { fileMustExist: true, timeout: WRITE_TIMEOUT_MS })
  return closeOnError(db, () => {
    configure(db, 'main')
    return db
  })
}

/**
 * Opens an index that another thread or process writes. Throws if the file is missing or has another schema
 * version.
 */
export function openIndexForReading(path: string, timeout = BUSY_TIMEOUT_MS): IndexHandle {
  const db = new Database(path, { readonly: true, fileMustExist: true, timeout })
  return closeOnError(db, () => {
    const version = db.pragma('user_version', { simple: true })
    if (version !== INDEX_SCHEMA_VERSION) {
      throw new Error(`index ${path} has schema ${version}, expected ${INDEX_SCHEMA_VERSION}`)
    }
    attachSources(db, sourceFileOf(path))
    checkIdentity(db, path)
    return { db, close: () => void db.close() }
  })
}

/**
 * Replaces whatever is at the path with an empty index. Windows can't delete a file while another process has it
 * open; it is then emptied in place.
 */
export function openEmptyIndex(
  path: string,
  remove: (file: string) => void = removePathSync,
  startSourceThread?: StartSourceThread,
): WritableIndex {
  for (const file of [path, sourceFileOf(path)]) {
    try {
      removeDatabase(file, remove)
    } catch {
      emptyInPlace(file)
    }
  }
  return openIndex(path, startSourceThread)
}

function removeDatabase(file: string, remove: (file: string) => void) {
  for (const suffix of ['', '-wal', '-shm']) {
    if (existsSync(file + suffix)) remove(file + suffix)
  }
}

/**
 * Deletes the indexes in the folder that weren't opened for months, if their metadata folder is gone. Every version of
 * downloaded metadata has a folder of its own.
 */
export function removeUnusedIndexes(folder: string, now = Date.now()): void {
  const names = readdirSync(folder).filter((name) => /(?<!\.source)\.db$/.test(name))
  for (const path of names.map((name) => join(folder, name))) {
    try {
      if (now - statSync(path).mtimeMs < UNUSED_MS || hasRoot(path)) continue
      for (const file of [sourceFileOf(path), path]) removeDatabase(file, removePathSync)
    } catch {
      // Another process has it open.
    }
  }
}

/** Whether the metadata folder of an index exists. False for an index that can't be opened any longer. */
function hasRoot(path: string): boolean {
  let index: IndexHandle | undefined
  try {
    index = openIndexForReading(path)
    const { root, startedRoot } = readFingerprint(index)
    return existsSync(root ?? startedRoot ?? '')
  } catch (error) {
    if (errorCode(error) === 'SQLITE_BUSY') throw error
    return false
  } finally {
    index?.close()
  }
}

/** Returns the size of the index in bytes. */
export function indexSize(path: string): number {
  return [path, sourceFileOf(path)].reduce((sum, file) => sum + statSync(file).size, 0)
}

export function readFingerprint(index: Pick<IndexHandle, 'db'>): IndexFingerprint {
  const schemaVersion = Number(index.db.pragma('user_version', { simple: true }))
  if (schemaVersion !== INDEX_SCHEMA_VERSION) return { schemaVersion, root: null, startedRoot: null }
  return {
    schemaVersion,
    root: readMeta(index, 'root'),
    startedRoot: readMeta(index, 'startedRoot'),
  }
}

/** Returns a text that differs after every change, through this connection or another one. */
export function readChangeState({ db }: IndexHandle): string {
  return db
    .prepare<[], string>("SELECT total_changes() || ' ' || data_version FROM pragma_data_version")
    .pluck()
    .get()!
}

/** Marks the index as complete for this root. */
export function writeFingerprint(index: IndexHandle, root: string): void {
  writeMeta(index, 'root', resolve(root))
}

/** Moves the pages in the WALs into the main files, where they are safe from a power failure and read faster. */
export function checkpointWal({ db }: IndexHandle): void {
  db.pragma('wal_checkpoint(PASSIVE)')
}

/** The keys of the table `meta`. */
type MetaKey = 'root' | 'startedRoot' | 'searchableNames' | 'hasAllNames'

export function readMeta({ db }: Pick<IndexHandle, 'db'>, key: MetaKey): string | null {
  const row = db.prepare<[string], { value: string }>('SELECT value FROM meta WHERE key = ?').get(key)
  return row?.value ?? null
}

export function writeMeta({ db }: IndexHandle, key: MetaKey, value: string): void {
  db.prepare('INSERT OR REPLACE INTO meta VALUES (?, ?)').run(key, value)
}

/** The second file of an index, for everything about source code. */
function sourceFileOf(path: string): string {
  return path.replace(/(?:\.db)?$/, '.source.db')
}

function attachSources(db: Database.Database, path: string) {
  db.prepare('ATTACH ? AS sources').run(path)
}

function configure(db: Database.Database, schema: string) {
  // Large pages suit rows that are mostly inserted in order. The setting only affects a new file.
  db.pragma(`${schema}.page_size = 8192`)
  db.pragma(`${schema}.journal_mode = WAL`)
  db.pragma(`${schema}.synchronous = NORMAL`)
  db.pragma(`${schema}.cache_size = -65536`)
  // Indexing rewrites the same pages repeatedly; a long WAL means fewer of those writes reach the main file.
  // But a checkpoint blocks queries, and at this size it takes about as long as a batch.
  db.pragma('wal_autocheckpoint = 2000')
}

function createSchema(db: Database.Database) {
  db.exec(SCHEMA + SOURCE_SCHEMA)
  db.pragma(`user_version = ${INDEX_SCHEMA_VERSION}`)
  const id = randomInt(1, 2 ** 31)
  for (const schema of ['main', 'sources']) db.pragma(`${schema}.application_id = ${id}`)
}

/** The files of an index have the same random id. One that was deleted or replaced alone would give wrong results. */
function checkIdentity(db: Database.Database, path: string | undefined) {
  const [id, sourceId] = ['main', 'sources'].map((schema) =>
    db.pragma(`${schema}.application_id`, { simple: true }),
  )
  if (id !== sourceId) throw new Error(`the file for source code does not belong to ${path}`)
}

function emptyInPlace(path: string) {
  const db = new Database(path, { timeout: BUSY_TIMEOUT_MS })
  closeOnError(db, () => {
    // DROP TABLE reads the table, which fails in a corrupt file. Deleting the schema instead orphans all pages,
    // and VACUUM then frees them.
    db.unsafeMode(true)
    db.pragma('writable_schema = ON')
    db.exec('DELETE FROM sqlite_schema')
    db.pragma('writable_schema = RESET')
    db.pragma('user_version = 0')
    db.exec('VACUUM')
    db.unsafeMode(false)
  })
  db.close()
}

function closeOnError<T>(db: Database.Database, prepare: () => T): T {
  try {
    return prepare()
  } catch (error) {
    db.close()
    throw error
  }
}
