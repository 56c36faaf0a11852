import { statSync } from 'node:fs'
import { join, relative, resolve, sep } from 'node:path'
import { setImmediate as nextTurn } from 'node:timers/promises'
import { messageOf } from '@tarn-forge/common/ipc-result'
import { isMissing } from '@tarn-forge/common/is-missing'
import { type FileStamp, readTextFile, sourceSections } from './element-file'
import { allSources, readElement } from './element-xml'
import { type MetadataFolder, openMetadataTree } from './metadata-tree'
import { isMicrosoftModel, listModels, readDescriptor } from './models'
import { createPropertyWords } from './property-words'
import type { ReindexStats, TieredIndexResult, TierProgress } from './rows'
import { type IndexHandle, readMeta, writeMeta } from './store'
import { createIndexWriter, type IndexedFolder, type IndexWriter } from './writer'

type Tier = 1 | 2 | 3 | 4

export interface TieredIndexOptions {
  /** 4 when not given. */
  stopAfterTier?: number
  onProgress?: (progress: TierProgress) => void
  /** Asked after every pause; true ends the run with an `IndexCancelledError`. */
  shouldStop?: () => boolean
}

export class IndexCancelledError extends Error {
  override name = 'IndexCancelledError'
  constructor() {
    super('indexing was cancelled')
  }
}

const TIER_LABELS: Record<Tier, string> = {
  1: 'models and element names',
  2: 'methods, fields and other parts',
  3: 'properties',
  4: 'words of the sources',
}

/** How long the index works before others get their turn. */
const BATCH_MS = 50
const PROGRESS_INTERVAL_MS = 200
const MISMATCH_SAMPLES = 5

/**
 * Indexes a metadata root in tiers, so that its elements can be browsed long before every word is found, and
 * takes up a run that was cut off. No transaction is open while others have their turn.
 */
export async function indexFolderTiered(
  index: IndexHandle,
  root: string,
  { stopAfterTier = 4, onProgress, shouldStop }: TieredIndexOptions = {},
): Promise<TieredIndexResult> {
  const started = performance.now()
  const run = startRun(index, root)
  const result: TieredIndexResult = {
    tiers: [],
    totalFiles: 0,
    totalDurationMs: 0,
    removed: 0,
    unreadable: run.unreadable,
  }
  for (const tier of [1, 2, 3, 4] as const) {
    if (tier > stopAfterTier) break
    const tierStarted = performance.now()
    const progress = trackTier(tier, countWork(index, tier), onProgress)
    if (tier === 1) {
      const work = inBatches(run, sweep(run, { readNew: false, onFile: progress.fileDone }))
      result.removed = (await inTurns(work, shouldStop, progress.report)).removed
    } else {
      await inTurns(inBatches(run, TIERS[tier](run, progress.fileDone)), shouldStop, progress.report)
    }
    const durationMs = Math.round(performance.now() - tierStarted)
    result.tiers.push({ tier, label: TIER_LABELS[tier], files: progress.done(), durationMs })
  }
  result.totalFiles = countWork(index, 1)
  result.totalDurationMs = Math.round(performance.now() - started)
  return result
}

/** Reads every file that is new or has changed, and forgets those that are gone, in turns with others. */
export async function reindexChangedAsync(
  index: IndexHandle,
  root: string,
  onProgress?: (files: number) => void,
  /** So many files lie between two calls of `onProgress`. */
  batchSize = 2000,
  shouldStop?: () => boolean,
): Promise<ReindexStats> {
  let files = 0
  const run = startRun(index, root)
  const onFile = () => {
    if (++files % batchSize === 0) onProgress?.(files)
  }
  return inTurns(inBatches(run, sweep(run, { readNew: true, onFile })), shouldStop)
}

/** The same without a pause. Files that a tiered run has still before it are left to that run. */
export function reindexChanged(index: IndexHandle, root: string): ReindexStats {
  const run = startRun(index, root)
  return toTheEnd(inBatches(run, sweep(run, { readNew: true })))
}

/** A full index without a pause, for small folders. */
export function indexFolder(index: IndexHandle, root: string): ReindexStats {
  const run = startRun(index, root)
  const stats = toTheEnd(inBatches(run, sweep(run, { readNew: true, readPending: true })))
  writeMeta(index, 'hasAllNames', 'true')
  return stats
}

/** Indexes one file as it is now. Answers its id, or null when it holds nothing to index or is gone. */
export function indexFile(index: IndexHandle, root: string, path: string): number | null {
  const place = relative(resolve(root), resolve(root, path)).split(sep)
  const name = place.pop()!
  if (place[0] === '..' || !/\.xml$/i.test(name)) return null
  const run = startRun(index, root)
  return inTransaction(run, () => {
    const folder = run.writer.folder(place.join('/'))
    const known = findFile(index, folder, name)
    const id = known?.id ?? run.writer.addFile(folder, name)
    const isIndexed = readWhole(run, { id, folder, name })
    if (isDescriptorFolder(folder.path)) run.writer.assignModels()
    toTheEnd(addNames(run))
    return isIndexed ? id : null
  })
}

