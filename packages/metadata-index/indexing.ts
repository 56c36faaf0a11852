import { statSync } from 'node:fs'
import { posix, relative, resolve, sep } from 'node:path'
import { indexAllTiers, isDescriptorFolder } from './file-contents'
import { isIndexedFolderName } from './metadata-tree'
import type { ReindexStats, TieredIndexResult, TierProgress } from './rows'
import { type AsyncOptions, finishSources, inBatches, type Run, runAsync, startRun } from './run'
import { runSync, type Steps } from './steps'
import type { IndexHandle, WritableIndex } from './store'
import { sweep } from './sweep'
import { addNames, addPartNames, readStructures } from './tiers'
import type { IndexedFolder } from './writer'

export { BATCH_MS, IndexCancelledError } from './run'

type Tier = 1 | 2 | 3 | 4

export interface TieredIndexOptions extends Omit<AsyncOptions, 'onBatch'> {
  /** Defaults to 4. */
  stopAfterTier?: number
  onProgress?: (progress: TierProgress) => void
}

const TIER_LABELS: Record<Tier, string> = {
  1: 'elements',
  2: 'methods',
  3: 'names',
  4: 'sources',
}

const PROGRESS_INTERVAL_MS = 200

/**
 * Indexes a metadata root in tiers, so that elements can be browsed long before full-text search works, and
 * resumes an interrupted run. It yields to the event loop between transactions.
 */
export async function indexFolderTiered(
  index: WritableIndex,
  root: string,
  { stopAfterTier = 4, onProgress, ...options }: TieredIndexOptions = {},
): Promise<TieredIndexResult> {
  const started = performance.now()
  const run = startRun(index, root, 'normal')
  const result: TieredIndexResult = {
    tiers: [],
    totalFiles: 0,
    totalDurationMs: 0,
    removed: 0,
    unreadable: run.unreadable,
  }
  const indexedBefore = index.sources.indexed
  for (const tier of [1, 2, 3, 4] as const) {
    if (tier > stopAfterTier) break
    const tierStarted = performance.now()
    const progress = trackTier(tier, countWork(index, tier), onProgress)
    const runSteps = <T>(steps: Steps<T>) => runAsync(run, steps, { ...options, onBatch: progress.report })
    if (tier === 1) {
      const { removed } = await runSteps(sweep(run, { readNew: false, onFile: progress.fileDone }))
      result.removed = removed.length
    } else if (tier === 2) {
      await runSteps(readStructures(run, progress.fileDone))
      index.sources.addNames()
    } else if (tier === 3) await runSteps(addPartNames(run))
    else {
      let pending = index.sources.pending('normal')
      const onBatch = () => {
        progress.fileDone(pending - index.sources.pending('normal'))
        pending = index.sources.pending('normal')
        progress.report()
      }
      await finishSources(run, { ...options, onBatch })
    }
    const files = tier === 4 ? index.sources.indexed - indexedBefore : progress.done()
    const durationMs = Math.round(performance.now() - tierStarted)
    result.tiers.push({ tier, label: TIER_LABELS[tier], files, durationMs })
  }
  result.totalFiles = countWork(index, 1)
  result.totalDurationMs = Math.round(performance.now() - started)
  return result
}

/**
 * Indexes new and changed files and removes deleted ones, yielding to the event loop between transactions. Files
 * that a tiered run has listed but not read yet are left to that run.
 */
export async function reindexChangedAsync(
  index: WritableIndex,
  root: string,
  onProgress?: (files: number) => void,
  /** The number of files between two calls of `onProgress`. */
  batchSize = 2000,
  shouldStop?: () => boolean,
  batchMs?: () => number,
  /** All packages unless given. */
  packages?: readonly string[],
): Promise<ReindexStats> {
  let files = 0
  const run = startRun(index, root, 'high')
  const onFile = () => {
    if (++files % batchSize === 0) onProgress?.(files)
  }
  const stats = await runAsync(run, sweep(run, { readNew: true, onFile, packages }), { shouldStop, batchMs })
  await finishSources(run, { shouldStop })
  return stats
}

/**
 * Whether the index has this version of a file that was reported as changed, or rightly nothing if the file doesn't
 * exist. A tool may have replaced the file by another one of the same size, and then have set the old time.
 */
