/*
 * Checks the build markers against real temporary folders, one for the sources and another for the
 * marker file. A full compile is recorded first, then sources are removed or the file is damaged,
 * and a fresh check shows what the next build would conclude.
 */
import { rmSync } from 'node:fs'
import { join } from 'node:path'
import { tempFolder } from '@tarn-forge/testing/temp-folder'
import { expect, test } from 'vitest'
import {
  detectDeletions,
  forgetFullCompile,
  loadBuildMarkers,
  markersPathFor,
  recordFullCompile,
} from './build-markers'

/**
 * The package folder is itself `Fleet`, so a source lies at `Fleet/Fleet/AxClass/A.xml` under
 * `store`. Two files count, `B.XML` included; the text file and the two output folders don't,
 * whatever their letter case.
 */
function setUp(dataFiles: Record<string, string> = {}) {
  const sources = ['Fleet/AxClass/A.xml', 'Fleet/AxClass/B.XML']
  const others = ['Fleet/notes.txt', 'BIN/log.xml', 'xppMetadata/Fleet/AxClass/A.xml']
  const store = tempFolder(Object.fromEntries([...sources, ...others].map((path) => [`Fleet/${path}`, ''])))
  const file = markersPathFor(tempFolder(dataFiles))
  // Loads the markers again on each call, so a check sees what was last written to disk.
  return { store, file, check: () => detectDeletions(loadBuildMarkers(file), store, 'Fleet') }
}

test("a deleted source is detected, and the compiler's output is not counted", async () => {
  const { store, file, check } = setUp()
  await recordFullCompile(file, store, 'Fleet')
  expect(await check()).toEqual({ kind: 'ok', sourceFileCount: 2 })
  // The same package under another root has no marker, although its lower count of 1 would
  // otherwise look like a deletion.
  expect(await detectDeletions(loadBuildMarkers(file), tempFolder({ 'Fleet/A.xml': '' }), 'Fleet')).toEqual({
    kind: 'no-marker',
  })
  rmSync(join(store, 'Fleet/Fleet/AxClass/A.xml'))
  expect(await check()).toEqual({ kind: 'deleted', previousCount: 2, currentCount: 1 })
  // A missing package folder gives `no-marker`, not a deletion down to 0.
  rmSync(join(store, 'Fleet'), { recursive: true })
  expect(await check()).toEqual({ kind: 'no-marker' })
})

// In the last case `null` is passed over for the lower-case entry, whose missing `root` can't
// match.
test.each(['[]', 'null', 'text', '{"lastFullCompile":3}', '{"lastFullCompile":{"Fleet":null,"fleet":{}}}'])(
  'the damaged file %s has no marker and is repaired by the next full compile',
  async (text) => {
    const { store, file, check } = setUp({ 'build-markers.json': text })
    expect(await check()).toEqual({ kind: 'no-marker' })
    await recordFullCompile(file, store, 'Fleet')
    expect(await check()).toMatchObject({ kind: 'ok' })
  },
)

test("forgetting a package removes its markers in any letter case, and no other package's", async () => {
  const { store, file } = setUp()
  // `Other` has no folder, so its count is 0, but it still gets a marker.
  for (const name of ['Fleet', 'fleet', 'Other']) await recordFullCompile(file, store, name)
  forgetFullCompile(file, 'FLEET')
  expect(Object.keys(loadBuildMarkers(file).lastFullCompile)).toEqual(['Other'])
})