interface Run {
  index: IndexHandle
  root: string
  writer: IndexWriter
  unreadable: string[]
  /** What the index knows of a folder's files, by name. */
  filesIn(folder: IndexedFolder): Map<string, KnownFile>
}

interface FileInFolder {
  id: number
  folder: IndexedFolder
  name: string
}

/** A file as the index knows it; the stamp is null until the file has been read. */
interface KnownFile {
  id: number
  name: string
  tier: number
  size: number | null
  modified: number | null
}

/**
 * Work in pieces. A piece leaves the index sound, and the transaction may end after it; `yield` then answers
 * true, since others may have written meanwhile.
 */
type Pieces<T = void> = Generator<void, T, boolean>

const TIERS = { 2: readStructures, 3: addProperties, 4: addSources }

function startRun(index: IndexHandle, root: string): Run {
  if (readMeta(index, 'startedRoot') !== resolve(root)) writeMeta(index, 'startedRoot', resolve(root))
  const select = index.db.prepare<[number], KnownFile>(
    'SELECT id, name, tier, size, modified FROM files WHERE folder_id = ?',
  )
  return {
    index,
    root: resolve(root),
    writer: createIndexWriter(index),
    unreadable: [],
    filesIn(folder) {
      const files = new Map<string, KnownFile>()
      for (const file of select.all(folder.id)) files.set(file.name, file)
      return files
    },
  }
}

interface SweepOptions {
  /** New files are read at once; otherwise their names and places tell enough until the next tier. */
  readNew: boolean
  /** Also reads the files that a tiered run has listed and not read yet. */
  readPending?: boolean
  onFile?: () => void
}

/** Compares the folders on disk with the index, and brings the index up to date. */
function* sweep(run: Run, options: SweepOptions): Pieces<ReindexStats> {
  const { db } = run.index
  const tree = openMetadataTree(run.root)
  const [{ id: newestFolder }] = db
    .prepare<[], { id: number }>('SELECT coalesce(max(id), 0) AS id FROM folders')
    .all() as [{ id: number }]
  const seen = new Set<number>()
  const stats: ReindexStats = {
    reindexed: 0,
    removed: 0,
    skipped: 0,
    mismatchSamples: [],
    unreadable: run.unreadable,
  }

  for (const folder of tree.descriptors) {
    seen.add(yield* sweepFolder(run, folder, { ...options, readNew: true }, stats))
  }
  run.writer.assignModels()
  // What people write themselves comes before what they only look up.
  const ownPackages = new Set(
    listModels(run.index)
      .filter(({ name, publisher }) => !isMicrosoftModel(name, publisher))
      .map(({ descriptor_path }) => descriptor_path.split('/')[0]),
  )
  for (const folder of tree.elements((packageFolder) => ownPackages.has(packageFolder))) {
    seen.add(yield* sweepFolder(run, folder, options, stats))
  }

  for (const { path, error } of tree.unreadable) run.unreadable.push(`${path}: ${messageOf(error)}`)
  const isUnreadable = (path: string) =>
    tree.unreadable.some((folder) => path === folder.path || path.startsWith(`${folder.path}/`))
  const folders = db
    .prepare<[number], IndexedFolder>('SELECT id, path, model FROM folders WHERE id <= ?')
    .all(newestFolder)
  for (const folder of folders) {
    if (seen.has(folder.id) || isUnreadable(folder.path)) continue
    for (const { id } of run.filesIn(folder).values()) {
      run.writer.removeFile(id)
      stats.removed++
      yield
    }
    run.writer.removeFolder(folder.id)
  }
  run.writer.assignModels()
  if (options.readNew) yield* addNames(run)
  return stats
}

function* sweepFolder(
  run: Run,
  { path, files }: MetadataFolder,
  { readNew, readPending, onFile }: SweepOptions,
  stats: ReindexStats,
): Pieces<number> {
  const { writer } = run
  const folder = writer.folder(path)
  const type = typeOfFolder(path)
  let known: Map<string, KnownFile> | null = run.filesIn(folder)
  if (known.size > files.filter((name) => known?.has(name)).length) {
    const onDisk = new Set(files)
    for (const { id, name } of known.values()) {
      if (onDisk.has(name)) continue
      writer.removeFile(id)
      stats.removed++
    }
  }
  for (const name of files) {
    known ??= run.filesIn(folder)
    const file = known.get(name)
    if (!file) {
      const id = writer.addFile(folder, name)
      if (type && !readNew) writer.addElement(id, folder, name, type, nameOfFile(name))
      else readWhole(run, { id, folder, name })
      stats.reindexed++
    } else if (file.size === null && file.tier === 1) {
      if (readPending) readWhole(run, { id: file.id, folder, name })
    } else {
      const change = findChange(run, folder, file)
      if (change) {
        readWhole(run, { id: file.id, folder, name })
        stats.reindexed++
        if (stats.mismatchSamples.length < MISMATCH_SAMPLES) stats.mismatchSamples.push(change)
      } else stats.skipped++
    }
    onFile?.()
    if (yield) known = null
  }
  return folder.id
}

