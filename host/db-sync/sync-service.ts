import { messageOf, refuse } from '@tarn-forge/common/ipc-result'
import type { PackageFolders } from '@tarn-forge/compile-bridge/types'
import type { EnvironmentProfile } from '@tarn-forge/environment'
import { framed } from '../build/build-output'
import type { BuildRecords } from '../build/build-records'
import type { MissingChanges } from '../build/missing-changes'
import type { CompiledOutputUse } from '../build/use-compiled-output'
import { watchOutput } from '../build/watch-output'
import type { HostContext } from '../host-context'
import { createLongRunningOperation, type LroHandle } from '../operations/long-running-operation'
import { buildPartialSyncCommands, FULL_SYNC_COMMAND, spawnSyncCommand } from './sync-command'
import { CANCELLED_BEFORE_START, refused, type SyncEnding, unsuccessful } from './sync-ending'
import type { ProjectSyncScope, SyncRequest, SyncResult, SyncScope } from './sync-types'
import { syncInCloud, type UdeSyncHooks } from './ude-sync'

/** After a cancel a probe may still finish and explain a refusal, but a hanging one must not block the cancel. */
const PROBE_GRACE_MS = 1000

export interface SyncServiceDeps extends Pick<HostContext, 'log' | 'operations' | 'useCompiledOutput'> {
  /** Like `profileKind`, they are read at every run. */
  packageFolders(): PackageFolders
  profileKind(): EnvironmentProfile['kind']
  /** Returns why the open metadata folder doesn't belong to the environment whose database is synchronized. */
  foreignFolder(): Promise<string | undefined>
  records: Pick<BuildRecords, 'findOutdated' | 'hasBuilt'>
  missingChanges: Pick<MissingChanges, 'describe'>
  isElevated(signal: AbortSignal): Promise<boolean>
  hasD365Tools(signal: AbortSignal): Promise<boolean>
  onOutput(text: string): void
  /**
   * Returns the hooks for the profile that is active now, which the sync keeps if another is selected meanwhile. The
   * syncs of a build have none, and are refused under a UDE profile.
   */
  ude?(): UdeSyncHooks
}

export interface SyncService {
  /**
   * Runs one sync at a time. It never rejects. A deploy passes `waitSignal`, which cancels the sync only while it waits
   * for the compiled output.
   */
  run(request: SyncRequest, waitSignal?: AbortSignal): Promise<SyncResult>
  /** Resolves when no sync is running, or the signal is aborted. Then `run` isn't refused. */
  whenIdle(signal: AbortSignal): Promise<void>
  /** Does nothing when no sync is running. */
  cancel(): void
}

export function createSyncService(deps: SyncServiceDeps): SyncService {
  const { log, operations: registry } = deps
  const operation = createLongRunningOperation({
    channel: 'aos',
    kind: 'db sync',
    log,
    registry,
    asksBeforeQuit: true,
  })

  async function sync(
    request: SyncRequest,
    handle: LroHandle,
    waitSignal = handle.signal,
  ): Promise<SyncEnding> {
    const { signal } = handle
    const refusal = await deps.foreignFolder()
    if (refusal) return refused(refusal)
    if (deps.profileKind() === 'ude') return syncInCloud(request, deps.ude?.(), signal)
    return syncLocally(request, deps, signal, {
      signal: AbortSignal.any([signal, waitSignal]),
      onWait: operation.onWait(handle, (reason) => deps.onOutput(`\n${framed(reason)}\n`)),
    })
  }

  return {
    async run(request, waitSignal) {
      const begun = operation.begin(`${request.model} (${scopeName(request.scope)})`, {
        label: `Synchronize the database for ${request.model}`,
        // The question about the deploy covers its sync, and isn't repeated when that begins or ends.
        ...(waitSignal && { asksBeforeQuit: false }),
      })
      if (!begun.ok) return refuse('a database sync is already running')
      const { outcome, summary, result } = await sync(request, begun.handle, waitSignal).catch(
        (error: unknown) => unsuccessful('failed', messageOf(error)),
      )
      operation.finish(begun.handle, outcome, summary)
      return result
    },
    whenIdle: (signal) => operation.whenIdle(signal, (reason) => deps.onOutput(`\n${framed(reason)}\n`)),
    cancel() {
      operation.cancel()
    },
  }
}

