/*
 * Brings the index in line with the disk by comparing the size and modification time of each file
 * with its row. `sweep` goes through descriptors first, then element folders, and collects the ids
 * that `sweepFolder` returns; a folder that was indexed before but isn't among them is a candidate
 * for removal. Control returns to the caller at each `yield`, where a request may change the
 * index. `run.foreignChanges` reveals this, and rows read earlier must then be looked up again.
 */
import { existsSync, type Stats, statSync } from 'node:fs'
import { messageOf } from '@tarn-forge/common/ipc-result'
import { indexAllTiers, nameOfFile, typeOfFolder } from './file-contents'
import { type MetadataFolder, openMetadataTree } from './metadata-tree'
import { isMicrosoftModel, listModels } from './models'
import type { ReindexStats } from './rows'
import type { KnownFile, Run } from './run'
import type { Steps } from './steps'
import { addNames, updateMissingSources } from './tiers'
import type { IndexedFolder } from './writer'

const MISMATCH_SAMPLES = 5

interface SweepOptions {
  /** Whether to read new files immediately. Otherwise only their paths are recorded, and tier 2 reads them. */
  readNew: boolean
  /**
   * Called once for each file found on disk, even if it is skipped, but not for removed files.
   */
  onFile?: () => void
  /** All packages unless given. */
  packages?: readonly string[]
}

/** Compares the folders on disk with the index, and brings the index up to date. */
export function* sweep(run: Run, options: SweepOptions): Steps<ReindexStats> {
  const { db } = run.index
  yield* updateMissingSources(run)
  const tree = openMetadataTree(run.root, options.packages)
  // Folders added from here on have higher ids and are exempt from the removal below, since a
  // request may add one that this sweep never lists. An empty table gives 0.
  const [{ id: newestFolder }] = db
    .prepare<[], { id: number }>('SELECT coalesce(max(id), 0) AS id FROM folders')
    .all() as [{ id: number }]
  const seen = new Set<number>()
  const stats: ReindexStats = {
    reindexed: 0,
    removed: [],
    skipped: 0,
    mismatchSamples: [],
    unreadable: run.unreadable,
  }

  for (const folder of tree.descriptors) {
    // Descriptors are read even if `readNew` is false, because the models listed below come from
    // them.
    seen.add(yield* sweepFolder(run, folder, { ...options, readNew: true }, stats))
  }
  run.writer.assignModels()
  // Index the user's own packages before Microsoft's.
  const ownPackages = new Set(
    listModels(run.index)
      .filter(({ name, publisher }) => !isMicrosoftModel(name, publisher))
      .map(({ descriptor_path }) => descriptor_path.split('/')[0]),
  )
  for (const folder of tree.elements((packageFolder) => ownPackages.has(packageFolder))) {
    seen.add(yield* sweepFolder(run, folder, options, stats))
  }

  for (const { path, error } of tree.unreadable) run.unreadable.push(`${path}: ${messageOf(error)}`)
  // A folder that couldn't be listed says nothing about its files, so it and everything below it
  // keep their rows. The slash keeps `Fleet/AxClass` from matching `Fleet/AxClassExtension`.
  const isUnreadable = (path: string) =>
    tree.unreadable.some((folder) => path === folder.path || path.startsWith(`${folder.path}/`))
  const folders = db
    .prepare<[number], IndexedFolder>('SELECT id, path, model FROM folders WHERE id <= ?')
    .all(newestFolder)
  for (const folder of folders) {
    // With `options.packages`, folders of other packages are never seen, so `covers` has to
    // exclude them from removal.
    if (seen.has(folder.id) || !tree.covers(folder.path) || isUnreadable(folder.path)) continue
    yield* removeFiles(run, folder, [...run.filesIn(folder).keys()], stats)
    // `removeFiles` spares files that exist again, and their folder must then stay.
    if (run.filesIn(folder).size === 0) run.writer.removeFolder(folder.id)
  }
  run.writer.assignModels()
  if (options.readNew) yield* addNames(run)
  return stats
}

