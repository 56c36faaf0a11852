import { symlinkSync } from 'node:fs'
import { join, posix, win32 } from 'node:path'
import { expect, test } from 'vitest'
import { tempFolder } from '../testing/temp-folder'
import { leadsInside, relativeInside, resolveInside } from './inside'

test.each([
  ['C:\\AOT\\', 'C:\\AOT\\Pkg\\Foo.xml', 'Pkg\\Foo.xml'],
  ['C:/AOT', 'c:\\aot\\Pkg\\Foo.xml', 'Pkg\\Foo.xml'],
  ['C:\\AOT', 'C:\\AOT', ''],
  ['C:\\AOT', 'C:\\AOT2\\Foo.xml', null],
  ['C:\\AOT', 'D:\\AOT\\Foo.xml', null],
])('in Windows, seen from %s, %s is %j', (root, path, way) =>
  expect(relativeInside(root, path, win32)).toBe(way),
)

test.each([
  ['/aot', '/aot/..hidden/x', '..hidden/x'],
  ['/aot', '/aot/../etc', null],
  ['/', '/etc', 'etc'],
])('seen from %s, %s is %j', (root, path, way) => expect(relativeInside(root, path, posix)).toBe(way))

test('a path may take steps back as long as it stays inside', () => {
  expect(resolveInside('/aot', 'a/../b', posix)).toBe('/aot/b')
  expect(() => resolveInside('/aot', '..', posix)).toThrow('path escapes the workspace root: ..')
  expect(() => resolveInside('/aot', '/etc/passwd', posix)).toThrow('path escapes the workspace root: /etc/')
})

test('a link is where it leads', async () => {
  const folder = tempFolder({ 'root/a/x': '', 'secret/y': '' })
  const root = join(folder, 'root')
  symlinkSync('a', join(root, 'inner'))
  symlinkSync('../secret', join(root, 'outer'))
  const answers = await Promise.all(
    ['', 'a/x', 'inner/x', 'a/new/er', 'outer', 'outer/y', 'outer/new'].map((path) =>
      leadsInside(root, join(root, path)),
    ),
  )
  expect(answers).toEqual([true, true, true, true, false, false, false])
})
