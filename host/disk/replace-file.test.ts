import { execFileSync } from 'node:child_process'
import { chmodSync, linkSync, readdirSync, readFileSync, readlinkSync, statSync, symlinkSync } from 'node:fs'
import { join } from 'node:path'
import { expect, onTestFinished, test } from 'vitest'
import { tempFolder } from '../testing/temp-folder'
import { replaceFileSync } from './replace-file'

// Windows has no modes, and lets only some users link files.
test.skipIf(process.platform === 'win32')(
  'the new text takes the place of the old one, in the file that a link names',
  () => {
    const folder = tempFolder({ 'run.sh': 'old' })
    chmodSync(join(folder, 'run.sh'), 0o775)
    symlinkSync('run.sh', join(folder, 'link'))
    replaceFileSync(join(folder, 'link'), 'new')
    replaceFileSync(join(folder, 'made.txt'), 'é')

    expect(readdirSync(folder).sort()).toEqual(['link', 'made.txt', 'run.sh'])
    expect(readlinkSync(join(folder, 'link'))).toBe('run.sh')
    expect(readFileSync(join(folder, 'run.sh'), 'utf8')).toBe('new')
    expect(statSync(join(folder, 'run.sh')).mode & 0o777).toBe(0o775)
    expect(readFileSync(join(folder, 'made.txt'), 'utf8')).toBe('é')
  },
)

test('what can’t be written says why and stays', () => {
  const folder = tempFolder({ 'Foo.xml': 'old' })
  chmodSync(join(folder, 'Foo.xml'), 0o444)
  expect(() => replaceFileSync(join(folder, 'Foo.xml'), 'new')).toThrow('Foo.xml is read-only')
  expect(() => replaceFileSync(folder, 'new')).toThrow('is not a file')
  const lost = join(folder, 'gone', 'Foo.xml')
  expect(() => replaceFileSync(lost, 'new')).toThrow(`no such file or directory, open '${lost}'`)
  expect(readFileSync(join(folder, 'Foo.xml'), 'utf8')).toBe('old')
  expect(readdirSync(folder)).toEqual(['Foo.xml'])
})

// A limit on the size of files behaves as a disk that fills up in the middle of a write.
test.runIf(process.platform === 'linux')(
  'a full disk leaves the old text, also where it is written in place',
  () => {
    const old = 'old '.repeat(1000)
    const folder = tempFolder({ 'Foo.xml': old, 'Linked.xml': old })
    linkSync(join(folder, 'Linked.xml'), join(folder, 'Other name.xml'))
    replaceFileSync(join(folder, 'Linked.xml'), `${old}!`)
    expect(readFileSync(join(folder, 'Other name.xml'), 'utf8')).toBe(`${old}!`)

    const limit = (bytes: string) => execFileSync('prlimit', [`--pid=${process.pid}`, `--fsize=${bytes}:`])
    const ignore = () => {}
    process.on('SIGXFSZ', ignore)
    onTestFinished(() => {
      limit('unlimited')
      process.off('SIGXFSZ', ignore)
    })
    limit('8192')
    for (const name of ['Foo.xml', 'Linked.xml'])
      expect(() => replaceFileSync(join(folder, name), 'new '.repeat(10_000))).toThrow('EFBIG')
    limit('unlimited')
    expect(readFileSync(join(folder, 'Foo.xml'), 'utf8')).toBe(old)
    expect(readFileSync(join(folder, 'Linked.xml'), 'utf8')).toBe(`${old}!`)
    expect(readdirSync(folder).sort()).toEqual(['Foo.xml', 'Linked.xml', 'Other name.xml'])
  },
)
