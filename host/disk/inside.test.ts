/*
 * Checks containment of paths in two ways. The first tests compare spellings only and pass in the
 * path rules, so Windows and POSIX cases run on either platform. The others build real links in
 * temporary folders, because there the answer depends on where a link leads. Their links are
 * junctions, a type that matters only on Windows, where it needs no special rights.
 */
import { symlinkSync } from 'node:fs'
import { join, posix, win32 } from 'node:path'
import { tempFolder } from '@tarn-forge/testing/temp-folder'
import { expect, test } from 'vitest'
import {
  isRealPathInside,
  leadsOutside,
  relativeInside,
  relativeToMetadataRoot,
  resolveInside,
} from './inside'

// AOT2 shares the first letters with the root but is a sibling: the relative path starts with
// "..\". Between drives there is no relative path, so an absolute one comes back and counts as
// outside.
test.each([
  ['C:\\AOT\\', 'C:\\AOT\\Pkg\\Foo.xml', 'Pkg\\Foo.xml'],
  ['C:/AOT', 'c:\\aot\\Pkg\\Foo.xml', 'Pkg\\Foo.xml'],
  ['C:\\AOT', 'C:\\AOT', ''],
  ['C:\\AOT', 'C:\\AOT2\\Foo.xml', null],
  ['C:\\AOT', 'D:\\AOT\\Foo.xml', null],
])('on Windows, relative to %s, %s is %j', (root, path, relative) =>
  expect(relativeInside(root, path, win32)).toBe(relative),
)

// "..hidden" is an ordinary name; only ".." as a whole segment leads out.
test.each([
  ['/aot', '/aot/..hidden/x', '..hidden/x'],
  ['/aot', '/aot/../etc', null],
  ['/', '/etc', 'etc'],
])('relative to %s, %s is %j', (root, path, relative) =>
  expect(relativeInside(root, path, posix)).toBe(relative),
)

test('".." is allowed as long as the path stays inside the root', () => {
  expect(resolveInside('/aot', 'a/../b', posix)).toBe('/aot/b')
  expect(() => resolveInside('/aot', '..', posix)).toThrow('path escapes the workspace root: ..')
  // An absolute path replaces the root when it is resolved, so it must be caught as well.
  expect(() => resolveInside('/aot', '/etc/passwd', posix)).toThrow('path escapes the workspace root: /etc/')
})

test('links are resolved before the containment check', async () => {
  const folder = tempFolder({ 'root/a/x': '', 'secret/y': '' })
  const root = join(folder, 'root')
  symlinkSync(join(root, 'a'), join(root, 'inner'), 'junction')
  symlinkSync(join(folder, 'secret'), join(root, 'outer'), 'junction')
  symlinkSync(join(folder, 'deleted'), join(root, 'broken'), 'junction')
  // Paths that don't exist yet are judged by their nearest existing folder, and "broken" by the
  // place its missing target would have.
  const results = await Promise.all(
    ['', 'a/x', 'inner/x', 'a/new/er', 'outer', 'outer/y', 'outer/new', 'broken', 'broken/new'].map((path) =>
      isRealPathInside(root, join(root, path)),
    ),
  )
  expect(results).toEqual([true, true, true, true, false, false, false, false, false])
})

test('a package or model that is linked into the metadata root counts as inside it, a deeper link does not', async () => {
  const folder = tempFolder({
    'AOT/Own/x': '',
    'repository/Fleet/Car.xml': '',
    'models/Bus/AxClass/x': '',
    'other/x': '',
  })
  const root = join(folder, 'AOT')
  symlinkSync(join(folder, 'models', 'Bus'), join(root, 'Own', 'Bus'), 'junction')
  // Created through the link Bus, so it really lies in models/Bus, one level deeper than links are
  // searched.
  symlinkSync(join(folder, 'other'), join(root, 'Own', 'Bus', 'AxMap'), 'junction')
  symlinkSync(join(folder, 'nowhere'), join(root, 'Broken'), 'junction')
  symlinkSync(join(folder, 'repository', 'Fleet'), join(root, 'Linked'), 'junction')
  const relativePaths = await Promise.all(
    [
      'AOT/Own/x',
      'repository/Fleet/Car.xml',
      'repository/Fleet/new/Bus.xml',
      'models/Bus/AxClass/x',
      'repository',
      'other/x',
    ].map((path) => relativeToMetadataRoot(root, join(folder, path))),
  )
  // "repository" is null because it lies above the linked Fleet, not in it.
  expect(relativePaths).toEqual([
    join('Own', 'x'),
    join('Linked', 'Car.xml'),
    join('Linked', 'new', 'Bus.xml'),
    join('Own', 'Bus', 'AxClass', 'x'),
    null,
    null,
  ])
})

test.each([
  ['state/a.json', false],
  ['state/new/a.json', false],
  ['state/inner', false],
  ['state/outer', true],
  ['state/outer/a.json', true],
  ['state/dangling', true],
  ['linked/a.json', true],
  ['missing/a.json', false],
])('whether %s leads out of its top folder: %s', (path, expected) => {
  const folder = tempFolder({ 'root/state/a.json': '', 'secret/a.json': '' })
  // The root is itself a link, which must not count: only links from the top folder downwards can
  // lead out.
  const root = join(folder, 'through-link')
  symlinkSync(join(folder, 'root'), root, 'junction')
  symlinkSync(join(folder, 'root/state'), join(root, 'state/inner'), 'junction')
  symlinkSync(join(folder, 'secret'), join(root, 'state/outer'), 'junction')
  symlinkSync(join(folder, 'gone'), join(root, 'state/dangling'), 'junction')
  symlinkSync(join(folder, 'secret'), join(root, 'linked'), 'junction')
  // The first segment is the top folder, so "linked" is tested as a link in the place of that
  // folder itself. "state/inner" leads back to "state", which still counts as inside.
  expect(leadsOutside(join(root, path.split('/')[0]!), join(root, path))).toBe(expected)
})