/** The row of a file. Windows takes names in any letter case for the same file. */
function findFile({ db }: IndexHandle, folder: IndexedFolder, name: string): { id: number } | undefined {
  const collation = process.platform === 'win32' ? 'COLLATE NOCASE' : ''
  return db
    .prepare<[number, string], { id: number }>(
      `SELECT id FROM files WHERE folder_id = ? AND name = ? ${collation}`,
    )
    .get(folder.id, name)
}

function findChange(run: Run, folder: IndexedFolder, { name, size, modified }: KnownFile): string | null {
  const path = `${folder.path}/${name}`
  const now = statSync(`${run.root}/${path}`, { throwIfNoEntry: false })
  if (!now) return `${path} is gone`
  if (now.size !== size) return `${path}: ${size ?? 'no'} bytes before, ${now.size} now`
  return now.mtimeMs === modified ? null : `${path}: written ${now.mtime.toISOString()}`
}

/** Tier 2: parses each file of which only the name is known. */
function readStructures(run: Run, onFile: () => void): Pieces {
  return eachFileOfTier(run, 1, onFile, (file) => {
    const content = readText(run, file)
    if (content) writeContent(run, file, content, false)
  })
}

/** Tier 3: makes the properties of those parses searchable, and the names of the parts. */
function* addProperties(run: Run, onFile: () => void): Pieces {
  const { db } = run.index
  const next = db.prepare<[], { id: number; words: string; hasSource: 0 | 1 }>(
    'SELECT file_id AS id, words, has_source AS hasSource FROM parsed_properties ORDER BY file_id LIMIT 200',
  )
  const remove = db.prepare('DELETE FROM parsed_properties WHERE file_id <= ?')
  for (let files = next.all(); files.length > 0; files = next.all()) {
    for (const { id, words, hasSource } of files) {
      run.writer.addPropertyWords(id, words)
      run.writer.setTier(id, hasSource ? 3 : 4)
      onFile()
    }
    remove.run(files.at(-1)!.id)
    yield
  }
  yield* collectNames(run)
  yield* addNames(run)
  writeMeta(run.index, 'hasAllNames', 'true')
}

/** Tier 4: the words of the sources. They are cut out of the file, which needs no second parse. */
function addSources(run: Run, onFile: () => void): Pieces {
  return eachFileOfTier(run, 3, onFile, (file) => {
    const content = readText(run, file)
    if (!content) return
    run.writer.addSourceWords(file.id, sourceSections(content.text))
    run.writer.setTier(file.id, 4)
  })
}

function* eachFileOfTier(
  run: Run,
  tier: Tier,
  onFile: () => void,
  work: (file: FileInFolder) => void,
): Pieces {
  const next = run.index.db.prepare<[number, number], { id: number; name: string; folder_id: number }>(
    'SELECT id, name, folder_id FROM files WHERE id > ? AND tier = ? ORDER BY id LIMIT 200',
  )
  const folderOf = run.index.db.prepare<[number], IndexedFolder>(
    'SELECT id, path, model FROM folders WHERE id = ?',
  )
  let folder: IndexedFolder | undefined
  let lastId = 0
  for (;;) {
    const files = next.all(lastId, tier)
    if (files.length === 0) return
    for (const { id, name, folder_id } of files) {
      if (folder?.id !== folder_id) folder = folderOf.get(folder_id)!
      work({ id, name, folder })
      onFile()
      lastId = id
      if (yield) {
        folder = undefined
        break
      }
    }
  }
}

/** The names of all parts and elements, each once and in order, as the words of the properties have them. */
function* collectNames({ index: { db } }: Run): Pieces {
  const insert = db.prepare('INSERT OR IGNORE INTO names (name) VALUES (?)')
  const sources = [
    "SELECT substr(term, 6) FROM property_vocabulary WHERE term > 'name=' || ? AND term < 'name>' ORDER BY term",
    // In the words, the dot of an extension's name has become "_".
    "SELECT DISTINCT name FROM elements WHERE name > ? AND name GLOB '*[^A-Za-z0-9_]*' ORDER BY name",
  ]
  for (const source of sources) {
    const next = db.prepare<[string], string>(`${source} LIMIT 500`).pluck()
    let names = next.all('')
    while (names.length > 0) {
      for (const name of names) insert.run(name)
      yield
      names = next.all(names.at(-1)!)
    }
  }
}

