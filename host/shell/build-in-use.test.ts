/*
 * Checks that a build counts as in use only while two things hold: the record in the data folder
 * names this build, and a holder of that folder answers.
 */
import { writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { tempFolder } from '@tarn-forge/testing/temp-folder'
import { expect, test, vi } from 'vitest'
import { isBuildInUse, recordBuildInUse } from './build-in-use'
import { claimDataFolder } from './single-instance'

test('a build is in use while the application runs from it', async () => {
  const dataFolder = tempFolder()
  const folders = { dataFolder, localDataFolder: dataFolder }
  recordBuildInUse(dataFolder)
  expect(await isBuildInUse(folders)).toBe(false)

  const onSecondStart = vi.fn()
  const release = await claimDataFolder(dataFolder, { onSecondStart, isQuitting: () => false })
  expect(await isBuildInUse(folders)).toBe(true)
  expect(onSecondStart).toHaveBeenCalledOnce()
  // The folder is still claimed here, so the changed record alone turns the answer to false.
  writeFileSync(join(dataFolder, 'running-from.txt'), '/another/checkout')
  expect(await isBuildInUse(folders)).toBe(false)
  if (typeof release === 'function') release()
})
