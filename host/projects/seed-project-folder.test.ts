/*
 * Runs the seeding against real temporary folders to show that an existing file is kept and that
 * the AI part is optional.
 */
import { readdirSync, readFileSync } from 'node:fs'
import { join } from 'node:path'
import { tempFolder } from '@tarn-forge/testing/temp-folder'
import { expect, test } from 'vitest'
import { seedProjectFolder } from './seed-project-folder'

test('seeding adds only what is missing', async () => {
  const folder = tempFolder({ 'README.md': 'mine' })
  expect(await seedProjectFolder(folder, { name: 'Sales', model: 'M' })).toEqual({
    created: [join(folder, '.gitignore'), join(folder, '.tarnforge/ai/.gitignore')],
    skipped: [join(folder, 'README.md')],
  })
  expect(readFileSync(join(folder, 'README.md'), 'utf8')).toBe('mine')
  // The result above doesn't mention the two subfolders, because it lists files only.
  expect(readdirSync(join(folder, '.tarnforge/ai')).sort()).toEqual(['.gitignore', 'artifacts', 'sessions'])
})

test('the AI folder can be left out', async () => {
  const folder = tempFolder()
  await seedProjectFolder(folder, { name: 'Sales', model: 'M', seedAi: false })
  expect(readdirSync(folder).sort()).toEqual(['.gitignore', 'README.md'])
})
