/*
 * Runs the file dialog's path functions against real temporary folders, with no window or overlay.
 * Refusals and unreadable folders are expected as returned values, not as rejections, because the
 * dialog stays open and shows them. Expected folders of a starting location end with a separator;
 * those of an accepted choice don't.
 */
import { readdirSync } from 'node:fs'
import { homedir } from 'node:os'
import { join, sep } from 'node:path'
import { tempFolder } from '@tarn-forge/testing/temp-folder'
import { expect, test } from 'vitest'
import { checkChoice, createFolder, initialLocation, listTypedFolder } from './file-choice'

test('a dialog starts at its default path, or falls back to an existing folder', async () => {
  const folder = tempFolder({ 'models/Sales.xml': '' })
  const models = join(folder, 'models') + sep
  const start = async (...args: Parameters<typeof initialLocation>) => {
    const { folder, name } = await initialLocation(...args)
    return [folder, name]
  }
  expect(await start('open', models)).toEqual([models, ''])
  // "New.xml" doesn't exist, so its parent becomes the folder and the last part the proposed name.
  // The next case resolves the bare name against the last folder and gets the same result.
  expect(await start('save', join(models, 'New.xml'))).toEqual([models, 'New.xml'])
  expect(await start('save', 'New.xml', models)).toEqual([models, 'New.xml'])
  // Neither the path nor its parent exists, which leaves the last folder. A folder dialog proposes
  // no name, so "deeper" is dropped.
  expect(await start('folder', join(folder, 'gone', 'deeper'), models)).toEqual([models, ''])
  expect(await start('open', undefined)).toEqual([homedir() + sep, ''])
})

test('only existing paths can be opened, and overwriting needs confirmation', async () => {
  const folder = tempFolder({ 'Sales.xml': '', 'models/x': '' })
  const file = join(folder, 'Sales.xml')
  const accepted = { path: file, folder }
  const refused = (reason: string) => ({ reason, canReplace: false })

  expect(await checkChoice('open', file, false)).toEqual(accepted)
  // Quotes around a path are removed before it is checked.
  expect(await checkChoice('open', `"${file}"`, false)).toEqual(accepted)
  expect(await checkChoice('open', join(folder, 'models'), false)).toEqual(
    refused('This is a folder; choose a file.'),
  )
  expect(await checkChoice('open', `${file}.bak`, false)).toEqual(refused('There is no such file.'))
  expect(await checkChoice('folder', file, false)).toEqual(refused('There is no such folder.'))
  expect(await checkChoice('save', join(folder, 'no', 'x'), false)).toEqual(
    refused('There is no such folder.'),
  )
  expect(await checkChoice('save', join(folder, 'CON'), false)).toEqual(
    refused('"CON" is a reserved Windows device name'),
  )
  // The file exists, so only the confirmation is lacking. With `replace` set, the same path is
  // accepted in the next line.
  expect(await checkChoice('save', file, false)).toMatchObject({ canReplace: true })
  expect(await checkChoice('save', file, true)).toEqual(accepted)
})

const ignore = () => {}

test.runIf(process.platform === 'win32')('drives are listed as they respond', async () => {
  const parts: string[][] = []
  const { entries } = await listTypedFolder('', ({ entries }) => parts.push(entries.map(({ name }) => name)))
  const names = entries.map(({ name }) => name)
  expect(names).toContain('C:')
  // Each drive that responds adds one part holding the whole list so far: three drives give parts
  // of one, two and three names, and the last part equals the final list.
  expect(parts).toHaveLength(names.length)
  expect(parts.at(-1)).toEqual(names)
})

test('folders sort first and numbers numerically; an unreadable folder reports its error', async () => {
  const folder = tempFolder({ 'b10.xml': '', 'B9.xml': '', 'z/x': '' })
  const { entries } = await listTypedFolder(folder, ignore)
  // "z" comes first because it is a folder. Comparing character by character would put "b10.xml"
  // before "B9.xml", as 1 sorts before 9.
  expect(entries.map(({ name }) => name)).toEqual(['z', 'B9.xml', 'b10.xml'])
  expect((await listTypedFolder(join(folder, 'gone'), ignore)).problem).toBe('There is no such folder.')
})

test('a new folder is created directly in its parent, and only under a valid, unused name', async () => {
  const folder = tempFolder({ 'models/x': '' })
  const models = join(folder, 'models')
  expect(await createFolder(models, 'Fleet')).toEqual({ path: join(models, 'Fleet') })
  // "Fleet" was created just above and "x" is a file, so both names are taken. "../outside" and
  // "CON" fail the name check before anything is created.
  for (const name of ['Fleet', 'x', '', '../outside', 'CON']) {
    expect(await createFolder(models, name)).toHaveProperty('reason')
  }
  expect(await createFolder('', 'relative')).toHaveProperty('reason')
  expect(readdirSync(models).sort()).toEqual(['Fleet', 'x'])
  // "../outside" would have appeared here, beside "models".
  expect(readdirSync(folder)).toEqual(['models'])
})
