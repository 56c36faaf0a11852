import { messageOf } from '@tarn-forge/common/ipc-result'
import { isMissing } from '@tarn-forge/common/is-missing'
import type Database from 'better-sqlite3'
import { decodeUtf8, readElementBytes } from './element-file'
import { allSources, readElement } from './element-xml'
import { type SourceSlice, splitIntoSlices, WHOLE_FILE } from './source-slices'
import { FIRST_WORD_BOUND, tokenizeSource, wordsOf } from './source-tokens'
import type { Steps } from './steps'

/** A file whose source code is to be indexed in its present state. */
export interface SourceFile {
  id: number
  /** Absolute; null if the file is gone or has no source code. */
  path: string | null
  /** Whether some of its X++ isn't stored in CDATA sections, so that the file must be parsed. */
  isEscaped: boolean
}

export type SourceWriter = ReturnType<typeof createSourceWriter>

/** The first and the last row of a file in `source_slices`. */
type SliceRange = [first: number, last: number]

const NAMES_PER_STEP = 5000

/**
 * Writes the tables of the source code. The caller must wrap the calls in a transaction. Why a file can't be read is
 * added to `unreadable`.
 */
export function createSourceWriter(db: Database.Database, unreadable: string[]) {
  const selectSlices = db
    .prepare<[number], SliceRange>('SELECT first_slice, last_slice FROM source_files WHERE file_id = ?')
    .raw()
  const deleteFile = db.prepare('DELETE FROM source_files WHERE file_id = ?')
  const deleteSlices = db.prepare('DELETE FROM source_slices WHERE id BETWEEN ? AND ?')
  const deleteWords = db.prepare('DELETE FROM source_words WHERE rowid = ?')
  const newestSlice = db.prepare<[], number>('SELECT coalesce(max(id), 0) FROM source_slices').pluck()
  const insertFile = db.prepare('INSERT INTO source_files VALUES (?, ?, ?, ?, ?)')
  const insertSlice = db.prepare('INSERT INTO source_slices VALUES (?, ?, ?, ?, ?)')
  const insertWords = db.prepare('INSERT INTO source_words (rowid, source) VALUES (?, ?)')
  const newestName = db.prepare<[], number>('SELECT coalesce(max(id), 0) FROM source_names').pluck()
  const insertNames = db.prepare('INSERT OR IGNORE INTO source_names (name) SELECT value FROM json_each(?)')
  const insertTrigrams = db.prepare(
    'INSERT INTO source_name_trigrams (rowid, name) SELECT id, name FROM source_names WHERE id > ?',
  )

  return {
    /**
     * Replaces what is indexed of the files, until `shouldStop` returns true, and returns how many it was. With
     * `withNames`, it also adds their words to `source_names`.
     */
    write(files: SourceFile[], withNames: boolean, shouldStop?: () => boolean): number {
      const words = new Set<string>()
      const replaced: SliceRange[] = []
      let count = 0
      for (const file of files) {
        if (shouldStop?.()) break
        writeFile(file, withNames ? words : null, replaced)
        count++
      }
      // The full-text table writes a segment whenever a row precedes the last one, so rows are deleted together and in
      // order.
      for (const [first, last] of replaced.sort(([a], [b]) => a - b)) {
        for (let slice = first; slice <= last; slice++) deleteWords.run(slice)
        deleteSlices.run(first, last)
      }
      if (words.size > 0) addNames([...words])
      return count
    },

    /** Adds all words in sorted order, which is much faster than file by file. */
    *addAllNames(): Steps {
      const next = db
        .prepare<[string], string>(
          `SELECT term FROM source_vocabulary WHERE term > ? ORDER BY term LIMIT ${NAMES_PER_STEP}`,
        )
        .pluck()
      for (let words = next.all(FIRST_WORD_BOUND); words.length > 0; words = next.all(words.at(-1)!)) {
        addNames(words)
        yield
      }
    },
  }

  /** Adds the old slices of the file to `replaced`. */
  function writeFile({ id, path, isEscaped }: SourceFile, words: Set<string> | null, replaced: SliceRange[]) {
    const content = path === null ? null : readContent(path)
    if (content === 'unreadable') return
    const old = selectSlices.get(id)
    if (old) {
      replaced.push(old)
      deleteFile.run(id)
    }
    if (!content) return

    const { bytes, version } = content
    const first = newestSlice.get()! + 1
    let next = first
    const add = ({ start, end, line }: SourceSlice, source: Buffer) => {
      if (source.length === 0) return
      if (words) for (const word of wordsOf(source.toString())) words.add(word)
      insertSlice.run(next, id, start, end, line)
      insertWords.run(next++, tokenizeSource(source))
    }
    if (isEscaped) {
      const element = readElement(decodeUtf8(bytes))
      if (element) add(WHOLE_FILE, Buffer.from(allSources(element)))
    } else for (const slice of splitIntoSlices(bytes)) add(slice, slice.source)
    insertFile.run(id, version.size, version.modified, first, next - 1)
  }

  /** A file that can't be read keeps what is indexed of it. The next run tries it again. */
  function readContent(path: string) {
    try {
      return readElementBytes(path)
    } catch (error) {
      if (isMissing(error)) return null
      unreadable.push(messageOf(error))
      return 'unreadable'
    }
  }

  function addNames(names: string[]) {
    const newest = newestName.get()!
    insertNames.run(JSON.stringify(names))
    insertTrigrams.run(newest)
  }
}
