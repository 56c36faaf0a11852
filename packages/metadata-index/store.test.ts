/*
 * Exercises the lifecycle of an index on real files in temporary folders: opening, reading beside
 * a writer, refusing, rebuilding and deleting. Most tests start from `storedIndex`, which leaves a
 * writer open; closing it moves the WAL into the main files, so a test does that before it copies,
 * damages or removes one. An index is a pair of files, `x.db` and `x.source.db`, and several
 * expectations depend on both.
 */
import { closeSync, copyFileSync, openSync, readdirSync, statSync, writeSync } from 'node:fs'
import { dirname, join } from 'node:path'
import { removePathSync } from '@tarn-forge/common/remove-path'
import { tempFolder } from '@tarn-forge/testing/temp-folder'
import Database from 'better-sqlite3'
import { expect, test } from 'vitest'
import { indexFolderTiered } from './indexing'
import { listElements } from './queries'
import { INDEX_SCHEMA_VERSION } from './schema'
import {
  openEmptyIndex,
  openIndex,
  openIndexForReading,
  readFingerprint,
  removeUnusedIndexes,
  writeFingerprint,
} from './store'

/**
 * The index holds one class and is incomplete, because indexing leaves `root` unset until
 * `writeFingerprint`. The caller must close `index`.
 */
async function storedIndex() {
  const root = tempFolder({ 'Fleet/Fleet/AxClass/Car.xml': '<AxClass><Name>Car</Name></AxClass>' })
  const path = join(tempFolder(), 'aot-index', 'x.db')
  const index = openIndex(path)
  await indexFolderTiered(index, root)
  return { root, path, index }
}

test('the fingerprint has a root only after it is written, and readers see it immediately', async () => {
  const { root, path, index } = await storedIndex()
  const reader = openIndexForReading(path)
  expect(readFingerprint(reader)).toEqual({
    schemaVersion: INDEX_SCHEMA_VERSION,
    root: null,
    startedRoot: root,
  })
  // The trailing slash checks that the root is resolved before it is stored.
  writeFingerprint(index, `${root}/`)
  expect(readFingerprint(reader).root).toBe(root)
  expect(listElements(reader)).toHaveLength(1)
  expect(() => reader.db.exec('DELETE FROM elements')).toThrow('readonly')
  reader.close()
  index.close()
})

test('an index is deleted if it is unused and its metadata folder is gone', async () => {
  const { root, path, index } = await storedIndex()
  writeFingerprint(index, root)
  index.close()
  // 100 days is beyond the 90 that an index may stay unused.
  const monthsLater = Date.now() + 100 * 24 * 60 * 60 * 1000
  const remaining = (now?: number) => {
    removeUnusedIndexes(dirname(path), now)
    return readdirSync(dirname(path)).filter((name) => name.endsWith('.db'))
  }
  // Two names remain because `x.source.db` ends in `.db` too. Here age alone isn't enough, and
  // below neither is a missing root: opening the index has just renewed its modification time.
  expect(remaining(monthsLater)).toHaveLength(2)
  removePathSync(root)
  expect(remaining()).toHaveLength(2)
  expect(remaining(monthsLater)).toEqual([])
})

test('opening for reading rejects missing, invalid and outdated files and creates nothing', () => {
  const folder = tempFolder({ 'text.db': 'no database, but long enough to have a header'.repeat(9) })
  const old = new Database(join(folder, 'old.db'))
  old.exec('CREATE TABLE elements (id); PRAGMA user_version = 99')
  old.close()
  // `old.db` has no file for source code, so this also checks that the version is compared before
  // that file is attached.
  expect(() => openIndexForReading(join(folder, 'old.db'))).toThrow('has schema 99')
  expect(() => openIndexForReading(join(folder, 'text.db'))).toThrow('not a database')
  expect(() => openIndexForReading(join(folder, 'none.db'))).toThrow('unable to open')
  expect(statSync(join(folder, 'none.db'), { throwIfNoEntry: false })).toBeUndefined()
})

test.each(['missing', 'from another index'])(
  'an index is refused if its file for source code is %s',
  async (state) => {
    const { path, index } = await storedIndex()
    index.close()
    const sourcePath = path.replace('.db', '.source.db')
    removePathSync(sourcePath)
    if (state !== 'missing') {
      const other = await storedIndex()
      other.index.close()
      copyFileSync(other.path.replace('.db', '.source.db'), sourcePath)
    }
    expect(() => openIndexForReading(path)).toThrow(/unable to open|does not belong/)
    // Opening for writing creates a missing source file, but its id is 0, which `createSchema`
    // never assigns. So both cases fail with the same message here, while a reader can't create
    // the file.
    expect(() => openIndex(path)).toThrow('does not belong')
    openEmptyIndex(path).close()
    openIndexForReading(path).close()
  },
)

/**
 * Passed as `remove`, this makes `openEmptyIndex` take its fallback on any system.
 */
const inUse = () => {
  throw new Error('EBUSY: resource busy or locked')
}

test.each([
  ['deleted', undefined, false],
  ['emptied in place while others have it open', inUse, false],
  ['emptied in place although it is damaged', inUse, true],
])('an index to be rebuilt is %s', async (_, remove, isDamaged) => {
  const { path, index } = await storedIndex()
  // A root is stored so that the null below proves that the old content is gone.
  writeFingerprint(index, '/old')
  index.close()
  const reader = openIndexForReading(path)
  if (isDamaged) damage(path)
  const emptied = openEmptyIndex(path, remove)
  expect(readFingerprint(emptied)).toEqual({
    schemaVersion: INDEX_SCHEMA_VERSION,
    root: null,
    startedRoot: null,
  })
  expect(listElements(emptied)).toEqual([])
  expect(emptied.db.pragma('integrity_check', { simple: true })).toBe('ok')
  // After a deletion the reader still holds the removed file, so only emptying in place is visible
  // to it.
  if (remove) expect(listElements(reader)).toEqual([])
  reader.close()
  emptied.close()
})

/** Overwrites all but the first page. */
function damage(path: string) {
  // 8192 is the page size set in `configure`. The first page has the file header, without which
  // SQLite wouldn't accept the file as a database at all.
  const file = openSync(path, 'r+')
  const from = 8192
  writeSync(file, Buffer.alloc(statSync(path).size - from, 'x'), 0, undefined, from)
  closeSync(file)
}