async function syncLocally(
  request: SyncRequest,
  deps: SyncServiceDeps,
  signal: AbortSignal,
  wait: Pick<CompiledOutputUse, 'signal' | 'onWait'>,
): Promise<SyncEnding> {
  const probes = new AbortController()
  signal.addEventListener('abort', () => setTimeout(() => probes.abort(), PROBE_GRACE_MS).unref())
  const refusal = checkScope(request.scope) ?? (await checkElevation(deps, probes.signal))
  if (refusal && !probes.signal.aborted) return refused(refusal)

  const folder = deps.packageFolders().compiled
  const name = `the database sync for ${request.model}`
  const ending = await deps.useCompiledOutput({ ...wait, folder, name }, () =>
    syncCompiled(request, deps, signal, probes.signal),
  )
  return ending === 'cancelled' ? CANCELLED_BEFORE_START : ending
}

async function syncCompiled(
  request: SyncRequest,
  deps: SyncServiceDeps,
  signal: AbortSignal,
  probeSignal: AbortSignal,
): Promise<SyncEnding> {
  const { scope, model, others = [], builtSince } = request
  const requireUnchanged = await watchOutput(deps.records, deps.packageFolders(), [...others, model], signal)
  const refusal = await checkPrerequisites(request, deps, probeSignal)
  if (refusal && !probeSignal.aborted) return refused(refusal)
  if (signal.aborted) return CANCELLED_BEFORE_START

  // A full sync covers all packages, of which only the requested ones must be up to date. The user goes on editing
  // while it runs.
  const missing = scope.scope === 'full' && deps.missingChanges.describe([...others, model], builtSince)
  const commands = scope.scope === 'project' ? buildPartialSyncCommands(scope) : [FULL_SYNC_COMMAND]
  for (const command of commands) {
    const result = await spawnSyncCommand(command, deps.onOutput, signal)
    if (!result.ok) return unsuccessful(signal.aborted ? 'cancelled' : 'failed', result.reason)
  }
  await requireUnchanged()
  const lacks = await missing
  if (lacks) deps.onOutput(`\n${framed(`warning: this sync is ${lacks}`)}\n`)
  const summary =
    scope.scope === 'project'
      ? `project-scope database sync completed (${describeCounts(scope)})`
      : ['full database sync completed', lacks].filter(Boolean).join(' — ')
  return { outcome: 'succeeded', summary, result: { ok: true } }
}

/** A scope may come from a page, so it can be missing or unknown. */
function scopeName(scope: SyncScope | undefined): string {
  return scope?.scope ?? '?'
}

function checkScope(scope: SyncScope | undefined): string | undefined {
  if (scope?.scope === 'full') return undefined
  if (scope?.scope !== 'project') {
    return `unsupported sync scope "${scopeName(scope)}" — supported scopes are { scope: "full" } and { scope: "project" } (per-table synclist)`
  }
  if (scope.tables.length + scope.views.length + scope.tableExtensions.length > 0) return undefined
  return 'project sync scope has no tables, views, or table extensions — nothing to synchronize'
}

async function checkElevation({ isElevated }: SyncServiceDeps, signal: AbortSignal) {
  if (await isElevated(signal)) return undefined
  return 'DB sync requires an elevated Tarnforge (Run as administrator).'
}

async function checkPrerequisites(
  { model, others = [], scope, builtSince }: SyncRequest,
  deps: SyncServiceDeps,
  signal: AbortSignal,
): Promise<string | undefined> {
  const folders = deps.packageFolders()
  const elements = scope.scope === 'project' ? scope.elements : undefined
  // The sync would report success, but without the changes that haven't been compiled.
  for (const module of [...others, model]) {
    const outdated = await deps.records.findOutdated({ folders, module, elements, builtSince })
    if (outdated) return outdated
  }
  if (await deps.hasD365Tools(signal)) return undefined
  return 'd365fo.tools not installed — install it on the VM (Install-Module d365fo.tools) for DB sync'
}

export function describeCounts({ tables, views, tableExtensions }: ProjectSyncScope): string {
  return `${tables.length} table(s), ${views.length} view(s), ${tableExtensions.length} table extension(s)`
}
