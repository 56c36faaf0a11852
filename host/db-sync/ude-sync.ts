import { once } from 'node:events'
import { detachedMessage } from '../deploy/detached-message'
import type { LinkOperation } from '../deploy/pipeline'
import { CANCELLED_BEFORE_START, refused, type SyncEnding } from './sync-ending'
import type { SyncRequest } from './sync-types'

/** Runs a cloud-side sync through the Power Platform CLI. */
export interface UdeSyncHooks {
  /** Checks that `pac` can run a sync, and signs in. */
  prepare(signal: AbortSignal): Promise<{ ok: boolean; reason?: string; detail?: string }>
  /**
   * The signal ends only the local monitoring: the service detaches at once and ignores the result. `link` receives the
   * server's identifier of the sync as soon as it is known.
   */
  run(
    link: LinkOperation,
    signal: AbortSignal,
  ): Promise<{ ok: boolean; reason?: string; correlationIds?: string[] }>
  /** Called once after `prepare`, however the sync ended. */
  end(): void
}

const NOT_IN_A_BUILD =
  "a build can't synchronize the database of a UDE environment — after the build, choose Run → Database Sync"
const PAC_UNAVAILABLE =
  'UDE database sync requires the Power Platform CLI (pac), which is not available — cloud-side sync runs via pac package deploy --db-sync Full once the .NET Full Framework pac is installed and signed in.'
const PROJECT_SCOPE_UNAVAILABLE =
  'project-scope (partial) database sync is not available on UDE profiles — cloud-side sync only runs FULL (pac package deploy --db-sync Full); run a full database sync, or use a local onebox profile for synclist scopes'

export async function syncInCloud(
  { model, scope }: SyncRequest,
  hooks: UdeSyncHooks | undefined,
  signal: AbortSignal,
): Promise<SyncEnding> {
  if (!hooks) return refused(NOT_IN_A_BUILD)
  if (scope.scope === 'project') return refused(PROJECT_SCOPE_UNAVAILABLE)
  return runHooks(model, hooks, signal).finally(hooks.end)
}

async function runHooks(model: string, hooks: UdeSyncHooks, signal: AbortSignal): Promise<SyncEnding> {
  const pac = await hooks.prepare(signal)
  // A check that was cancelled proves nothing.
  if (!pac.ok && !signal.aborted) {
    const detail = pac.detail ?? PAC_UNAVAILABLE
    return refused(`UDE database sync unavailable (${pac.reason ?? 'pac-not-found'}): ${detail}`)
  }
  // Once started, a cloud-side sync can't be stopped.
  if (signal.aborted) return CANCELLED_BEFORE_START

  const cancelled = once(signal, 'abort').then(() => undefined)
  const linkedIds: string[] = []
  const finished = await Promise.race([cancelled, hooks.run((id) => linkedIds.push(id), signal)])
  // A hook that does watch the signal may fail because of the cancel, while the sync still continues.
  if (!finished || (signal.aborted && !finished.ok)) {
    const reason = detachedMessage('the database sync', linkedIds)
    const result = { ok: false, reason, detached: true, correlationIds: linkedIds } as const
    return { outcome: 'cancelled', summary: `${model}: detached — ${reason}`, result }
  }

  const { correlationIds } = finished
  const idNote = correlationIds?.length ? ` (server correlation: ${correlationIds.join(', ')})` : ''
  if (finished.ok) {
    const summary = `${model}: UDE cloud-side full database sync completed${idNote}`
    return { outcome: 'succeeded', summary, result: { ok: true, correlationIds } }
  }
  const reason = (finished.reason ?? 'UDE database sync failed') + idNote
  return { outcome: 'failed', summary: `${model}: ${reason}`, result: { ok: false, reason, correlationIds } }
}
