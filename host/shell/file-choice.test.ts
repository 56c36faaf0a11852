import { homedir } from 'node:os'
import { join, sep } from 'node:path'
import { expect, test } from 'vitest'
import { tempFolder } from '../testing/temp-folder'
import { checkChoice, firstPlace, listFolder } from './file-choice'

test('a dialog begins at its default path, or as near to it as there is something', async () => {
  const folder = tempFolder({ 'models/Sales.xml': '' })
  const models = join(folder, 'models') + sep
  const begin = async (...args: Parameters<typeof firstPlace>) => {
    const { folder, name } = await firstPlace(...args)
    return [folder, name]
  }
  expect(await begin('open', models)).toEqual([models, ''])
  expect(await begin('save', join(models, 'New.xml'))).toEqual([models, 'New.xml'])
  expect(await begin('save', 'New.xml', models)).toEqual([models, 'New.xml'])
  expect(await begin('folder', join(folder, 'gone', 'deeper'), models)).toEqual([models, ''])
  expect(await begin('open', undefined)).toEqual([homedir() + sep, ''])
})

test('only what is there can be opened, and nothing is replaced without a yes', async () => {
  const folder = tempFolder({ 'Sales.xml': '', 'models/x': '' })
  const file = join(folder, 'Sales.xml')
  const taken = { path: file, folder }
  const refused = (reason: string) => ({ reason, mayReplace: false })

  expect(await checkChoice('open', file, false)).toEqual(taken)
  expect(await checkChoice('open', `"${file}"`, false)).toEqual(taken)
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
  expect(await checkChoice('save', file, false)).toMatchObject({ mayReplace: true })
  expect(await checkChoice('save', file, true)).toEqual(taken)
})

test('folders come first, numbers in their order; an unreadable folder says why', async () => {
  const folder = tempFolder({ 'b10.xml': '', 'B9.xml': '', 'z/x': '' })
  const { entries } = await listFolder(folder)
  expect(entries.map(({ name }) => name)).toEqual(['z', 'B9.xml', 'b10.xml'])
  expect((await listFolder(join(folder, 'gone'))).problem).toContain('ENOENT')
})
