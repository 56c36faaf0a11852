/*
 * Packs small archives, damages some of them on purpose and checks what extractZip writes, counts
 * or rejects.
 */
import { randomBytes } from 'node:crypto'
import { readdirSync, readFileSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { tempFolder } from '@tarn-forge/testing/temp-folder'
import { expect, test } from 'vitest'
import { tampered, zipArchive } from '../testing/zip-archive'
import { extractZip } from './extract-zip'

function extract(archive: Buffer) {
  const base = tempFolder()
  writeFileSync(join(base, 'a.zip'), archive)
  const out = join(base, 'out')
  return { base, out, done: extractZip(join(base, 'a.zip'), out) }
}

/**
 * Makes 800,000 characters, more than three of the reader's 256 KiB blocks. Being random, the text
 * stays larger than one block even when compressed.
 */
const large = randomBytes(400_000).toString('hex')

test.each([{}, { compress: false }, { forceZip64Format: true }])('unpacks with %j', async (options) => {
  const many = Object.fromEntries(
    Array.from({ length: 50 }, (_, index) => [`many/${index}`, `file ${index}`]),
  )
  const files = { 'a/größe.xml': 'small', 'a/b/large': large, empty: '', ...many }
  const { out, done } = extract(await zipArchive(files, options))
  // Three named files plus the 50 small ones.
  expect(await done).toBe(53)
  const unpacked = Object.keys(files).map((name) => [name, readFileSync(join(out, name), 'utf8')])
  expect(Object.fromEntries(unpacked)).toEqual(files)
})

test('a backslash separates folders, and the later of two entries with one name wins', async () => {
  const archive = await zipArchive({ 'dir/one': 'the longer first', 'dir/two': 'second' })
  // Both names have seven characters, so the archive's length fields stay valid. The first content
  // is the longer one, so remains of it would show if the file weren't replaced completely.
  const { out, done } = extract(tampered(archive, 'dir/two', 'dir\\one'))
  await done
  expect(readFileSync(join(out, 'dir/one'), 'utf8')).toBe('second')
})

test.each(['../evil.txt', '..\\evil.txt', 'a/../../evil', 'C:\\evil.txt', '/evil.txt'])(
  'refuses the entry %s',
  async (name) => {
    // The forbidden name is patched in afterwards over a placeholder of equal length, which keeps
    // the archive's structure intact.
    const placeholder = 'x'.repeat(name.length)
    const { base, done } = extract(tampered(await zipArchive({ [placeholder]: '' }), placeholder, name))
    await expect(done).rejects.toThrow(`archive entry leaves the target folder: ${name.replace('\\', '/')}`)
    // The target folder may exist, but nothing may be in it or beside it.
    expect(readdirSync(base, { recursive: true }).sort()).toEqual(['a.zip', 'out'])
  },
)

test('links are not created', async () => {
  // The mode's file type bits mark the entry as a symbolic link. It is counted although nothing is
  // created.
  const { out, done } = extract(await zipArchive({ link: '/etc' }, { mode: 0o120777 }))
  expect(await done).toBe(1)
  expect(readdirSync(out)).toEqual([])
})

/**
 * Without compression the content can be found and changed in the archive, while the recorded
 * checksum still belongs to the old text.
 */
const stored = async (content: string) =>
  tampered(await zipArchive({ file: `intact${content}` }, { compress: false }), 'intact', 'broken')

// A local header has 30 bytes, followed by the 5 of the name 'large', so the fill begins at the
// compressed data. Cutting off 30 bytes destroys the end record, which has 22. In the last row 'a'
// would have to be a folder and a file at once.
test.each<[string, () => Promise<Buffer>, RegExp]>([
  ['a changed small entry', () => stored(''), /entry file: CRC-32 mismatch/],
  ['a changed large entry', () => stored(large), /entry file: CRC-32 mismatch/],
  [
    'damaged compressed data',
    async () => (await zipArchive({ large })).fill(255, 30 + 5, 999),
    /entry large/,
  ],
  ['a truncated end', async () => (await zipArchive({ large })).subarray(0, -30), /central directory/i],
  ['a file that cannot be written', () => zipArchive({ 'a/b': '', a: '' }), /EISDIR|EPERM/],
])('fails on %s', async (_name, archive, message) => {
  await expect(extract(await archive()).done).rejects.toThrow(message)
})
