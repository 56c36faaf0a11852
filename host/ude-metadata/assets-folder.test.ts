/*
 * Checks the layout validation and the detection of installed metadata against real temporary
 * folders of empty files. Both decide by names, depth and modification times, so no test needs
 * file content. Detection runs the same validation on its candidates, so the refusal reasons
 * declared here turn up in its log lines too.
 */
import { Dir, symlinkSync, utimesSync } from 'node:fs'
import { join } from 'node:path'
import { tempFolder } from '@tarn-forge/testing/temp-folder'
import { expect, onTestFinished, test, vi } from 'vitest'
import { detectUdeAssetsRoot } from './assets-folder'
import { validateMetadataRootCandidate } from './layout'

const NO_DESCRIPTOR = 'no <Model>/<Module>/Descriptor/*.xml model descriptor'
const NO_ELEMENT = 'no Ax-prefixed XML metadata under any model folder'

const isFree = async () => false
const folderWith = (...files: string[]) => tempFolder(Object.fromEntries(files.map((file) => [file, ''])))
/**
 * The least that passes: one descriptor and one element, placed so that the folder also counts as
 * directly holding packages.
 */
const packageIn = (folder: string) => [`${folder}/P/Descriptor/P.xml`, `${folder}/P/P/AxClass/A.xml`]

// The scan enters folders down to level 4. `a/b/c/Descriptor` is at level 4 and is read;
// `a/b/c/d/Descriptor` would be level 5, so its descriptor goes unseen.
test.each([
  [['P/Descriptor/P.xml', 'P/P/AxClass/A.XML'], null],
  [['P/Descriptor/P.xml', 'P/AxClass_Foo.xml'], null],
  [['a/b/c/Descriptor/P.xml', 'a/b/c/AxClass/A.xml'], null],
  [['a/b/c/d/Descriptor/P.xml', 'P/AxClass/A.xml'], NO_DESCRIPTOR],
  [['bin/Descriptor/P.xml', 'P/AxClass/A.xml'], NO_DESCRIPTOR],
  [['P/Descriptor/P.xml', 'P/axClass/A.xml', 'P/AxClass/A.txt'], NO_ELEMENT],
])('the layout check of %j gives %s', async (files, reason) => {
  const folder = folderWith(...files)
  const expected = reason ? { ok: false, reason } : { ok: true }
  expect(await validateMetadataRootCandidate(folder)).toEqual(expected)
})

test('metadata in OneDrive is valid, although Windows reports its files and folders as links', async () => {
  // Taken before the spy replaces it; the mock would otherwise call itself without end.
  const { readSync } = Dir.prototype
  const spy = vi.spyOn(Dir.prototype, 'readSync').mockImplementation(function (this: Dir) {
    const entry = readSync.call(this)
    const link = { isDirectory: () => false, isFile: () => false, isSymbolicLink: () => true }
    // The null that ends a listing must pass through unchanged, or the reading loop would not
    // stop.
    return entry && Object.assign(entry, link)
  })
  onTestFinished(() => spy.mockRestore())
  const folder = folderWith('P/Descriptor/P.xml', 'P/P/AxClass/A.xml')
  expect(await validateMetadataRootCandidate(folder)).toEqual({ ok: true })
})

test('a candidate must be a real folder', async () => {
  const base = folderWith('file', ...packageIn('real'))
  symlinkSync(join(base, 'real'), join(base, 'link'), 'junction')
  const checks = ['gone', 'link', 'file'].map((name) => validateMetadataRootCandidate(join(base, name)))
  expect(await Promise.all(checks)).toEqual([
    { ok: false, reason: 'not readable' },
    { ok: false, reason: 'reparse point into a location we do not control' },
    { ok: false, reason: 'not a directory' },
  ])
})

test('detection takes the highest valid version, the newer of two equal ones, and never a staging folder', async () => {
  const versions = ['10.0.9', '10.0.40', '10.0.40.0', 'x.staging-1700000000000']
  const base = folderWith(...versions.flatMap(packageIn), '10.0.41/readme.txt')
  utimesSync(join(base, '10.0.40.0'), 1, 1)
  const lines: string[] = []
  expect(await detectUdeAssetsRoot(isFree, base, (line) => lines.push(line))).toBe(join(base, '10.0.40'))
  expect(lines).toEqual([`[aot] ude bootstrap: skipping ${join(base, '10.0.41')} — ${NO_DESCRIPTOR}`])
  expect(await detectUdeAssetsRoot(isFree, join(base, 'gone'))).toBeNull()
})

// The element file here lies in a level 4 folder, the deepest one scanned.
test('the root of a version folder is its PackagesLocalDirectory', async () => {
  const base = folderWith(...packageIn('10.0.40/PackagesLocalDirectory'))
  expect(await detectUdeAssetsRoot(isFree, base)).toBe(join(base, '10.0.40', 'PackagesLocalDirectory'))
})
