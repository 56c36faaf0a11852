import type { SyncService } from '../db-sync/sync-service'
import { type DeployContext, ENVIRONMENT_CHANGED } from './deploy-context'
import { createPipelineExecutor, type PipelineStageResult } from './pipeline'
import { createToolRunner } from './tool-runner'

interface DeployPipelineDeps extends DeployContext {
  isElevated(): Promise<boolean>
  isUdeProfile(): boolean
  sync: SyncService['run']
  /** The environment's key in the ledger. */
  envUrl(): string
}

const NOT_ELEVATED =
  'Deploy requires an ELEVATED tarnforge (Run as administrator) — DB sync and AOS restart need admin rights.'

/** Deploys on a OneBox machine: builds, syncs the database and restarts the AOS. */
export function createDeployPipeline(deps: DeployPipelineDeps) {
  const tools = createToolRunner()
  const executor = createPipelineExecutor('deploy', deps, tools.kill)

  function run(module: string) {
    const root = deps.getAotRoot()
    const envUrl = deps.envUrl()
    const configId = deps.configId()

    async function sync(): Promise<PipelineStageResult> {
      if (deps.isUdeProfile() || deps.getAotRoot() !== root) return ENVIRONMENT_CHANGED
      const result = await deps.sync({ model: module, scope: { scope: 'full' } })
      return result.ok ? result : { ok: false, detail: result.reason }
    }

    return executor.run({
      module,
      preflight: async () => ((await deps.isElevated()) ? null : NOT_ELEVATED),
      stages: [
        { name: 'build', run: () => deps.build(module) },
        { name: 'sync', run: sync },
        { name: 'restart', run: () => tools.run('iisreset', [], { onOutput: deps.onOutput }) },
      ],
      onTerminal: async (info) =>
        deps.recordOutcome({
          ...info,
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
