/*
 * Checks that `findDocumentPath` gives a file the same path through the metadata root, the
 * repository or another link. Here `store` is the metadata root, and its package `Linked` leads
 * into the repository.
 */
import { symlinkSync } from 'node:fs'
import { join } from 'node:path'
import { tempFolder } from '@tarn-forge/testing/temp-folder'
import { expect, test } from 'vitest'
import { findDocumentPath } from './document-path'

const isWindows = process.platform === 'win32'

test('a file of a linked package has one path, however it is reached', async () => {
  const folder = tempFolder({
    'store/Own/a.xml': '',
    'repository/Metadata/Fleet/AxClass/Car.xml': '',
    'repository/notes.txt': '',
  })
  const store = join(folder, 'store')
  symlinkSync(join(folder, 'repository/Metadata/Fleet'), join(store, 'Linked'), 'junction')
  symlinkSync(join(folder, 'repository'), join(folder, 'shortcut'), 'junction')
  const car = join(store, 'Linked', 'AxClass', 'Car.xml')
  const notes = join(folder, 'repository', 'notes.txt')
  const find = (path: string, ...openPaths: string[]) =>
    findDocumentPath(store, join(folder, path), openPaths)

  for (const path of ['store/Linked', 'repository/Metadata/Fleet', 'shortcut/Metadata/Fleet'])
    expect(await find(`${path}/AxClass/Car.xml`)).toBe(car)
  // `New.xml` doesn't exist; its path is still mapped into the linked package.
  expect(await find('repository/Metadata/Fleet/AxClass/New.xml')).toBe(join(store, 'Linked/AxClass/New.xml'))
  expect(await find('repository/notes.txt')).toBe(notes)
  // `notes.txt` belongs to no package, so the shortcut is matched through the open paths; `car` is
  // skipped because its file name differs.
  expect(await find('shortcut/notes.txt', car, notes)).toBe(notes)
  if (isWindows) expect(await find('STORE/LINKED/axclass/car.XML')).toBe(car)
})
