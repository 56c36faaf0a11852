import { readContent, updateSource, writeContent } from './file-contents'
import type { Run } from './run'
import { METHODS_BY_NAME } from './schema'
import type { Steps } from './steps'
import { readMeta, writeMeta } from './store'
import type { Code, IndexedFolder } from './writer'

/** Tier 2: parses each file that tier 1 has only listed, and requests its source code to be indexed. */
export function* readStructures(run: Run, onFile: () => void): Steps {
  const next = run.index.db.prepare<[number], { id: number; name: string; folder_id: number }>(
    'SELECT id, name, folder_id FROM files WHERE id > ? AND NOT is_read ORDER BY id LIMIT 200',
  )
  const folderOf = run.index.db.prepare<[number], IndexedFolder>(
    'SELECT id, path, model FROM folders WHERE id = ?',
  )
  let folder: IndexedFolder | undefined
  let lastId = 0
  for (let files = next.all(lastId); files.length > 0; files = next.all(lastId)) {
    const { foreignChanges } = run
    for (const { id, name, folder_id } of files) {
      if (folder?.id !== folder_id) folder = folderOf.get(folder_id)!
      const file = { id, name, folder }
      const content = readContent(run, file)
      if (content) writeContent(run, file, content, false)
      onFile()
      lastId = id
      yield
      if (run.foreignChanges !== foreignChanges) {
        folder = undefined
        break
      }
    }
  }
  run.index.db.exec(METHODS_BY_NAME)
}

/** Tier 3: makes the names of all elements and parts searchable by any part. */
export function* addPartNames(run: Run): Steps {
  yield* collectNames(run, PART_NAMES)
  yield* collectNames(run, DOTTED_NAMES)
  yield* addNames(run)
  writeMeta(run.index, 'hasAllNames', 'true')
}

/**
 * Requests the source code of every file to be indexed whose version there differs from the one in `files`, and the
 * source code of removed files to be deleted. An earlier run ended before it was.
 */
export function* updateMissingSources(run: Run): Steps {
  const { db, sources } = run.index
  const removed = db.prepare<[], number>(
    'SELECT file_id FROM source_files WHERE file_id NOT IN (SELECT id FROM files)',
  )
  for (const id of removed.pluck().all()) if (!sources.isWaiting(id)) run.writer.removeFile(id)
  const missing = db.prepare<[number, number], { id: number; name: string; code: Code; path: string }>(
    `SELECT f.id, f.name, f.code, path FROM files f JOIN folders ON folders.id = folder_id
     LEFT JOIN source_files s ON s.file_id = f.id
     WHERE f.id BETWEEN ? AND ? AND code > 0 AND f.size IS NOT NULL
       AND (s.size IS NOT f.size OR s.modified IS NOT f.modified)`,
  )
  const last = db.prepare<[], number>('SELECT coalesce(max(id), 0) FROM files').pluck().get()!
  for (let first = 1; first <= last; first += FILES_PER_STEP) {
    for (const { id, name, code, path } of missing.all(first, first + FILES_PER_STEP - 1)) {
      if (!sources.isWaiting(id)) updateSource(run, { id, name, folder: { path } }, code)
    }
    yield
  }
}

const FILES_PER_STEP = 5000
const NAMES_PER_STEP = 2000
/** Each statement makes the full-text index write a segment of its own, so a step shouldn't be short. */
const TRIGRAM_NAMES_PER_STEP = 5000

/** The normalized names of all parts and elements. */
const PART_NAMES =
  "SELECT substr(term, 6) FROM property_vocabulary WHERE term > 'name=' || ? AND term < 'name>' ORDER BY term"
/** Normalizing turns the dot in an extension's name into "_", so these names are also stored as written. */
const DOTTED_NAMES =
  "SELECT DISTINCT name FROM elements WHERE name > ? AND name GLOB '*[^A-Za-z0-9_]*' ORDER BY name"

/** Inserts the distinct names in sorted order, which is much faster than inserting them file by file. */
function* collectNames({ index: { db } }: Run, source: string): Steps {
  const next = db.prepare<[string], string>(`${source} LIMIT ${NAMES_PER_STEP}`).pluck()
  const insert = db.prepare<[string]>('INSERT OR IGNORE INTO names (name) SELECT value FROM json_each(?)')
  for (let names = next.all(''); names.length > 0; names = next.all(names.at(-1)!)) {
    insert.run(JSON.stringify(names))
    yield
  }
}

/** Adds new names to the trigram index. */
export function* addNames({ index }: Run): Steps {
  const insert = index.db.prepare<[number, number]>(
    'INSERT INTO name_trigrams (rowid, name) SELECT id, name FROM names WHERE id > ? AND id <= ?',
  )
  const newest = index.db.prepare<[], number>('SELECT coalesce(max(id), 0) FROM names').pluck()
  for (;;) {
    const indexed = Number(readMeta(index, 'searchableNames') ?? 0)
    const last = Math.min(newest.get()!, indexed + TRIGRAM_NAMES_PER_STEP)
    if (last === indexed) return
    insert.run(indexed, last)
    writeMeta(index, 'searchableNames', String(last))
    yield
  }
}
