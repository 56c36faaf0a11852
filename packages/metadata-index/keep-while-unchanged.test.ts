/*
 * Checks the cache with two connections to one database file, numbering the reads so that a reused
 * value can be told from a new one.
 */
import { join } from 'node:path'
import { tempFolder } from '@tarn-forge/testing/temp-folder'
import { expect, onTestFinished, test } from 'vitest'
import { keepEachWhileUnchanged } from './keep-while-unchanged'
import { openIndex, openIndexForReading } from './store'

test('what was read from an index is kept until another connection changes one of its files', async () => {
  const path = join(tempFolder(), 'x.db')
  const writer = openIndex(path)
  const reader = openIndexForReading(path)
  onTestFinished(() => {
    reader.close()
    writer.close()
  })
  let reads = 0
  const read = keepEachWhileUnchanged(2, (_index, key) => `${key}${++reads}`)
  // The index version is checked once per task, so without this pause a change could go unnoticed.
  const inNextTask = async (key: string) => {
    await Promise.resolve()
    return read(reader, key)
  }
  expect([await inNextTask('a'), await inNextTask('b'), await inNextTask('a')]).toEqual(['a1', 'b2', 'a1'])
  writer.db.exec("INSERT INTO names (name) VALUES ('Car')")
  expect(await inNextTask('a')).toBe('a3')
  writer.db.exec("INSERT INTO sources.source_names (name) VALUES ('park')")
  expect(await inNextTask('a')).toBe('a4')
  await inNextTask('b')
  // Reads 5 and 6 fill both places and drop "a", which is therefore read a seventh time.
  await inNextTask('c')
  expect(await inNextTask('a')).toBe('a7')
})
