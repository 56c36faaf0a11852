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
  yield* collectNames(run)
  yield* addNames(run)
  writeMeta(run.index, 'hasAllNames', 'true')
}

/** Tier 4: the words of the sources. They are cut out of the file, which needs no second parse. */
export function addSources(run: Run, onFile: () => void): Pieces {
  return eachFileOfTier(run, 3, onFile, (file) => {
    const content = readText(run, file)
    if (!content) return
    run.writer.addSourceWords(file.id, sourceSections(content.text))
    run.writer.setTier(file.id, 4)
  })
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
