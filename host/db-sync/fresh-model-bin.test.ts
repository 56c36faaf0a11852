/*
 * Checks the freshness rule on real temporary folders, where one root serves as both sources and
 * binaries, and then the refusals that come before any comparison of times.
 */
import { mkdirSync, utimesSync } from 'node:fs'
import { join } from 'node:path'
import { tempFolder } from '@tarn-forge/testing/temp-folder'
import { expect, test } from 'vitest'
import { checkFreshModelBin } from './fresh-model-bin'

// Paths are relative to the package folder. Equal times count as fresh, while 2 ms more is stale.
// `bin` is skipped directly below the package only, so `M/bin/A.xml` still counts as a source.
test.each([
  ['M/AxClass/A.xml', 1000, true],
  ['M/AxClass/A.XML', 1000.002, false],
  ['M/bin/A.xml', 2000, false],
  ['M/notes.txt', 2000, true],
  ['descriptor/M.xml', 2000, true],
  ['xppmetadata/M/AxClass/A.xml', 2000, true],
])('with binaries from second 1000, %s from second %d is fresh: %s', async (file, time, isFresh) => {
  const root = tempFolder({ 'M/bin/sub/M.dll': '', [`M/${file}`]: '' })
  utimesSync(join(root, 'M/bin/sub/M.dll'), 1000, 1000)
  utimesSync(join(root, 'M', file), time, time)
  expect(await checkFreshModelBin({ sources: root, compiled: root }, 'M')).toEqual(
    isFresh
      ? { ok: true, binDir: join(root, 'M', 'bin') }
      : { ok: false, reason: expect.stringContaining('is stale') },
  )
})

test.each([
  ['Missing', 'no model-level bin'],
  ['Empty', 'is empty'],
  ['../Empty', 'invalid package name'],
])('refuses the package %s', async (model, reason) => {
  const root = tempFolder()
  // A `bin` that holds only an empty subfolder counts as empty.
  mkdirSync(join(root, 'Empty/bin/sub'), { recursive: true })
  expect(await checkFreshModelBin({ sources: root, compiled: root }, model)).toEqual({
    ok: false,
    reason: expect.stringContaining(reason),
  })
})
