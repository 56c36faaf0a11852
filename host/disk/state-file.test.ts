/*
 * Tests the state file through real files, with a focus on when writes are refused. A read that
 * fails without a backup protects the file, and only a later successful read lifts that, so the
 * order of reads and writes matters in these cases.
 */
import { readdirSync, readFileSync, renameSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { setImmediate as nextTurn } from 'node:timers/promises'
import { tempFolder } from '@tarn-forge/testing/temp-folder'
import { expect, test } from 'vitest'
import { createStateFile } from './state-file'

test('writes take effect in order, and the folder is created', async () => {
  const file = createStateFile(join(tempFolder(), 'new', 'state.json'))
  expect(file.read()).toEqual({ kind: 'missing' })
  // The first text has 5 million characters, so without the queue the short second write could
  // finish first and then be overwritten.
  await Promise.all([file.write('large'.repeat(1_000_000)), file.write({ last: true })])
  expect(file.read()).toEqual({ kind: 'loaded', value: { last: true } })
})

test('a synchronous write supersedes running and queued writes', async () => {
  const folder = tempFolder()
  const file = createStateFile(join(folder, 'state.json'))
  const earlier = [file.write('running'), file.write('queued')]
  // Gives the first write a turn to start while the second still waits behind it.
  await nextTurn()
  file.writeSync('at quit')
  // Both earlier writes resolve although they saved nothing: the aborted signal stops each before
  // its rename, and `write` swallows the resulting error.
  await Promise.all(earlier)
  expect(file.read()).toEqual({ kind: 'loaded', value: 'at quit' })
  expect(readdirSync(folder)).toEqual(['state.json'])
})

test('a file that cannot be parsed is moved aside', () => {
  const folder = tempFolder({ 'state.json': '{"version":' })
  const content = createStateFile(join(folder, 'state.json')).read()
  const [backup = '', ...others] = readdirSync(folder)
  expect(backup).toMatch(/^state\.json\.corrupt-[\dTZ-]+\.bak$/)
  expect(others).toEqual([])
  expect(content).toMatchObject({ kind: 'damaged', backupPath: join(folder, backup) })
  expect(readFileSync(join(folder, backup), 'utf8')).toBe('{"version":')
})

test('a damaged file that cannot be moved aside is not overwritten until it is repaired', async () => {
  // The backup's name would exceed the length that file systems allow.
  const name = 'x'.repeat(240)
  // The backup's name would have 240 + 9 + 24 + 4 = 277 characters, and the usual maximum is 255,
  // so the rename and the copy both fail.
  const path = join(tempFolder({ [name]: 'damaged' }), name)
  const file = createStateFile(path)
  expect(file.read()).toMatchObject({ kind: 'damaged', backupPath: null })
  expect(() => file.writeSync(1)).toThrow('nothing was saved')
  await expect(file.write(1)).rejects.toThrow('nothing was saved')
  expect(readFileSync(path, 'utf8')).toBe('damaged')

  // The byte-order mark is stripped before parsing, so this counts as valid JSON.
  writeFileSync(path, '\uFEFF2')
  expect(file.read()).toEqual({ kind: 'loaded', value: 2 })
  await file.write(3)
  expect(readFileSync(path, 'utf8')).toBe('3')
})

test('a file that cannot be read stays in place, and is not overwritten until it could be read', () => {
  // A folder in the file's place makes the read fail with an error other than a missing file.
  const folder = tempFolder({ 'state.json/other.txt': '' })
  const path = join(folder, 'state.json')
  const file = createStateFile(path)
  expect(file.read()).toMatchObject({ kind: 'unreadable' })
  renameSync(path, join(folder, 'folder'))
  writeFileSync(path, '1')
  // A readable file on disk is not enough: the protection stays until `read` has succeeded.
  expect(() => file.writeSync(2)).toThrow('nothing was saved')
  expect(file.read()).toEqual({ kind: 'loaded', value: 1 })
  file.writeSync(2)
  expect(readFileSync(path, 'utf8')).toBe('2')
})
