import { expect, test, vi } from 'vitest'
import { testHost } from '../testing/test-host'
import { ENVIRONMENT_CHANGED } from './deploy-context'
import { createDeployPipeline } from './onebox-pipeline'

test.each([{ isUde: true }, { root: '/other' }])(
  'a switch to %j during the build prevents the sync',
  async (change) => {
    const environment = { isUde: false, root: '/vm' }
    const sync = { run: vi.fn(), cancel() {} }
    const pipeline = createDeployPipeline({
      ...testHost(),
      getAotRoot: () => environment.root,
      isUdeProfile: () => environment.isUde,
      isElevated: async () => true,
      configId: () => null,
      envUrl: () => 'local',
      async build() {
        Object.assign(environment, change)
        return { ok: true }
      },
      sync,
      output: { line() {}, startHeartbeat: () => () => {} },
      onOutput() {},
      onState() {},
      recordOutcome() {},
    })
    expect(await pipeline.run('A')).toMatchObject({ stage: 'failed', error: ENVIRONMENT_CHANGED.detail })
    expect(sync.run).not.toHaveBeenCalled()
  },
)
