import { tempFolder } from '@tarn-forge/testing/temp-folder'
import { expect, test } from 'vitest'
import { createBuildRecords } from './build-records'
import { createPrebuiltFilter } from './prebuilt-packages'

test('packages that came compiled are left out, unless a build of this application compiled them', async () => {
  const sources = tempFolder({
    'Vendor/Descriptor/Vendor.xml': '',
    'Vendor/bin/Dynamics.AX.Vendor.dll': '',
    'InStore/Descriptor/InStore.xml': '',
    'Emptied/Descriptor/Emptied.xml': '',
    'Emptied/Emptied/AxClass/Last.txt': '',
    'Own/Own/AxClass/Car.xml': '',
    'New/Descriptor/New.xml': '',
  })
  const compiled = tempFolder({
    'InStore/bin/Dynamics.AX.InStore.dll': '',
    'Emptied/bin/Dynamics.AX.Emptied.dll': '',
    'Own/bin/Dynamics.AX.Own.dll': '',
  })
  const folders = { sources, compiled, references: [] }
  const records = createBuildRecords(tempFolder())
  const build = await records.begin({ folders, module: 'Emptied' }, new AbortController().signal)
  await build.end({ exitCode: 0, errors: 0 })

  const omitPrebuilt = createPrebuiltFilter(() => ({ folders }) as never, records)
  expect(await omitPrebuilt(['Vendor', 'InStore', 'Emptied', 'Own', 'New'])).toEqual([
    'Emptied',
    'Own',
    'New',
  ])
})
