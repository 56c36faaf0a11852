/*
 * Runs `createFiles` on real temporary folders and compares complete listings, so that leftover
 * folders are noticed as well as files. The cases cover refusals before anything is written, the
 * rollback after a late failure, and two calls that compete for the same names.
 */
import { readdirSync, readFileSync } from 'node:fs'
import { join } from 'node:path'
import { tempFolder } from '@tarn-forge/testing/temp-folder'
import { expect, test } from 'vitest'
import { createFiles } from './create-files'

const filesIn = (root: string, names: string[], content = 'new') =>
  names.map((name) => ({ path: join(root, name), content }))
const listAll = (root: string) => readdirSync(root, { recursive: true }).sort()

test.each([
  ['exists', 'AxClass/Old.xml'],
  ['exists in another letter case', 'AxClass/OLD.xml'],
  ['is listed twice', 'AxTable/Car.xml'],
])('nothing is created when a file %s', async (_what, name) => {
  // The tested name comes second, after one that is free, so a check made file by file would leave
  // `AxTable/Car.xml` behind. In the last case it repeats that first name.
  const root = tempFolder({ 'AxClass/Old.xml': 'old' })
  const before = listAll(root)
  await expect(createFiles(filesIn(root, ['AxTable/Car.xml', name]))).rejects.toMatchObject({
    code: 'EEXIST',
  })
  expect(listAll(root)).toEqual(before)
  expect(readFileSync(join(root, 'AxClass/Old.xml'), 'utf8')).toBe('old')
})

test('nothing is created when Windows reserves the name of a file', async () => {
  const root = tempFolder()
  await expect(createFiles(filesIn(root, ['AxClass/Car.xml', 'AxClass/Aux.xml']))).rejects.toThrow('reserved')
  expect(listAll(root)).toEqual([])
})

test('a failure removes the files and folders that were created, and only those', async () => {
  const root = tempFolder({ 'Fleet/Old.xml': '' })
  const before = listAll(root)
  // `Fleet` exists beforehand and must stay. The call creates `Fleet/x` and `Fleet/x/y`, which can
  // only be removed from the inside out, once their files are gone.
  const files = filesIn(root, ['Fleet/a.xml', 'Fleet/x/y/b.xml', 'Fleet/x/c.xml'])
  const failingStep = () => Promise.reject(new Error('the menu is read-only'))
  await expect(createFiles(files, failingStep)).rejects.toThrow('the menu is read-only')
  expect(listAll(root)).toEqual(before)
})

test('of two overlapping calls, one creates the files and the other leaves them alone', async () => {
  const root = tempFolder()
  const names = ['x/a.xml', 'x/y/b.xml']
  // Each call writes its own index as the content, so the index of the fulfilled result is also
  // the text that both files must hold. A mix would mean that the losing call had replaced or
  // removed a file of the winner.
  const results = await Promise.allSettled(['0', '1'].map((text) => createFiles(filesIn(root, names, text))))
  expect(results.map(({ status }) => status).sort()).toEqual(['fulfilled', 'rejected'])
  const winner = String(results.findIndex(({ status }) => status === 'fulfilled'))
  expect(names.map((name) => readFileSync(join(root, name), 'utf8'))).toEqual([winner, winner])
})
