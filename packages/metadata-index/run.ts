import { resolve } from 'node:path'
import { setImmediate as nextTurn } from 'node:timers/promises'
import { type IndexHandle, readMeta, writeMeta } from './store'
import { createIndexWriter, type IndexedFolder, type IndexWriter } from './writer'

/** One time of bringing an index up to date with a metadata root. */
export interface Run {
  index: IndexHandle
  root: string
  writer: IndexWriter
  unreadable: string[]
  /** What the index knows of a folder's files, by name. */
  filesIn(folder: IndexedFolder): Map<string, KnownFile>
}

export interface FileInFolder {
  id: number
  folder: IndexedFolder
  name: string
}

/**
 * Work in pieces. A piece leaves the index sound, and the transaction may end after it; `yield` then answers
 * true, since others may have written meanwhile.
 */
export type Pieces<T = void> = Generator<void, T, boolean>

/** A file as the index knows it; the stamp is null until the file has been read. */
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

/** How long the index works before others get their turn. */
const BATCH_MS = 50

export function startRun(index: IndexHandle, root: string): Run {
  if (readMeta(index, 'startedRoot') !== resolve(root)) writeMeta(index, 'startedRoot', resolve(root))
  // A sweep asks for every file there is, and lists come twice as fast as objects.
  const select = index.db
    .prepare<[number], [number, string, number, number | null, number | null]>(
      'SELECT id, name, tier, size, modified FROM files WHERE folder_id = ?',
    )
    .raw()
  return {
    index,
    root: resolve(root),
    writer: createIndexWriter(index),
    unreadable: [],
    filesIn(folder) {
      const files = new Map<string, KnownFile>()
      for (const [id, name, tier, size, modified] of select.all(folder.id)) {
        files.set(name, { id, name, tier, size, modified })
      }
      return files
    },
  }
}

/** Runs the work in transactions of about `BATCH_MS` and pauses after each. */
export function* inBatches<T>(run: Run, work: Pieces<T>): Generator<void, T> {
  for (;;) {
    const piece = inTransaction(run, () => {
      const end = performance.now() + BATCH_MS
      let piece = work.next(true)
      while (!piece.done && performance.now() < end) piece = work.next(false)
      return piece
    })
    yield
    if (piece.done) return piece.value
  }
}

export function inTransaction<T>({ index }: Run, work: () => T): T {
  return index.db.transaction(work).immediate()
}

export async function inTurns<T>(
  steps: Generator<void, T>,
  shouldStop?: () => boolean,
  onPause?: () => void,
): Promise<T> {
  for (;;) {
    if (shouldStop?.()) throw new IndexCancelledError()
    const step = steps.next()
    if (step.done) return step.value
    onPause?.()
    await nextTurn()
  }
}

export function toTheEnd<T>(steps: Generator<void, T, boolean>): T {
  for (;;) {
    const step = steps.next(false)
    if (step.done) return step.value
  }
}
