// Both pipelines, OneBox and UDE, run on the executor in `pipeline.ts`. A cancel in the task center takes effect
// between stages, except that it detaches from a cloud operation at once; a second cancel also stops the running stage.
//
// Everything that runs `pac` for an environment signs in through `pac-sign-ins.ts` first. The client secret is masked
// in `pac`'s output (`tool-runner.ts`), and `childEnvironment` of the process runner keeps it from terminals and other
// tools.
import { refuse, refuseOnError } from '@tarn-forge/common/ipc-result'
import { fieldsOf, isNonEmptyString, optionalString } from '@tarn-forge/common/type-guards'
import { createBuildOutput } from '../build/build-output'
import type { BuildRecords } from '../build/build-records'
import type { HostBuildRequest } from '../build/build-service'
import type { BuildState } from '../build/channels'
import type { MissingChanges } from '../build/missing-changes'
import { hasD365Tools, isElevated } from '../db-sync/probes'
import { createSyncService } from '../db-sync/sync-service'
import type { DeployLedger } from '../deploy-ledger/deploy-ledger'
import { findForeignFolder } from '../environment/folder-owners'
import type { FindToolchain } from '../environment/toolchain'
import type { HostContext } from '../host-context'
import { cancelOnAbort } from '../operations/cancel-on-abort'
import { sanitizeUdeOptions } from '../settings/ude-options'
import { judgeBuild } from './build-step'
import { createUdeSyncHooks } from './cloud-sync'
import type { DeployContext } from './deploy-context'
import {
  INCREMENTAL_DEPLOY_UNAVAILABLE,
  parseDeployOptions,
  SYNC_REQUIRES_MODEL,
  toSyncReply,
} from './deploy-requests'
import { createDeployPipeline } from './onebox-pipeline'
import { createOperationLog } from './operation-log'
import { createPacSignIns } from './pac-sign-ins'
import { idleState } from './pipeline'
import { createUdeDeployPipeline } from './ude-pipeline'

/**
 * What the service needs from the rest of the host. The project and the toolchain come as
 * functions because they are looked up anew for each run.
 */
interface Dependencies {
  activeProject(): string | null
  findToolchain: FindToolchain
  records: BuildRecords
  missingChanges: MissingChanges
  buildRun(request: HostBuildRequest, waitSignal: AbortSignal): Promise<BuildState>
  whenBuildIdle(signal: AbortSignal): Promise<void>
  cancelBuild(): void
  ledger: Pick<DeployLedger, 'recordDeploy' | 'resolveLedgerPath' | 'lastSuccessfulDeploy'>
}

/**
 * Builds one pipeline for each kind of environment and one sync service, then registers the
 * `deploy:` handlers that choose between them. It returns nothing: callers reach the service
 * through the router only.
 */
