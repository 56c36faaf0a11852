/*
 * Tests the verdict on the relaunch and the clean-up of generated files, the latter on a real
 * temporary folder.
 */
import { readdirSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { tempFolder } from '@tarn-forge/testing/temp-folder'
import { expect, onTestFinished, test, vi } from 'vitest'
import { cleanupScaffoldFiles, judgeRelaunch, noteScaffoldArtifacts } from './end-steps'

// The empty record has no "cached" at all, which must count as a failure just like false.
test.each([{}, { cached: false, elements: 12, durationMs: 3 }])(
  'the relaunch check fails for %j',
  (stats) => {
    expect(judgeRelaunch(stats).outcome).toBe('FAIL')
  },
)

test("the clean-up removes what the run wrote and keeps the user's file", async () => {
  const root = tempFolder({ 'ApplicationSuite/Foundation/AxClass/SalesFormLetter_Extension.xml': 'mine' })
  const classes = join(root, 'ApplicationSuite/Foundation/AxClass')
  const log = vi.spyOn(console, 'log').mockImplementation(() => {})
  onTestFinished(() => log.mockRestore())
  // This promise never settles, so the test can finish only if the clean-up doesn't wait for the
  // re-index.
  const reindexAot = vi.fn(() => new Promise<never>(() => {}))

  // The user's file has to be noted before the run writes. SalesFormLetter1_Extension.xml matches
  // the same pattern but isn't in that list, so it is removed.
  const artifacts = noteScaffoldArtifacts(root)
  writeFileSync(join(classes, 'PaneHook_Extension.xml'), 'generated')
  writeFileSync(join(classes, 'SalesFormLetter1_Extension.xml'), 'generated')
  await cleanupScaffoldFiles({ reindexAot }, artifacts)

  expect(readdirSync(classes)).toEqual(['SalesFormLetter_Extension.xml'])
  expect(reindexAot).toHaveBeenCalledOnce()
  // Each path is printed just before its own removal, hence exists=true for PaneHook, which is
  // gone at the end.
  expect(log.mock.calls.flat()).toEqual([
    `[selftest] on disk: ${join(classes, '../AxTableExtension/SalesTable.Extension.xml')} exists=false`,
    `[selftest] on disk: ${join(classes, 'SalesFormLetter_Extension.xml')} exists=true`,
    `[selftest] on disk: ${join(classes, 'PaneHook_Extension.xml')} exists=true`,
    '[selftest] scaffold artifacts cleaned up',
  ])
})
