import { once } from 'node:events'
import { mkdirSync, readdirSync, readFileSync, renameSync, writeFileSync } from 'node:fs'
import { writeFile } from 'node:fs/promises'
import { createServer } from 'node:http'
import type { AddressInfo } from 'node:net'
import { join } from 'node:path'
import { onTeardown } from '@tarn-forge/testing/on-teardown'
import { tempFolder } from '@tarn-forge/testing/temp-folder'
import { expect, test, vi } from 'vitest'
import { createFileChangeLock } from '../disk/change-files'
import { tampered, zipArchive } from '../testing/zip-archive'
import { type AcquireOptions, acquireUdeMetadata } from './acquire'

vi.mock('node:fs', async (original) => {
  const fs = await original<typeof import('node:fs')>()
  return { ...fs, renameSync: vi.fn(fs.renameSync) }
})

const packageIn = (prefix: string) => ({
  [`${prefix}P/Descriptor/P.xml`]: '',
  [`${prefix}P/P/AxClass/A.xml`]: '',
})
const valid = await zipArchive(packageIn(''))

/** Starts an acquisition over an older installation named "meta". */
function acquire(archive: Buffer | string, options: Partial<AcquireOptions> = {}) {
  const assets = tempFolder({ 'meta/old.txt': '' })
  const lines: string[] = []
  const done = acquireUdeMetadata({
    sourceUrl: 'https://host/meta.zip',
    assetsBaseDir: assets,
    download: (_url, destination) => writeFile(destination, archive),
    log: (line) => lines.push(line),
    minFreeBytes: 0,
    changeFiles: createFileChangeLock(),
    confirmReplacing: () => expect.unreachable(),
    ...options,
  })
  return { assets, lines, done, list: (folder = '') => visibleNames(join(assets, folder)) }
}

const visibleNames = (folder: string) =>
  readdirSync(folder)
    .filter((name) => !name.startsWith('.'))
    .sort()

test.each([
  ['a single package', packageIn(''), 'meta', ['P']],
  ['several top entries', { ...packageIn(''), readme: '' }, 'meta', ['P', 'readme']],
  ['a folder of packages', packageIn('Packages/'), 'meta/PackagesLocalDirectory', ['P']],
  [
    'a wrapper beside a file',
    { ...packageIn('wrapper/Packages/'), readme: '' },
    'meta/PackagesLocalDirectory',
    ['P'],
  ],
  ['a version folder', packageIn('10.0.40/PackagesLocalDirectory/'), 'meta/PackagesLocalDirectory', ['P']],
])('%s takes the place of an older folder, which is kept', async (_name, files, root, content) => {
  const { assets, done, list } = acquire(await zipArchive(files))
  const previous = expect.stringMatching(/^meta\.previous-\d+$/)
  expect(await done).toEqual({
    root: join(assets, root),
    zipPath: join(assets, '_downloads', 'meta.zip'),
    entries: Object.keys(files).length,
    keptFolder: expect.stringContaining(join(assets, 'meta.previous-')),
  })
  expect([list(), list(root), list(list()[2]!)]).toEqual([
    ['_downloads', 'meta', previous],
    content,
    ['old.txt'],
  ])
})

test('a second download names the own files in the first one, and keeps them', async () => {
  const assetsBaseDir = tempFolder()
  const again = (options?: Partial<AcquireOptions>) => acquire(valid, { assetsBaseDir, ...options }).done
  await again()
  expect(await again()).not.toHaveProperty('keptFolder', expect.anything())
  expect(visibleNames(assetsBaseDir)).toEqual(['_downloads', 'meta'])

  const meta = join(assetsBaseDir, 'meta')
  mkdirSync(join(meta, 'Own/Descriptor'), { recursive: true })
  for (const file of ['Own/Descriptor/Own.xml', 'P/P/AxClass/A.xml', 'P/P/AxClass/B.xml'])
    writeFileSync(join(meta, file), 'own')
  const confirmReplacing = vi.fn(async () => false)
  const download = () => expect.unreachable()
  await expect(again({ confirmReplacing, download })).rejects.toThrow(`canceled; ${meta} was left as it is`)
  const own = ['P/P/AxClass/A.xml', 'P/P/AxClass/B.xml'].map((path) => join(path))
  expect(confirmReplacing).toHaveBeenCalledExactlyOnceWith(meta, [join('Own/'), ...own])

  confirmReplacing.mockResolvedValue(true)
  const { keptFolder } = await again({ confirmReplacing })
  expect([visibleNames(meta), visibleNames(keptFolder!)]).toEqual([['P'], ['Own', 'P']])
})

test('what a lock keeps from its place is used by the next attempt', async () => {
  const platform = Object.getOwnPropertyDescriptor(process, 'platform')!
  onTeardown(() => void Object.defineProperty(process, 'platform', platform))
  Object.defineProperty(process, 'platform', { ...platform, value: 'win32' })
  const rename = vi.mocked(renameSync)
  const renameReally = rename.getMockImplementation()!
  const now = vi.spyOn(performance, 'now')
  rename.mockImplementation(() => {
    now.mockReturnValue(1e9)
    throw Object.assign(new Error('locked'), { code: 'EPERM' })
  })
  const { assets, done, list } = acquire(valid)
  await expect(done).rejects.toThrow('another program has a file or folder in')
  now.mockRestore()
  rename.mockImplementation(renameReally)
  expect(list('meta')).toEqual(['old.txt'])

  mkdirSync(join(assets, 'meta.staging-1'))
  const download = () => expect.unreachable()
  expect(await acquire('', { assetsBaseDir: assets, download }).done).toMatchObject({ entries: 2 })
  expect([list(), list('meta')]).toEqual([
    ['_downloads', 'meta', expect.stringContaining('meta.previous-')],
    ['P'],
  ])
})

