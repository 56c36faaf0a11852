import type { SyncService } from '../db-sync/sync-service'
import { type DeployContext, ENVIRONMENT_CHANGED } from './deploy-context'
import { createPipelineExecutor, type PipelineStageResult } from './pipeline'
import { createToolRunner } from './tool-runner'

interface DeployPipelineDeps extends DeployContext {
  isElevated(): Promise<boolean>
  isUdeProfile(): boolean
  sync: SyncService
  /** The environment's key in the ledger. */
  envUrl(): string
}

const NOT_ELEVATED =
  'Deploy requires an ELEVATED tarnforge (Run as administrator) — DB sync and AOS restart need admin rights.'

/** Deploys on a OneBox machine: builds, syncs the database and restarts the AOS. */
export function createDeployPipeline(deps: DeployPipelineDeps) {
  const tools = createToolRunner()
  const executor = createPipelineExecutor('deploy', deps)

  function run(module: string) {
    const root = deps.getAotRoot()
    const envUrl = deps.envUrl()
    const configId = deps.configId()

    async function sync(): Promise<PipelineStageResult> {
      if (deps.isUdeProfile() || deps.getAotRoot() !== root) return ENVIRONMENT_CHANGED
      const result = await deps.sync.run({ model: module, scope: { scope: 'full' } })
      return result.ok ? result : { ok: false, detail: result.reason }
    }

    return executor.run({
      module,
      preflight: async () => ((await deps.isElevated()) ? null : NOT_ELEVATED),
      stages: [
        { name: 'build', run: () => deps.build(module), stop: deps.cancelBuild },
        { name: 'sync', run: sync, stop: deps.sync.cancel },
        {
          name: 'restart',
          run: () => tools.run('iisreset', [], { onOutput: deps.onOutput }),
          stop: tools.kill,
        },
      ],
      onTerminal: async (info) =>
        deps.recordOutcome({
          ...info,
          pipelineType: 'onebox',
          envUrl,
          configId: await configId,
          model: module,
          dbSyncMode: 'full',
          modules: [module],
        }),
    })
  }

  return { ...executor, run }
}
