import { readContent, writeContent, writeSlices } from './file-contents'
import type { FileInFolder, Run, Steps } from './run'
import { METHODS_BY_NAME } from './schema'
import { FIRST_WORD_BOUND } from './source-tokens'
import { readMeta, writeMeta } from './store'
import { type IndexedFolder, MERGE_NAMES } from './writer'

/** Tier 2: parses each file that tier 1 has only listed. */
export function* readStructures(run: Run, onFile: () => void): Steps {
  yield* eachFileOfTier(run, 1, onFile, (file) => {
    const content = readContent(run, file)
    if (content) writeContent(run, file, content, false)
  })
  run.index.db.exec(METHODS_BY_NAME)
}

/** Tier 3: makes the properties and part names that tier 2 has parsed searchable. */
export function* addProperties(run: Run, onFile: () => void): Steps {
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
  yield* collectNames(run, PART_NAMES, 1)
  yield* collectNames(run, DOTTED_NAMES, 1)
  yield* addNames(run)
  writeMeta(run.index, 'hasAllNames', 'true')
}

/** Tier 4: indexes the source code. It is sliced out of the file's CDATA sections, which avoids a second parse. */
export function* addSources(run: Run, onFile: () => void): Steps {
  yield* eachFileOfTier(run, 3, onFile, (file) => {
    const content = readContent(run, file)
    if (!content) return
    writeSlices(run, file.id, content.bytes)
    run.writer.setTier(file.id, 4)
  })
  yield* collectNames(run, SOURCE_WORDS, 0)
  yield* addNames(run)
}

function* eachFileOfTier(
  run: Run,
  tier: number,
  onFile: () => void,
  work: (file: FileInFolder) => void,
): Steps {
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
    const { foreignChanges } = run
    for (const { id, name, folder_id } of files) {
      if (folder?.id !== folder_id) folder = folderOf.get(folder_id)!
      work({ id, name, folder })
      onFile()
      lastId = id
      yield
      if (run.foreignChanges !== foreignChanges) {
        folder = undefined
        break
      }
    }
  }
}

const NAMES_PER_STEP = 2000
/** Each statement makes the full-text index write a segment of its own, so a step shouldn't be short. */
const TRIGRAM_NAMES_PER_STEP = 5000

/** The normalized names of all parts and elements. */
const PART_NAMES =
  "SELECT substr(term, 6) FROM property_vocabulary WHERE term > 'name=' || ? AND term < 'name>' ORDER BY term"
/** Normalizing turns the dot in an extension's name into "_", so these names are also stored as written. */
const DOTTED_NAMES =
  "SELECT DISTINCT name FROM elements WHERE name > ? AND name GLOB '*[^A-Za-z0-9_]*' ORDER BY name"
/** Includes a few symbols, which no search looks up. */
const SOURCE_WORDS = `SELECT term FROM source_vocabulary WHERE term > max(?, '${FIRST_WORD_BOUND}') ORDER BY term`

/** Inserts the distinct names in sorted order, which is much faster than inserting them file by file. */
function* collectNames({ index: { db } }: Run, source: string, isPart: 0 | 1): Steps {
  const next = db.prepare<[string], string>(`${source} LIMIT ${NAMES_PER_STEP}`).pluck()
  const insert = db.prepare<[string]>(
    `INSERT INTO names (name, is_part) SELECT value, ${isPart} FROM json_each(?) WHERE true ${MERGE_NAMES}`,
  )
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