function* sweepFolder(
  run: Run,
  { path, files }: MetadataFolder,
  { readNew, onFile }: SweepOptions,
  stats: ReindexStats,
): Steps<number> {
  const { writer } = run
  const type = typeOfFolder(path)
  // Taken before the rows are read, so that a change during the removals below is noticed too.
  let { foreignChanges } = run
  let folder = writer.folder(path)
  // Reading all rows at once is much faster than one by one, but they are only valid until something else changes
  // the index.
  let known: Map<string, KnownFile> | null = run.filesIn(folder)
  // Comparing counts avoids building a set when nothing is missing. With A, B and C known and A, C
  // and D on disk, 3 > 2, so B is looked for; with only A and C known, 2 > 2 is false.
  if (known.size > files.filter((name) => known?.has(name)).length) {
    const onDisk = new Set(files)
    const missing = [...known.keys()].filter((name) => !onDisk.has(name))
    yield* removeFiles(run, folder, missing, stats)
  }
  for (const name of files) {
    // The folder's row may have been removed and added again with another id. From here on, files
    // of this folder are looked up one by one.
    if (run.foreignChanges !== foreignChanges) {
      foreignChanges = run.foreignChanges
      folder = writer.folder(path)
      known = null
    }
    const file = known ? known.get(name) : run.findFile(folder, name)
    if (!file) {
      const id = writer.addFile(folder, name)
      // Without a type, no element can be derived from the path alone, so the file has to be read
      // now.
      if (!type || readNew) read(id, name)
      else {
        writer.addElement(id, folder, name, type, nameOfFile(name))
        stats.reindexed++
      }
    } else if (file.is_read) {
      // A file that is recorded but not yet read doesn't get here, and is neither compared nor
      // counted.
      const change = findChange(run, folder, file)
      if (change) {
        read(file.id, name)
        if (stats.mismatchSamples.length < MISMATCH_SAMPLES) stats.mismatchSamples.push(change)
      } else stats.skipped++
    }
    onFile?.()
    yield
  }
  return folder.id

  function read(id: number, name: string) {
    // A failure shows only as a new entry in `run.unreadable`, so a longer list means that the
    // file doesn't count as reindexed.
    const failed = run.unreadable.length
    indexAllTiers(run, { id, folder, name })
    if (run.unreadable.length === failed) stats.reindexed++
  }
}

/** Removes files that were missing when the disk was listed, unless a request may have indexed them since. */
function* removeFiles(run: Run, folder: IndexedFolder, names: string[], stats: ReindexStats): Steps {
  for (const name of names) {
    // Looked up by name each time, because the row may have changed or gone during a `yield`.
    const file = run.findFile(folder, name)
    if (!file) continue
    // The disk is checked again only if there were foreign changes, which saves a system call per
    // file otherwise.
    if (run.foreignChanges > 0 && existsSync(`${run.root}/${folder.path}/${name}`)) continue
    run.writer.removeFile(file.id)
    stats.removed.push(`${folder.path}/${name}`)
    yield
  }
}

/**
 * Describes the difference, or returns null if there is none or the file can't be examined. In the
 * latter case the error is recorded and the row stays as it is.
 */
function findChange(run: Run, folder: IndexedFolder, { name, size, modified }: KnownFile): string | null {
  const path = `${folder.path}/${name}`
  let now: Stats | undefined
  try {
    now = statSync(`${run.root}/${path}`, { throwIfNoEntry: false })
  } catch (error) {
    run.unreadable.push(messageOf(error))
    return null
  }
  if (!now) return `${path} is gone`
  // A size of null differs from any real size, so such a file counts as changed, for example "no
  // bytes before, 120 now".
  if (now.size !== size) return `${path}: ${size ?? 'no'} bytes before, ${now.size} now`
  // Any different time counts, also an earlier one, as when an old copy is restored.
  return now.mtimeMs === modified ? null : `${path}: written ${now.mtime.toISOString()}`
}
