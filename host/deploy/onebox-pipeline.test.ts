/*
 * Runs the OneBox pipeline with stubs in which elevation, build and sync succeed at once, and only
 * `findOutdated` gives a reason to stop. The run must then fail at the restart and keep the two
 * earlier steps as successful.
 */
import { detectToolchain } from '@tarn-forge/compile-bridge'
import { tempFolder } from '@tarn-forge/testing/temp-folder'
import { expect, test } from 'vitest'
import { testHost } from '../testing/test-host'
import { createDeployPipeline } from './onebox-pipeline'

test('the server is not restarted with what another build has left unfinished since the sync', async () => {
  const pipeline = createDeployPipeline({
    ...testHost(),
    output: { line() {}, startHeartbeat: () => () => {} },
    onOutput() {},
    onState() {},
    recordRun() {},
    configId: () => null,
    activeProject: () => null,
    envUrl: () => 'local',
    isElevated: async () => true,
    findToolchain: () => detectToolchain({ root: tempFolder() }),
    build: async () => ({ ok: true }),
    sync: { run: async () => ({ ok: true }), whenIdle: async () => {}, cancel() {} },
    records: { findOutdated: async () => 'its last build has not finished', hasBuilt: async () => true },
  })
  // The text from `findOutdated` has to arrive unchanged as the run's error.
  expect(await pipeline.run('Fleet')).toMatchObject({
    stage: 'failed',
    error: 'its last build has not finished',
    steps: [{ ok: true }, { ok: true }, { name: 'restart', ok: false }],
  })
})
