import { resolve } from 'node:path'
import { setImmediate as nextTurn } from 'node:timers/promises'
import type { SourcePriority } from './source-indexer'
import type { Steps } from './steps'
import { readChangeState, readMeta, type WritableIndex, writeMeta } from './store'
import { createIndexWriter, type IndexedFolder, type IndexWriter } from './writer'

/** The state of one pass that brings an index up to date with a metadata root. */
export interface Run {
  index: WritableIndex
  root: string
  writer: IndexWriter
  unreadable: string[]
  priority: SourcePriority
  /**
   * How often something else, such as a request or another run, has changed the index between two batches. When
   * this increases, rows that were read earlier may be out of date.
   */
  foreignChanges: number
  /** The indexed files of a folder, by name. */
  filesIn(folder: IndexedFolder): Map<string, KnownFile>
  findFile(folder: IndexedFolder, name: string): KnownFile | undefined
}

export interface FileInFolder {
  id: number
  folder: IndexedFolder
  name: string
}

/** A row of the table `files`. `size` and `modified` are null until the file has been read. */
export interface KnownFile {
  id: number
  name: string
  is_read: 0 | 1
  size: number | null
  modified: number | null
}

export class IndexCancelledError extends Error {
  override name = 'IndexCancelledError'
  constructor() {
    super('indexing was cancelled')
  }
}

/** How long indexing runs before it yields to queries. Shorter batches make indexing slower. */
export const BATCH_MS = 50

/** Indexing source code falls behind the rest, but not so far that the list of files takes much memory. */
const MAX_WAITING_SOURCES = 50_000

export function startRun(index: WritableIndex, root: string, priority: SourcePriority): Run {
  index.sources.clearFailure()
  if (readMeta(index, 'startedRoot') !== resolve(root)) writeMeta(index, 'startedRoot', resolve(root))
  const columns = 'SELECT id, name, is_read, size, modified FROM files'
  // A sweep reads every row, and arrays are twice as fast to fetch as objects.
  const select = index.db
    .prepare<[number], [number, string, 0 | 1, number | null, number | null]>(
      `${columns} WHERE folder_id = ?`,
    )
    .raw()
  const selectOne = index.db.prepare<[number, string], KnownFile>(
    `${columns} WHERE folder_id = ? AND name = ?`,
  )
  return {
    index,
    root: resolve(root),
    writer: createIndexWriter(index, priority),
    unreadable: [],
    priority,
    foreignChanges: 0,
    filesIn(folder) {
      const files = new Map<string, KnownFile>()
      for (const [id, name, is_read, size, modified] of select.all(folder.id)) {
        files.set(name, { id, name, is_read, size, modified })
      }
      return files
    },
    findFile: (folder, name) => selectOne.get(folder.id, name),
  }
}

/** Runs the work in short transactions and yields after each. */
export function* inBatches<T>(run: Run, work: Steps<T>, batchMs = () => BATCH_MS): Generator<void, T> {
  const readState = () => readChangeState(run.index)
  let state = readState()
  for (;;) {
    const step = inTransaction(run, () => {
      const end = performance.now() + batchMs()
      if (readState() !== state) run.foreignChanges++
      let step = work.next()
      while (!step.done && performance.now() < end) step = work.next()
      state = readState()
      return step
    })
    yield
    if (step.done) return step.value
  }
}

function inTransaction<T>({ index: { db, sources } }: Run, work: () => T): T {
  db.exec('BEGIN')
  let result: T
  try {
    // Locks only the main file. "BEGIN IMMEDIATE" would also lock the one that another thread writes.
    db.exec('DELETE FROM meta WHERE false')
    result = work()
    db.exec('COMMIT')
  } catch (error) {
    rollBack(db)
    throw error
  }
  sources.flush()
  return result
}

function rollBack(db: WritableIndex['db']) {
  try {
    db.exec('ROLLBACK')
  } catch {
    // After some errors, such as a full disk, SQLite has already done it.
  }
}

export interface AsyncOptions {
  /** Checked between batches. Returning true ends the run with an `IndexCancelledError`. */
  shouldStop?: () => boolean
  /** Returns how long the next batch may take. */
  batchMs?: () => number
  onBatch?: () => void
}

/** Runs the work in short transactions, and yields to the event loop after each. */
export async function runAsync<T>(run: Run, work: Steps<T>, options: AsyncOptions = {}): Promise<T> {
  const batches = inBatches(run, work, options.batchMs)
  for (;;) {
    if (options.shouldStop?.()) throw new IndexCancelledError()
    const step = batches.next()
    if (step.done) return step.value
    options.onBatch?.()
    await nextTurn()
    await finishSources(run, options, MAX_WAITING_SOURCES)
  }
}

/** Waits until all source code that has at least the run's priority is indexed, except for `remaining` files. */
export async function finishSources(
  { index: { sources }, priority, unreadable }: Run,
  { shouldStop, onBatch }: AsyncOptions = {},
  remaining = 0,
): Promise<void> {
  for (;;) {
    if (shouldStop?.()) throw new IndexCancelledError()
    if (sources.pending(priority) <= remaining) break
    sources.flush()
    await sources.progress()
    onBatch?.()
  }
  unreadable.push(...sources.takeUnreadable())
}