export function isUpToDate(index: IndexHandle, root: string, path: string): boolean {
  const stored = index.db
    .prepare<[string, string], { size: number | null; modified: number | null; changed: number | null }>(
      `SELECT size, modified, changed FROM files JOIN folders f ON f.id = folder_id
       WHERE f.path = ? ${COLLATION} AND name = ? ${COLLATION}`,
    )
    .get(posix.dirname(path), posix.basename(path))
  const now = statSync(resolve(root, path), { throwIfNoEntry: false })
  if (!now) return !stored
  return stored?.size === now.size && stored.modified === now.mtimeMs && stored.changed === now.ctimeMs
}

/** Whether a path that was reported as changed is a folder that can have elements, or had some and was deleted. */
export function isElementFolder({ db }: IndexHandle, root: string, path: string): boolean {
  if (!path.split('/').every(isIndexedFolderName)) return false
  if (statSync(resolve(root, path), { throwIfNoEntry: false })?.isDirectory()) return true
  // A "0" is the character after the slash.
  const below = `path > ? ${COLLATION} AND path < ? ${COLLATION}`
  const select = db.prepare<string[]>(`SELECT 1 FROM folders WHERE path = ? ${COLLATION} OR (${below})`)
  return select.get(path, `${path}/`, `${path}0`) !== undefined
}

/**
 * Reindexes the files at once, also while an index is being built. Returns their ids, with null for a file that is
 * missing or contains nothing to index.
 */
export function indexFiles(index: WritableIndex, root: string, paths: string[]): (number | null)[] {
  if (paths.length === 0) return []
  const run = startRun(index, root, 'urgent')
  try {
    return runSync(inBatches(run, reindexFiles(run, paths)))
  } finally {
    index.sources.finishUrgent()
  }
}

function* reindexFiles(run: Run, paths: string[]): Steps<(number | null)[]> {
  const ids: (number | null)[] = []
  for (const path of paths) {
    ids.push(reindexFile(run, path))
    yield
  }
  yield* addNames(run)
  return ids
}

function reindexFile(run: Run, path: string): number | null {
  const segments = relative(run.root, resolve(run.root, path)).split(sep)
  const name = segments.pop()!
  if (!segments.every(isIndexedFolderName) || !/\.xml$/i.test(name)) return null
  const folder = run.writer.folder(storedFolderPath(run.index, segments.join('/')))
  const known = findFile(run.index, folder, name)
  const id = known?.id ?? run.writer.addFile(folder, name)
  const isIndexed = indexAllTiers(run, { id, folder, name: known?.name ?? name })
  if (isDescriptorFolder(folder.path)) run.writer.assignModels()
  return isIndexed ? id : null
}

/** File and folder names are case-insensitive on Windows. */
const COLLATION = process.platform === 'win32' ? 'COLLATE NOCASE' : ''

function storedFolderPath({ db }: IndexHandle, path: string): string {
  const select = db.prepare<[string], string>(`SELECT path FROM folders WHERE path = ? ${COLLATION}`)
  return select.pluck().get(path) ?? path
}

function findFile({ db }: IndexHandle, { id }: IndexedFolder, name: string) {
  return db
    .prepare<[number, string], { id: number; name: string }>(
      `SELECT id, name FROM files WHERE folder_id = ? AND name = ? ${COLLATION}`,
    )
    .get(id, name)
}

function trackTier(tier: Tier, total: number, onProgress?: (progress: TierProgress) => void) {
  const started = performance.now()
  let done = 0
  let lastReport = Number.NEGATIVE_INFINITY
  const report = () => {
    const now = performance.now()
    if (now - lastReport < PROGRESS_INTERVAL_MS) return
    lastReport = now
    const filesPerSec = done / Math.max((now - started) / 1000, 0.001)
    const etaSeconds = total > done && done > 0 ? (total - done) / filesPerSec : null
    onProgress?.({ tier, label: TIER_LABELS[tier], done, total, filesPerSec, etaSeconds })
  }
  report()
  return { fileDone: (files = 1) => void (done += files), done: () => done, report }
}

/** The number of files that a tier has to process. For tier 1 it is an estimate: the file count of the last run. */
function countWork({ db, sources }: WritableIndex, tier: Tier): number {
  if (tier === 3) return 0
  if (tier === 4) return sources.pending('normal')
  const sql = {
    1: 'SELECT count(*) AS n FROM files',
    2: 'SELECT count(*) AS n FROM files WHERE NOT is_read',
  }[tier]
  return db.prepare<[], { n: number }>(sql).get()!.n
}
