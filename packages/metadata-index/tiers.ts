import { sourceSections } from './element-file'
import { readText, writeContent } from './file-contents'
import type { FileInFolder, Pieces, Run } from './run'
import { readMeta, writeMeta } from './store'
import type { IndexedFolder } from './writer'

/** Tier 2: parses each file of which only the name is known. */
export function readStructures(run: Run, onFile: () => void): Pieces {
  return eachFileOfTier(run, 1, onFile, (file) => {
    const content = readText(run, file)
    if (content) writeContent(run, file, content, false)
  })
}

/** Tier 3: makes the properties of those parses searchable, and the names of the parts. */
export function* addProperties(run: Run, onFile: () => void): Pieces {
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

/** Tier 4: the words of the sources. They are cut out of the file, which needs no second parse. */
export function* addSources(run: Run, onFile: () => void): Pieces {
  yield* eachFileOfTier(run, 3, onFile, (file) => {
    const content = readText(run, file)
    if (!content) return
    run.writer.addSourceWords(file.id, sourceSections(content.text))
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

/** The names of all parts and elements, as the words of the properties have them. */
const PART_NAMES =
  "SELECT substr(term, 6) FROM property_vocabulary WHERE term > 'name=' || ? AND term < 'name>' ORDER BY term"
/** In those words, the dot of an extension's name has become "_". */
const DOTTED_NAMES =
  "SELECT DISTINCT name FROM elements WHERE name > ? AND name GLOB '*[^A-Za-z0-9_]*' ORDER BY name"
const SOURCE_WORDS = 'SELECT term FROM source_vocabulary WHERE term > ? ORDER BY term'

/** Each name once and in order, which costs far less than adding those of one file after the other. */
function* collectNames({ index, writer }: Run, source: string, isPart: 0 | 1): Pieces {
  const next = index.db.prepare<[string], string>(`${source} LIMIT 500`).pluck()
  for (let names = next.all(''); names.length > 0; names = next.all(names.at(-1)!)) {
    for (const name of names) writer.addName(name, isPart)
    yield
  }
}

/** Makes new names searchable by their pieces. */
export function* addNames({ index }: Run): Pieces {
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
