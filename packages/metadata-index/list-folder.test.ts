import { type Dirent, symlinkSync } from 'node:fs'
import { join } from 'node:path'
import { tempFolder } from '@tarn-forge/testing/temp-folder'
import { expect, test, vi } from 'vitest'
import { indexFolderTiered } from './indexing'
import { type FolderEntry, listablePath, listFolder, listFolderSync } from './list-folder'
import { openIndex } from './store'

/** What Node returns on Windows for everything that OneDrive manages. */
const asReparsePoint = (entry: Dirent) =>
  Object.assign(entry, { isDirectory: () => false, isFile: () => false, isSymbolicLink: () => true })

vi.mock('node:fs', async (original) => {
  const fs = await original<typeof import('node:fs')>()
  const readdirSync = (path: string, options?: object) =>
    options ? fs.readdirSync(path, { withFileTypes: true }).map(asReparsePoint) : fs.readdirSync(path)
  return { ...fs, readdirSync }
})
vi.mock('node:fs/promises', async (original) => {
  const fs = await original<typeof import('node:fs/promises')>()
  const readdir = async (path: string) =>
    (await fs.readdir(path, { withFileTypes: true })).map(asReparsePoint)
  return { ...fs, readdir }
})

const kindOf = (entry: FolderEntry) =>
  entry.isDirectory() ? 'folder' : entry.isFile() ? 'file' : entry.isSymbolicLink() ? 'link' : 'none'

test('only entries with a target are links, whatever readdir reports', async () => {
  const folder = tempFolder({ 'folder/a.txt': '', 'file.txt': '' })
  symlinkSync(join(folder, 'folder'), join(folder, 'link'), 'junction')
  symlinkSync(join(folder, 'gone'), join(folder, 'broken link'), 'junction')
  const kinds = { folder: 'folder', 'file.txt': 'file', link: 'link', 'broken link': 'link' }
  const kindsOf = (entries: FolderEntry[]) =>
    Object.fromEntries(entries.map((entry) => [entry.name, kindOf(entry)]))

  expect(kindsOf(await listFolder(folder))).toEqual(kinds)
  expect(kindsOf(listFolderSync(folder))).toEqual(kinds)
})

test.each([
  ['P:\\', 'P:\\.'],
  ['p:/', 'p:/.'],
  ['P:\\Packages', 'P:\\Packages'],
  ['/', '/'],
])('%s is listed as %s', (folder, path) => expect(listablePath(folder)).toBe(path))

test('a metadata root in OneDrive is indexed', async () => {
  const root = tempFolder({
    'Fleet/Descriptor/Fleet.xml': '<AxModelInfo><Name>Fleet</Name></AxModelInfo>',
    'Fleet/Fleet/AxEnum/Color.xml': '<AxEnum><Name>Color</Name></AxEnum>',
  })
  expect(await indexFolderTiered(openIndex(), root)).toMatchObject({ totalFiles: 2, unreadable: [] })
})