/** Makes new names searchable by their pieces. */
function* addNames({ index }: Run): Pieces {
  const next = index.db.prepare<[number], { id: number; name: string }>(
    'SELECT id, name FROM names WHERE id > ? ORDER BY id LIMIT 500',
  )
  // One by one: a statement that inserts many rows makes the full-text index write a segment for itself.
  const insert = index.db.prepare('INSERT INTO name_pieces (rowid, name) VALUES (?, ?)')
  for (;;) {
    const names = next.all(Number(readMeta(index, 'searchableNames') ?? 0))
    if (names.length === 0) return
    for (const { id, name } of names) insert.run(id, name)
    writeMeta(index, 'searchableNames', String(names.at(-1)!.id))
    yield
  }
}

/** Brings everything about a file up to date. Answers whether it holds something to index. */
function readWhole(run: Run, file: FileInFolder): boolean {
  const content = readText(run, file)
  if (!content) return false
  run.writer.clearContents(file.id)
  if (!isDescriptorFolder(file.folder.path)) return writeContent(run, file, content, true)
  const facts = readDescriptor(content.text, file.name)
  if (facts) run.writer.addModel(file.id, file.folder, file.name, facts)
  run.writer.setRead(file.id, 4, content.stamp)
  return facts !== null
}

interface Content {
  text: string
  stamp: FileStamp
}

/** The text of a file, or null after noting why there is none. What was known of an unreadable file stays. */
function readText(run: Run, { id, folder, name }: FileInFolder): Content | null {
  try {
    return readTextFile(join(run.root, folder.path, name))
  } catch (error) {
    if (isMissing(error)) run.writer.removeFile(id)
    else {
      run.unreadable.push(messageOf(error))
      run.writer.setRead(id, 4, null)
    }
    return null
  }
}

/** Writes all that a parse gives, and the words of the file too if it is to be whole at once. */
function writeContent(run: Run, file: FileInFolder, { text, stamp }: Content, isWhole: boolean): boolean {
  const { writer } = run
  const { id, folder, name } = file
  const properties = createPropertyWords()
  const element = readElement(text, properties.add)
  if (!element) {
    writer.removeElement(id)
    writer.setRead(id, 4, stamp)
    return false
  }
  const elementName = element.name || nameOfFile(name)
  // Tier 1 has taken type and name from the path, and they are nearly always right.
  if (isWhole || element.type !== typeOfFolder(folder.path) || elementName !== nameOfFile(name)) {
    writer.addElement(id, folder, name, element.type, elementName)
  }
  writer.addStructure(id, element)
  for (const method of element.methods) properties.add('Name', method.name)
  if (isWhole) {
    writer.addPropertyWords(id, properties.text())
    writer.addNames(elementName, properties.text())
  }
  if (!isWhole)
    writer.keepProperties(id, properties.text(), element.isAllInSections && text.includes('<![CDATA['))
  if (!element.isAllInSections) writer.addSourceWords(id, allSources(element))
  else if (isWhole) writer.addSourceWords(id, sourceSections(text))
  writer.setRead(id, isWhole ? 4 : 2, stamp)
  return true
}

/** Runs the work in transactions of about `BATCH_MS` and pauses after each. */
function* inBatches<T>(run: Run, work: Pieces<T>): Generator<void, T> {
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

function inTransaction<T>({ index }: Run, work: () => T): T {
  return index.db.transaction(work).immediate()
}

async function inTurns<T>(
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

function toTheEnd<T>(steps: Generator<void, T, boolean>): T {
  for (;;) {
    const step = steps.next(false)
    if (step.done) return step.value
  }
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
  return { fileDone: () => void done++, done: () => done, report }
}

/** How many files a tier has before it. For the first one nobody knows; the files of the last run are a guess. */
function countWork({ db }: IndexHandle, tier: Tier): number {
  const sql = {
    1: 'SELECT count(*) AS n FROM files',
    2: 'SELECT count(*) AS n FROM files WHERE tier = 1',
    3: 'SELECT count(*) AS n FROM parsed_properties',
    4: 'SELECT count(*) AS n FROM files WHERE tier = 3',
  }[tier]
  return db.prepare<[], { n: number }>(sql).get()!.n
}

function isDescriptorFolder(path: string): boolean {
  return /^[^/]+\/Descriptor$/i.test(path)
}

/** Elements lie in folders named after their type. */
function typeOfFolder(path: string): string | undefined {
  return /(?:^|\/)(Ax[A-Z][^/]*)$/.exec(path)?.[1]
}

function nameOfFile(fileName: string): string {
  return fileName.slice(0, -'.xml'.length)
}
