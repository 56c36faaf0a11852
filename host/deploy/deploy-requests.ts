/*
 * Turns untyped deploy options into `DeployOptions` and sync results into replies, and holds the
 * fixed replies for an incremental deploy and for a sync without a model.
 */
import { fieldsOf } from '@tarn-forge/common/type-guards'
import type { SyncResult } from '../db-sync/sync-types'
import type { DbSyncMode, DeployOptions, DeploySyncReply, DeployUnavailableResult } from './channels'

const DB_SYNC_MODES: DbSyncMode[] = ['None', 'Module', 'Full']

export const INCREMENTAL_DEPLOY_UNAVAILABLE: DeployUnavailableResult = {
  stage: 'unavailable',
  unavailable: true,
  reason: 'incremental-sync-params-unpublished',
  error:
    'The Power Platform CLI (pac) does not support incremental deploys. Run a full deploy with cloud-side database sync Module or Full instead.',
  fallback: 'full-deploy --db-sync Module|Full',
}

export const SYNC_REQUIRES_MODEL: DeploySyncReply = {
  stage: 'failed',
  error:
    'database sync requires a model — pass the model whose last successful build the database is synchronized against.',
}

export function parseDeployOptions(raw: unknown): DeployOptions {
  const { dbSync, incremental } = fieldsOf(raw)
  // Unknown values become undefined instead of an error: `dbSync: 'full'` doesn't match `'Full'`,
  // and `incremental: 'true'` isn't the boolean.
  return {
    dbSync: DB_SYNC_MODES.find((mode) => mode === dbSync),
    incremental: incremental === true || undefined,
  }
}

export function toSyncReply(result: SyncResult): DeploySyncReply {
  // `detached` is looked at only when the result isn't ok.
  if (result.ok) return { stage: 'done', error: null }
  return { stage: result.detached ? 'detached' : 'failed', error: result.reason }
}
