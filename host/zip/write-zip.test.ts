/*
 * Drives `writeZip` through its failure paths in temporary folders. Content that breaks off or
 * falls short of its declared size, and likewise an abort, must leave the folder as it was. An
 * output file that cannot be opened must surface its own error.
 */
import { readdirSync, readFileSync } from 'node:fs'
import { join } from 'node:path'
import { tempFolder } from '@tarn-forge/testing/temp-folder'
import { expect, test } from 'vitest'
import { writeZip } from './write-zip'

function* failingChunks() {
  yield Buffer.alloc(5)
  throw new Error('read failed')
}

test.each([
  ['read failed', failingChunks],
  ['unexpected number of bytes', () => [Buffer.alloc(5)]],
])('"%s" leaves the previous archive and nothing else', async (message, chunks) => {
  const folder = tempFolder({ 'a.zip': 'previous' })
  await expect(writeZip(join(folder, 'a.zip'), [{ name: 'x', size: 9, chunks }])).rejects.toThrow(message)
  expect(readdirSync(folder)).toEqual(['a.zip'])
  expect(readFileSync(join(folder, 'a.zip'), 'utf8')).toBe('previous')
})

test('a failure of the output file ends the write with its own error', async () => {
  // Two uncompressed entries of 32 MiB are far more than the streams buffer, so reading stalls
  // once the output has failed, and only the internal failure signal can end it.
  const entry = {
    name: 'x',
    size: 2 ** 25,
    compress: false,
    chunks: () => Array(32).fill(Buffer.alloc(2 ** 20)),
  }
  const path = join(tempFolder(), 'missing', 'a.zip')
  await expect(writeZip(path, [entry, entry])).rejects.toThrow(
    `ENOENT: no such file or directory, open '${path}'`,
  )
})

test('an abort ends the write in the middle of a file', async () => {
  const folder = tempFolder()
  const controller = new AbortController()
  async function* endlessChunks() {
    yield Buffer.alloc(5)
    controller.abort(new Error('stopped'))
    // Never settles, so the source cannot end the read itself; only the signal can.
    await new Promise(() => {})
  }
  const entries = [{ name: 'x', size: 9, chunks: endlessChunks }]
  await expect(writeZip(join(folder, 'a.zip'), entries, controller.signal)).rejects.toThrow('stopped')
  expect(readdirSync(folder)).toEqual([])
})
