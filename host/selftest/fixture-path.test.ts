/*
 * Checks that the folder looks as before when the work at a fixture path throws, whether or not
 * the user had something there.
 */
import { mkdirSync, readdirSync, readFileSync, writeFileSync } from 'node:fs'
import { dirname, join } from 'node:path'
import { tempFolder } from '@tarn-forge/testing/temp-folder'
import { expect, onTestFinished, test, vi } from 'vitest'
import { withFixturePath } from './fixture-path'

// Columns: what the user has, the files at the start, the fixture path, and the file written
// during the check.
test.each([
  ['nothing', {}, 'a.xpp', 'a.xpp'],
  ["the user's file", { 'a.xpp': 'mine' }, 'a.xpp', 'a.xpp'],
  ["the user's folder", { 'Model/mine.xml': 'mine' }, 'Model', 'Model/generated.xml'],
])('a check that throws leaves %s at its fixture path', async (_, files, fixture, generated) => {
  const log = vi.spyOn(console, 'log').mockImplementation(() => {})
  onTestFinished(() => log.mockRestore())
  const root = tempFolder(files)
  const before = readdirSync(root, { recursive: true })

  const run = withFixturePath(join(root, fixture), async () => {
    mkdirSync(dirname(join(root, generated)), { recursive: true })
    // With "wx" the write fails if the file exists, so the second case gets past this line only
    // when the user's file has been moved out of the way.
    writeFileSync(join(root, generated), 'generated', { flag: 'wx' })
    throw new Error('the window closed')
  })

  await expect(run).rejects.toThrow('the window closed')
  expect(readdirSync(root, { recursive: true })).toEqual(before)
  for (const relPath of Object.keys(files)) expect(readFileSync(join(root, relPath), 'utf8')).toBe('mine')
})
