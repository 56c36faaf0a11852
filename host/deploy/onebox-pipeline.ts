/*
 * Takes one module through build, database sync and an `iisreset`, in that order, on the shared
 * pipeline executor. Environment, configuration, project and folders are read once when a run
 * starts, so its stages and ledger records agree even if the user switches meanwhile. A stage that
 * isn't ok ends the run, so the server restarts only after a successful sync.
 */
import { messageOf } from '@tarn-forge/common/ipc-result'
import type { BuildRecords } from '../build/build-records'
import { watchOutput } from '../build/watch-output'
import type { SyncService } from '../db-sync/sync-service'
import type { FindToolchain } from '../environment/toolchain'
import { cancelOnAbort } from '../operations/cancel-on-abort'
import type { DeployContext } from './deploy-context'
import { createPipelineExecutor, type PipelineRunInfo, type PipelineStageResult } from './pipeline'
import { runTool } from './tool-runner'

interface DeployPipelineDeps extends DeployContext {
  findToolchain: FindToolchain
  records: Pick<BuildRecords, 'findOutdated' | 'hasBuilt'>
  isElevated(signal: AbortSignal): Promise<boolean>
  sync: SyncService
  /** The environment's key in the ledger. */
  envUrl(): string
}

const NOT_ELEVATED =
  'Deploy requires an ELEVATED Tarnforge (Run as administrator) — DB sync and AOS restart need admin rights.'

/** Deploys on a OneBox machine: builds, syncs the database and restarts the AOS. */
export function createDeployPipeline(deps: DeployPipelineDeps) {
  const executor = createPipelineExecutor('deploy', deps)

  function run(module: string) {
    const envUrl = deps.envUrl()
    const configId = deps.configId()
    const project = deps.activeProject()
    const { folders } = deps.findToolchain()
    // Taken before the build stage begins. The sync request and the outdated check before the
    // restart both measure against this same moment.
    const builtSince = Date.now()
    const record = (info: PipelineRunInfo) =>
      deps.recordRun({
        ...info,
        pipelineType: 'onebox',
        envUrl,
        configId,
        project,
        model: module,
        dbSyncMode: 'full',
        modules: [module],
      })

    async function sync(signal: AbortSignal, waitSignal: AbortSignal): Promise<PipelineStageResult> {
      // The first cancel aborts `waitSignal` and ends this wait; the check after it then keeps the
      // sync from starting.
      await deps.sync.whenIdle(waitSignal)
      if (waitSignal.aborted) return { ok: false }
      const request = { model: module, scope: { scope: 'full' }, builtSince } as const
      const running = deps.sync.run(request, waitSignal)
      // `signal` is aborted by the second cancel, so a first cancel doesn't call `sync.cancel`
      // here.
      const result = await cancelOnAbort(signal, deps.sync.cancel, running)
      return result.ok ? result : { ok: false, detail: result.reason }
    }

    async function restart(signal: AbortSignal): Promise<PipelineStageResult> {
      // The watch starts before the outdated check, so that it spans both the check and the reset.
      const requireUnchanged = await watchOutput(deps.records, folders, [module], signal)
      // Another build may have run since the sync, and have failed or been cancelled.
      const outdated = await deps.records.findOutdated({ folders, module, builtSince })
      if (outdated) return { ok: false, detail: outdated }
      const result = await runTool('iisreset', [], { signal, onOutput: deps.onOutput })
      if (result.ok) await requireUnchanged()
      return result
    }

    return executor.run({
      module,
      target: envUrl === 'local' ? 'this machine' : envUrl,
      // Runs before the build, so a missing elevation is reported at once and not after a long
      // compile.
      preflight: async (signal) => ((await deps.isElevated(signal)) ? null : NOT_ELEVATED),
      stages: [
        { name: 'build', run: (signal, _link, waitSignal) => deps.build(module, signal, waitSignal) },
        { name: 'sync', run: (signal, _link, waitSignal) => sync(signal, waitSignal) },
        {
          name: 'restart',
          // The server loads the compiled packages when it starts.
          compiledOutput: folders.compiled,
          // If this rejected after a first cancel, the run would end as failed. As a result with
          // ok: false it ends as cancelled.
          run: (signal) => restart(signal).catch((error) => ({ ok: false, detail: messageOf(error) })),
        },
      ],
      onProgress: record,
      // Being async turns a throw in `record` into a rejection, which the executor catches and
      // reports.
      onTerminal: async (info) => record(info),
    })
  }

  // The order matters: this `run`, which takes a module, replaces the executor's own, which takes
  // a whole spec.
  return { ...executor, run }
}