export function startDeployService(
  { router, settings, openContext, status, log, operations, shell, useCompiledOutput }: HostContext,
  {
    activeProject,
    findToolchain,
    records,
    missingChanges,
    buildRun,
    whenBuildIdle,
    cancelBuild,
    ledger,
  }: Dependencies,
): void {
  // Read at each call, so a switch of environment applies to the next request without a restart of
  // the service.
  const activeProfile = () => openContext.current().environment
  const isUdeProfile = () => activeProfile().kind === 'ude'
  // A URL that is missing or only spaces becomes `local`. The pipeline and `findLastDeploy` both
  // use this function, so a deploy is looked up under the same key it was recorded with.
  const oneboxEnvUrl = () => optionalString(settings.load().aosBaseUrl)?.trim() || 'local'
  const activeConfigId = () => openContext.current().metadata.configId
  const foreignFolder = () => findForeignFolder(settings.load(), openContext.current())
  const output = createBuildOutput(
    (chunk) => router.broadcast('build:output', chunk),
    (line) => status.logLine('aos', line),
  )
  const operationLog = createOperationLog(status)
  const signIns = createPacSignIns(shell, output.loggedLine)
  const pacContext = { onOutput: output.tool, onEvent: operationLog.toolEvent, signIns }

  // One instance serves both the OneBox pipeline and `deploy:sync`, so `deploy:cancel` reaches a
  // sync started either way.
  const sync = createSyncService({
    log,
    operations,
    useCompiledOutput,
    packageFolders: () => findToolchain().folders,
    profileKind: () => activeProfile().kind,
    foreignFolder,
    records,
    missingChanges,
    isElevated,
    hasD365Tools,
    onOutput: output.tool,
    ude: () => createUdeSyncHooks(pacContext, activeProfile()),
  })
  const context: DeployContext = {
    log,
    operations,
    useCompiledOutput,
    configId: activeConfigId,
    activeProject,
    // The two signals differ: `waitSignal` ends the waiting for another build, while `signal`
    // cancels the build that this deploy started.
    async build(module, signal, waitSignal) {
      // Before `cancelOnAbort`, which would cancel the user's own build.
      await whenBuildIdle(waitSignal)
      // `whenBuildIdle` resolves without a value, so this check is what tells an idle build from a
      // wait that was given up.
      if (waitSignal.aborted) return { ok: false }
      const state = await cancelOnAbort(
        signal,
        cancelBuild,
        buildRun({ modules: [module], buildsChangedParts: true }, waitSignal),
      )
      return judgeBuild(state, (line) => status.logLine('compile', line))
    },
    output,
    onOutput: output.tool,
    // Flushes first, so that output from before a change of state is not shown after it.
    onState(state) {
      output.flush()
      router.broadcast('deploy:state', state)
    },
    // Takes progress records as well as the final one. The ledger is written before the broadcast,
    // so a listener that reloads the history finds the new record.
    recordRun(record) {
      const isWritten = ledger.recordDeploy(record)
      router.broadcast('deployLedger:changed')
      // A record that still carries a process id goes no further: the outcome line and the warning
      // about an unwritten history are for the others.
      if (record.processId) return
      if (record.pipelineType === 'ude') operationLog.outcome(record)
      if (!isWritten)
        output.loggedLine(
          `this deploy is not in the history: ${ledger.resolveLedgerPath()} could not be written`,
        )
    },
  }
  const onebox = createDeployPipeline({
    ...context,
    findToolchain,
    records,
    isElevated,
    sync,
    envUrl: oneboxEnvUrl,
  })
  // `pacContext` adds the event log and the sign-ins, which the OneBox pipeline doesn't get.
  const ude = createUdeDeployPipeline({ ...context, ...pacContext, findToolchain, records })

  router.handle('deploy:state', () => (isUdeProfile() ? ude : onebox).getState())
  router.handle('deploy:run', async (_from, module, options) => {
    const { dbSync, incremental } = parseDeployOptions(options)
    if (incremental) return INCREMENTAL_DEPLOY_UNAVAILABLE
    if (!isNonEmptyString(module))
      return { ...idleState(null), stage: 'failed', error: 'deploy requires a module' }
    const refusal = await foreignFolder()
    if (refusal) return { ...idleState(module), stage: 'failed', error: refusal }
    // Read after the wait for the folder check and only once, so the choice of pipeline and the
    // profile it deploys to can't disagree. `dbSync` goes to the cloud pipeline only.
    const profile = activeProfile()
    return profile.kind === 'ude' ? ude.run(module, profile, dbSync) : onebox.run(module)
  })
  router.handle('deploy:sync', async (_from, model) => {
    if (!isNonEmptyString(model)) return SYNC_REQUIRES_MODEL
    // The heartbeat stops in `finally`, so it also ends when the sync rejects.
    const stopHeartbeat = output.startHeartbeat(() => `synchronizing the database for ${model}`)
    const result = await sync.run({ model, scope: { scope: 'full' } }).finally(stopHeartbeat)
    output.flush()
    return toSyncReply(result)
  })
  router.handle('deploy:cancel', () => {
    // Asks all three without checking which one is running, so `cancel` has to be harmless on an
    // idle one.
    for (const operation of [onebox, ude, sync]) operation.cancel()
  })
  router.handle('deploy:last-deploy', (_from, query) => refuseOnError(() => findLastDeploy(fieldsOf(query))))
  router.handle('deploy:ude-options', () =>
    refuseOnError(() => ({ ok: true as const, options: sanitizeUdeOptions(settings.load().udeOptions) })),
  )
  router.handle('deploy:set-ude-options', (_from, options) =>
    refuseOnError(() => {
      // Options are sanitized here and again when they are read, so a settings file edited by hand
      // passes the same check.
      settings.update((stored) => {
        stored.udeOptions = sanitizeUdeOptions(options)
      })
      return { ok: true as const }
    }),
  )

  // Fields that are absent or of the wrong type fall back to the active environment, except
  // `model`, which is required. For `{ model: 'DemoFleet', configId: null }` the lookup uses null
  // as the configuration, not the active one. Without `project` the filter is left out, whereas
  // null is passed on as a value to look for.
  async function findLastDeploy({ model, envUrl, configId, project }: Record<string, unknown>) {
    if (!isNonEmptyString(model)) return refuse('deploy:last-deploy requires a model')
    const profile = activeProfile()
    const activeEnvUrl = profile.kind === 'ude' ? profile.dataverseUrl : oneboxEnvUrl()
    const last = ledger.lastSuccessfulDeploy(
      isNonEmptyString(envUrl) ? envUrl : activeEnvUrl,
      isStringOrNull(configId) ? configId : activeConfigId(),
      model,
      isStringOrNull(project) ? { project } : {},
    )
    return { ok: true, last } as const
  }
}

/**
 * Keeps null apart from undefined: null is a value the caller chose, undefined means the field was
 * not given.
 */
function isStringOrNull(value: unknown): value is string | null {
  return typeof value === 'string' || value === null
}