test.each([
  ['my meta.ZIP?sig=1', 'my_20meta'],
  ['a/v1.zip/', 'v1'],
  ['', 'ude-metadata'],
  ['...zip', 'ude-metadata'],
  ['..zip', 'ude-metadata'],
  ['_Downloads..zip', 'ude-metadata'],
])('the path /%s installs to %s', async (path, name) => {
  const { done, list } = acquire(valid, { sourceUrl: `https://host/${path}` })
  await done
  expect([list(), list('meta')]).toEqual([['_downloads', 'meta', name].sort(), ['old.txt']])
})

test('metadata of another environment stays, and a number is added to the new folder', async () => {
  const { done, list } = acquire(valid, { isTaken: async (folder) => /meta(-2)?$/.test(folder) })
  await done
  expect([list(), list('meta')]).toEqual([['_downloads', 'meta', 'meta-3'], ['old.txt']])
})

test('a cancelled download leaves the older installation and its archive', async () => {
  const assetsBaseDir = tempFolder({ 'meta/old.txt': '', '_downloads/meta.zip': 'older' })
  const controller = new AbortController()
  const download = async (_url: string, destination: string) => {
    writeFileSync(destination, valid)
    controller.abort(new Error('canceled'))
  }
  await expect(acquire('', { assetsBaseDir, signal: controller.signal, download }).done).rejects.toThrow(
    'canceled',
  )
  expect(['', '_downloads', 'meta'].map((folder) => visibleNames(join(assetsBaseDir, folder)))).toEqual([
    ['_downloads', 'meta'],
    ['meta.zip'],
    ['old.txt'],
  ])
  expect(readFileSync(join(assetsBaseDir, '_downloads/meta.zip'), 'utf8')).toBe('older')
})

const evil = tampered(await zipArchive({ ...packageIn(''), 'xx/evil.txt': '' }), 'xx/evil', '../evil')

test.each<[string, Buffer | string, Partial<AcquireOptions>?]>([
  ['downloaded file is too small to be a zip (3 bytes)', 'PK.'],
  ['downloaded file is not a zip (missing PK header) — wrong URL or an error page', '<html>'],
  ['archive entry leaves the target folder: ../evil.txt', evil],
  ['extracted metadata failed validation: no <Model>', await zipArchive({ 'P/AxClass/A.xml': '' })],
  ['no folder holds packages', await zipArchive({ 'Descriptor/P.xml': '', 'AxClass/A.xml': '' })],
  ['is not a folder directly inside', valid, { folderName: '../meta' }],
  [
    'insufficient disk space for UDE metadata download: 16 GB required, 15.9 GB free at ',
    valid,
    { minFreeBytes: undefined, statfs: async () => 15.9 * 1024 ** 3, download: () => expect.unreachable() },
  ],
])('"%s" leaves the older installation and nothing else', async (message, archive, options) => {
  const { done, list } = acquire(archive, options)
  await expect(done).rejects.toThrow(message)
  expect([list().filter((name) => name !== '_downloads'), list('meta')]).toEqual([['meta'], ['old.txt']])
})

test('the older installation is restored when the new one cannot take its place', async () => {
  const rename = vi.mocked(renameSync)
  rename.mockImplementationOnce(rename.getMockImplementation()!).mockImplementationOnce(() => {
    throw new Error('locked')
  })
  const { done, list } = acquire(valid)
  await expect(done).rejects.toThrow('locked')
  expect([list(), list('meta')]).toEqual([['_downloads', 'meta'], ['old.txt']])
})

test('the request carries the whole URL, while log lines and errors show no secrets', async () => {
  const server = createServer(({ url, headers }, response) => {
    const isSigned = url === '/meta.zip?sig=secret' && headers.authorization === `Basic ${btoa('me:secret')}`
    if (isSigned) response.writeHead(302, { location: '/blob' }).end()
    else if (url === '/blob') response.end(valid)
    else response.writeHead(404).end()
  })
  await once(server.listen(0, '127.0.0.1'), 'listening')
  onTeardown(() => void server.close())
  const host = `127.0.0.1:${(server.address() as AddressInfo).port}`
  const from = (file: string) =>
    acquire('', { sourceUrl: `http://me:secret@${host}/${file}?sig=secret#secret`, download: undefined })

  const found = from('meta.zip')
  expect(await found.done).toMatchObject({ entries: 2 })
  expect(found.lines[1]).toBe(`[aot] ude bootstrap: downloading http://${host}/meta.zip`)
  const missing = from('gone.zip')
  await expect(missing.done).rejects.toThrow(
    new Error(`download failed: HTTP 404 from http://${host}/gone.zip`),
  )
  expect(missing.list('_downloads')).toEqual([])
})
