/*
 * Runs the filter for prebuilt packages on real folders, a real git repository and real build
 * records; only the developer's answers are simulated. The first test covers what can be decided
 * from files and records, the second the packages that need a question, and how its answer is
 * shared and remembered.
 */
import { tempFolder } from '@tarn-forge/testing/temp-folder'
import { expect, test, vi } from 'vitest'
import { tempRepo } from '../testing/git-repo'
import { testHost } from '../testing/test-host'
import { createBuildRecords } from './build-records'
import { createOwnerQuestion, OwnerUnknownError } from './package-owner'
import { createPrebuiltFilter } from './prebuilt-packages'

/** `answers` are the buttons that the developer chooses. */
function setUp(folders: { sources: string; compiled: string }, ...answers: number[]) {
  // Each question takes the next answer: 0 is "own", 1 "a vendor's", 2 "cancel".
  const showMessage = vi.fn(async () => answers.shift()!)
  const host = testHost({}, { showMessage })
  const records = createBuildRecords(tempFolder())
  // Each call creates a new question object on the same host, so after a restart only the answers
  // in the state file are left.
  const start = () => createPrebuiltFilter(() => ({ folders }) as never, records, createOwnerQuestion(host))
  return { records, omitPrebuilt: start(), restart: start, showMessage }
}

test('packages that came compiled are left out, but not those of the developer that have no sources', async () => {
  // "BuiltEmpty" has no XML source, but its folder "other" matches the descriptor "Other"
  // regardless of case, which marks it as the developer's. "New" has no output at all.
  const sources = tempFolder({
    'Vendor/Descriptor/Vendor.xml': '',
    'Vendor/Resources/Vendor.dll': '',
    'Vendor/bin/Dynamics.AX.Vendor.dll': '',
    'InStore/Descriptor/InStore.xml': '',
    'Emptied/Descriptor/Emptied.xml': '',
    'BuiltEmpty/Descriptor/Other.xml': '',
    'BuiltEmpty/other/notes.txt': '',
    'Own/Own/AxClass/Car.xml': '',
    'New/Descriptor/New.xml': '',
  })
  const compiled = tempFolder({
    'InStore/bin/Dynamics.AX.InStore.dll': '',
    'Emptied/bin/Dynamics.AX.Emptied.dll': '',
    'BuiltEmpty/bin/Dynamics.AX.BuiltEmpty.dll': '',
    'Own/bin/Dynamics.AX.Own.dll': '',
  })
  const { records, omitPrebuilt } = setUp({ sources, compiled })
  const folders = { sources, compiled }
  // Only this record keeps "Emptied": its files look just like those of "InStore".
  const build = await records.begin({ folders, module: 'Emptied' }, new AbortController().signal)
  await build.end({ exitCode: 0, errors: 0 })

  const own = ['Emptied', 'BuiltEmpty', 'Own', 'New']
  expect(await omitPrebuilt(['Vendor', 'InStore', ...own], 'ask')).toEqual(own)
})

test('the developer is asked once about a package whose folders git may have removed', async () => {
  // The pattern ignores the output of "A" and "A2", but not that of "VendorA". Tracked descriptors
  // with untracked output make the owner unclear.
  const { root, write } = tempRepo({
    '.gitignore': '/A*/bin/',
    'A/Descriptor/A.xml': '',
    'A2/Descriptor/A2.xml': '',
    'VendorA/Descriptor/VendorA.xml': '',
    'VendorA/bin/VendorA.dll': '',
  })
  // Written after the repository was set up, so the descriptor of "New" isn't tracked, and it
  // counts as a vendor's.
  write({ 'A/bin/A.dll': '', 'A2/bin/A2.dll': '', 'New/Descriptor/New.xml': '', 'New/bin/New.dll': '' })
  const { omitPrebuilt, restart, showMessage } = setUp({ sources: root, compiled: root }, 2, 0, 1)
  const packages = ['A', 'A2', 'VendorA', 'New']
  expect(await omitPrebuilt(packages)).toEqual(['A', 'A2'])
  expect(await omitPrebuilt(packages, 'omit')).toEqual([])
  expect(showMessage).not.toHaveBeenCalled()

  // The cancel at "A" rejects before "A2" is asked about, and stores nothing.
  await expect(omitPrebuilt(packages, 'ask')).rejects.toThrow(OwnerUnknownError)
  // Both calls share one open question, so only one answer is used up.
  expect(await Promise.all([omitPrebuilt(['A'], 'ask'), omitPrebuilt(['A'], 'ask')])).toEqual([['A'], ['A']])
  expect(await omitPrebuilt(packages, 'ask')).toEqual(['A'])
  expect(await restart()(packages, 'ask')).toEqual(['A'])
  // The cancelled question, "A" and "A2".
  expect(showMessage).toHaveBeenCalledTimes(3)
})
