/*
 * Runs the same cases against the asynchronous and the synchronous replacement, the latter wrapped
 * in an async function so that its throws arrive as rejections too. The cases work on real files
 * in a temporary folder. Besides the content, most of them compare the folder's listing, where a
 * leftover temporary file would show up.
 */
import { execFileSync } from 'node:child_process'
import { randomUUID } from 'node:crypto'
import {
  chmodSync,
  closeSync,
  constants,
  linkSync,
  openSync,
  readdirSync,
  readFileSync,
  readlinkSync,
  statSync,
  symlinkSync,
} from 'node:fs'
import { join } from 'node:path'
import { messageOf } from '@tarn-forge/common/ipc-result'
import { tempFolder } from '@tarn-forge/testing/temp-folder'
import { describe, expect, onTestFinished, test } from 'vitest'
import { replaceFile, replaceFileSync } from './replace-file'

/** Node's UV_FS_O_EXLOCK for Windows, which it doesn't export. */
const OPEN_EXCLUSIVELY = 0x10000000

describe.each([
  ['replaceFile', replaceFile],
  ['replaceFileSync', async (path: string, text: string) => replaceFileSync(path, text)],
])('%s', (_name, replace) => {
  // Windows has no file modes, and only privileged users can create symbolic links.
  test.skipIf(process.platform === 'win32')('follows a symbolic link and keeps the mode', async () => {
    const folder = tempFolder({ 'run.sh': 'old' })
    // Under the usual umask a new file gets no group write permission, so 0o775 survives only if
    // the mode is copied from the old file.
    chmodSync(join(folder, 'run.sh'), 0o775)
    symlinkSync('run.sh', join(folder, 'link'))
    await Promise.all([replace(join(folder, 'link'), 'new'), replace(join(folder, 'made.txt'), 'é')])

    expect(readdirSync(folder).sort()).toEqual(['link', 'made.txt', 'run.sh'])
    // A rename onto the link's own path would have turned the link into a regular file.
    expect(readlinkSync(join(folder, 'link'))).toBe('run.sh')
    expect(readFileSync(join(folder, 'run.sh'), 'utf8')).toBe('new')
    expect(statSync(join(folder, 'run.sh')).mode & 0o777).toBe(0o775)
    expect(readFileSync(join(folder, 'made.txt'), 'utf8')).toBe('é')
  })

  test('reports why a target cannot be written and leaves it unchanged', async () => {
    const folder = tempFolder({ 'Foo.xml': 'old' })
    chmodSync(join(folder, 'Foo.xml'), 0o444)
    await expect(replace(join(folder, 'Foo.xml'), 'new')).rejects.toThrow('Foo.xml is read-only')
    await expect(replace(folder, 'new')).rejects.toThrow('is not a file')
    const orphan = join(folder, 'gone', 'Foo.xml')
    // Opening the temporary file fails with ENOENT, which leads to a direct write, and the error
    // from that names the target.
    await expect(replace(orphan, 'new')).rejects.toThrow(`no such file or directory, open '${orphan}'`)
    expect(readFileSync(join(folder, 'Foo.xml'), 'utf8')).toBe('old')
    expect(readdirSync(folder)).toEqual(['Foo.xml'])
  })

  test.runIf(process.platform === 'win32')('reports a file that another program has open', async () => {
    const path = join(tempFolder({ 'Foo.xml': 'old' }), 'Foo.xml')
    const file = openSync(path, constants.O_RDWR | OPEN_EXCLUSIVELY)
    const error = await replace(path, 'new').catch((cause: unknown) => cause)
    // The exclusive handle would block the read below, and an expectation that failed before this
    // line would leave it open.
    closeSync(file)
    expect(messageOf(error)).toBe('another program has it open')
    expect(readFileSync(path, 'utf8')).toBe('old')
  })

  test('removes temporary files that a killed process left in the folder', async () => {
    const folder = tempFolder({
      [`.${randomUUID()}.tmp`]: 'half',
      [`.${randomUUID()}.tmp/Foo.xml`]: 'of a deleted folder',
      '.notes.tmp': '',
    })
    await replace(join(folder, 'Foo.xml'), 'new')
    // The removal may end after `replace` has returned. `.notes.tmp` stays because its name holds
    // no UUID.
    await expect.poll(() => readdirSync(folder).sort()).toEqual(['.notes.tmp', 'Foo.xml'])
  })

  // A file size limit behaves like a disk that fills up in the middle of a write.
  test.runIf(process.platform === 'linux')(
    'keeps the old text on a full disk, also with hard links',
    async () => {
      const old = 'old '.repeat(1000)
      const folder = tempFolder({ 'Foo.xml': old, 'Linked.xml': old })
      // The second name raises the link count to 2, so the file is written in place instead of
      // being renamed over.
      linkSync(join(folder, 'Linked.xml'), join(folder, 'Other name.xml'))
      await replace(join(folder, 'Linked.xml'), `${old}!`)
      expect(readFileSync(join(folder, 'Other name.xml'), 'utf8')).toBe(`${old}!`)

      // The trailing colon sets only the soft limit, so the process can raise it again afterwards.
      const limit = (bytes: string) => execFileSync('prlimit', [`--pid=${process.pid}`, `--fsize=${bytes}:`])
      const ignore = () => {}
      // Without a handler this signal would end the process; with one, the write fails with EFBIG.
      process.on('SIGXFSZ', ignore)
      onTestFinished(() => {
        limit('unlimited')
        process.off('SIGXFSZ', ignore)
      })
      // The limit lies between the old texts, of 4000 and 4001 bytes, and the new one of 40,000.
      limit('8192')
      for (const name of ['Foo.xml', 'Linked.xml'])
        await expect(replace(join(folder, name), 'new '.repeat(10_000))).rejects.toThrow('EFBIG')
      limit('unlimited')
      expect(readFileSync(join(folder, 'Foo.xml'), 'utf8')).toBe(old)
      expect(readFileSync(join(folder, 'Linked.xml'), 'utf8')).toBe(`${old}!`)
      expect(readdirSync(folder).sort()).toEqual(['Foo.xml', 'Linked.xml', 'Other name.xml'])
    },
  )
})
