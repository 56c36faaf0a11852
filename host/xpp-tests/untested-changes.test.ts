/*
 * Checks the description of what the last build lacks for class CarTest, using the real
 * createMissingChanges with stubbed sources. The index leads from the class to its package
 * FleetTest, the stub adds the referenced package Fleet, and changes in Other must not be
 * mentioned.
 */
import { join } from 'node:path'
import { pathToFileURL } from 'node:url'
import { tempFolder } from '@tarn-forge/testing/temp-folder'
import { expect, test } from 'vitest'
import { createMissingChanges } from '../build/missing-changes'
import { findUntestedChanges } from './untested-changes'

test.each<[string[], string[], string | null]>([
  [[], [], null],
  [
    ['Fleet/Fleet/AxClass/Car.xml', 'Other/Other/AxClass/X.xml'],
    [],
    'without the unsaved changes of Car.xml',
  ],
  [
    ['FleetTest/FleetTest/AxClass/CarTest.xml'],
    ['Fleet', 'Other'],
    'without the unsaved changes of CarTest.xml and without the unbuilt changes in Fleet',
  ],
])('with %j unsaved and %j unbuilt', async (unsaved, unbuilt, description) => {
  const root = tempFolder({ 'Fleet/x': '', 'FleetTest/x': '', 'Other/x': '' })
  const rows = [
    { type: 'AxClass', file_path: 'FleetTest/FleetTest/AxClass/CarTest.xml' },
    { type: 'AxForm', file_path: 'Other/Other/AxForm/CarTest.xml' },
  ]
  const missingChanges = createMissingChanges({
    getAotRoot: () => root,
    findToolchain: () => ({ folders: {} }) as never,
    records: { findOutdated: async ({ module }) => (unbuilt.includes(module) ? 'stale' : null) },
    // Stands for FleetTest referencing Fleet, which is why an unsaved Car.xml matters to CarTest.
    withReferenced: async (packages) => ['Fleet', ...packages],
    unsavedDocuments: async () => unsaved.map((path) => pathToFileURL(join(root, path)).href),
  })
  const aotIndexRequest = (async () => rows) as never
  expect(await findUntestedChanges(['CarTest'], { aotIndexRequest, missingChanges })).toBe(description)
})
