import { resolve } from 'node:path'
import { setImmediate as nextTurn } from 'node:timers/promises'
import { type IndexHandle, readMeta, writeMeta } from './store'
import { createIndexWriter, type IndexedFolder, type IndexWriter } from './writer'

/** The state of one pass that brings an index up to date with a metadata root. */
export interface Run {
  index: IndexHandle
  root: string
  writer: IndexWriter
  unreadable: string[]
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

/** Work split into steps. The index is consistent after each step, so the transaction can be committed there. */
export type Steps<T = void> = Generator<void, T, void>

/** A row of the table `files`. `size` and `modified` are null until the file has been read. */
export interface KnownFile {
  id: number
  name: string
  tier: number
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

export function startRun(index: IndexHandle, root: string): Run {
  if (readMeta(index, 'startedRoot') !== resolve(root)) writeMeta(index, 'startedRoot', resolve(root))
  const columns = 'SELECT id, name, tier, size, modified FROM files'
  // A sweep reads every row, and arrays are twice as fast to fetch as objects.
  const select = index.db
    .prepare<[number], [number, string, number, number | null, number | null]>(
      `${columns} WHERE folder_id = ?`,
    )
    .raw()
  const selectOne = index.db.prepare<[number, string], KnownFile>(
    `${columns} WHERE folder_id = ? AND name = ?`,
  )
  return {
    index,
    root: resolve(root),
    writer: createIndexWriter(index),
    unreadable: [],
    foreignChanges: 0,
    filesIn(folder) {
      const files = new Map<string, KnownFile>()
      for (const [id, name, tier, size, modified] of select.all(folder.id)) {
        files.set(name, { id, name, tier, size, modified })
      }
      return files
    },
    findFile: (folder, name) => selectOne.get(folder.id, name),
  }
}

/** Runs the work in short transactions and yields after each. */
export function* inBatches<T>(run: Run, work: Steps<T>, batchMs = () => BATCH_MS): Generator<void, T> {
  // Counts the changes through this connection, and changes whenever another connection has committed some.
  const selectState = run.index.db
    .prepare<[], string>("SELECT total_changes() || ' ' || data_version FROM pragma_data_version")
    .pluck()
  let state = selectState.get()
  for (;;) {
    const step = inTransaction(run, () => {
      const end = performance.now() + batchMs()
      if (selectState.get() !== state) run.foreignChanges++
      let step = work.next()
      while (!step.done && performance.now() < end) step = work.next()
      state = selectState.get()
      return step
    })
    yield
    if (step.done) return step.value
  }
}

export function inTransaction<T>({ index }: Run, work: () => T): T {
  return index.db.transaction(work).immediate()
}

export async function runAsync<T>(
  steps: Generator<void, T>,
  shouldStop?: () => boolean,
  onBatch?: () => void,
): Promise<T> {
  for (;;) {
    if (shouldStop?.()) throw new IndexCancelledError()
    const step = steps.next()
    if (step.done) return step.value
    onBatch?.()
    await nextTurn()
  }
}

export function runSync<T>(steps: Steps<T>): T {
  for (;;) {
    const step = steps.next()
    if (step.done) return step.value
  }
}
